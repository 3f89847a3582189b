// The picture is cut into tiles. In each of them the differences between reference and frame are explained by a small
// shift, as in Lucas-Kanade tracking; the camera's motion is what explains the shifts of all tiles best. Coarse levels
// come first, and what they tell stays known on the finer ones.
#include "registration/fine_registration.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kTile = 32; // pixels
constexpr int kRun = 8;   // pixels of a row that are compared at one distance
constexpr int kMostSteps = 5;
constexpr int kRounds = 3;                // of telling the tiles that went their own way
constexpr double kSettled = 0.02;         // pixels
constexpr double kLeastVariance = 0.0025; // squared pixels: no tile is more exact than this

// The variance of a slope that noise of variance 1 makes, as slopes are taken here.
constexpr double kSlopeNoise = 12.0 / 64;

double median(std::vector<double> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

cv::Mat halved(const cv::Mat& image) {
    cv::Mat half(image.rows / 2, image.cols / 2, CV_32FC1);
    parallel_rows(half.rows, 4 * half.cols, [&](int y) {
        const float* upper = image.ptr<float>(2 * y);
        const float* lower = image.ptr<float>(2 * y + 1);
        float* out = half.ptr<float>(y);
        // The mean of four has half their noise.
        for (int x = 0; x < half.cols; ++x)
            out[x] = 0.5f * ((upper[2 * x] + upper[2 * x + 1]) + (lower[2 * x] + lower[2 * x + 1]));
    });
    return half;
}

// Sums over pixels of the reference's slopes (x, y) and of what the reference shows more than the frame.
struct Sums {
    float xx = 0, xy = 0, yy = 0;
    float x_more = 0, y_more = 0;
    float x = 0, y = 0, more = 0, more_squared = 0;
};

// One run of pixels: `rows` are the reference's rows above, at and below it; `upper` and `lower` the frame's rows
// between which it falls, by the parts `u` and `v`.
Sums compare_run(const float* const rows[3], const float* upper, const float* lower, float u, float v) {
    const float* a = rows[0];
    const float* b = rows[1];
    const float* c = rows[2];
    float xs[kRun], ys[kRun], more[kRun];
    for (int i = 0; i < kRun; ++i) {
        xs[i] = ((a[i + 1] - a[i - 1]) + 2 * (b[i + 1] - b[i - 1]) + (c[i + 1] - c[i - 1])) / 8;
        ys[i] = ((c[i - 1] - a[i - 1]) + 2 * (c[i] - a[i]) + (c[i + 1] - a[i + 1])) / 8;
        const float top = upper[i] + (upper[i + 1] - upper[i]) * u;
        const float bottom = lower[i] + (lower[i + 1] - lower[i]) * u;
        more[i] = b[i] - (top + (bottom - top) * v);
    }
    Sums sums;
    for (int i = 0; i < kRun; ++i) {
        sums.xx += xs[i] * xs[i];
        sums.xy += xs[i] * ys[i];
        sums.yy += ys[i] * ys[i];
        sums.x_more += xs[i] * more[i];
        sums.y_more += ys[i] * more[i];
        sums.x += xs[i];
        sums.y += ys[i];
        sums.more += more[i];
        sums.more_squared += more[i] * more[i];
    }
    return sums;
}

} // namespace

NoisePyramid noise_pyramid(const cv::Mat& image, int levels) {
    NoisePyramid pyramid = {image};
    while (static_cast<int>(pyramid.size()) < levels) pyramid.push_back(halved(pyramid.back()));
    return pyramid;
}

// What a tile tells about how far the frame lies beside the place where the motion expects it.
struct FineRegistration::Tile {
    cv::Point2d centre; // in units of the plane
    double xx = 0, xy = 0, yy = 0;
    double x_more = 0, y_more = 0;
    double misfit = 0; // the variance of the differences
    double count = 0;

    // Only differences within the tile count: a frame may be a little brighter than the reference.
    void set(const std::vector<Sums>& runs) {
        double x = 0, y = 0, more = 0, more_squared = 0;
        for (const Sums& run : runs) {
            xx += run.xx;
            xy += run.xy;
            yy += run.yy;
            x_more += run.x_more;
            y_more += run.y_more;
            x += run.x;
            y += run.y;
            more += run.more;
            more_squared += run.more_squared;
        }
        count = static_cast<double>(kRun * runs.size());
        if (count == 0) return;
        xx -= x * x / count;
        xy -= x * y / count;
        yy -= y * y / count;
        x_more -= x * more / count;
        y_more -= y * more / count;
        misfit = (more_squared - more * more / count) / count;
    }
};

FineRegistration::FineRegistration(NoisePyramid reference)
    : reference_(std::move(reference)), plane_(reference_[0].size()) {}

std::vector<FineRegistration::Tile> FineRegistration::compare(int level, const cv::Mat& frame,
                                                              const Motion& motion) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    const int cols = (image.cols - 2) / kTile;
    const int rows = (image.rows - 2) / kTile;
    const auto unit_place = [&](cv::Point2d p) { return plane_.from_pixels(from_level(p, level)); };
    const auto in_frame = [&](cv::Point2d p) {
        return to_level(plane_.to_pixels(move_point(motion, unit_place(p))), level);
    };
    std::vector<Tile> tiles(static_cast<std::size_t>(std::max(cols, 0) * std::max(rows, 0)));
    parallel_each(rows, [&](int row) {
        std::vector<Sums> runs;
        for (int col = 0; col < cols; ++col) {
            const int left = 1 + col * kTile;
            const int top = 1 + row * kTile;
            const cv::Point2d middle(left + 0.5 * (kTile - 1), top + 0.5 * (kTile - 1));
            const cv::Point2d at = in_frame(middle);
            const cv::Point2d right = in_frame(middle + cv::Point2d(1, 0)) - at;
            const cv::Point2d down = in_frame(middle + cv::Point2d(0, 1)) - at;
            constexpr double kHalfRun = 0.5 * (kRun - 1);
            runs.clear();
            for (int y = top; y < top + kTile; ++y)
                for (int x = left; x < left + kTile; x += kRun) {
                    const cv::Point2d place =
                        at + right * (x + kHalfRun - middle.x) + down * (y - middle.y) - cv::Point2d(kHalfRun, 0);
                    if (!(place.x >= 0 && place.y >= 0 && place.x < frame.cols - kRun && place.y < frame.rows - 1))
                        continue;
                    const int fx = static_cast<int>(place.x);
                    const int fy = static_cast<int>(place.y);
                    const float* const around[3] = {image.ptr<float>(y - 1) + x, image.ptr<float>(y) + x,
                                                    image.ptr<float>(y + 1) + x};
                    runs.push_back(compare_run(around, frame.ptr<float>(fy) + fx, frame.ptr<float>(fy + 1) + fx,
                                               static_cast<float>(place.x - fx), static_cast<float>(place.y - fy)));
                }
            Tile& tile = tiles[static_cast<std::size_t>(row * cols + col)];
            tile.centre = unit_place(middle);
            tile.set(runs);
        }
    });
    std::erase_if(tiles, [](const Tile& tile) { return tile.count < 0.5 * kTile * kTile; });
    return tiles;
}

// Adds the tiles' shifts to what is known. `scale` is the number of the level's pixels in a unit of the plane.
MotionEquations FineRegistration::weigh(const std::vector<Tile>& tiles, const MotionEquations& known, double scale,
                                        const Motion& compared, Motion& motion) const {
    std::vector<double> misfits;
    for (const Tile& tile : tiles) misfits.push_back(tile.misfit);
    const double usual = std::max(median(misfits), 1.0);
    MotionEquations equations = known;
    for (int round = 0; round < kRounds; ++round) {
        equations = known;
        for (const Tile& tile : tiles) {
            // A tile knows its shift well in the direction of its steepest slopes and less well across it. The slopes
            // of the noise are no help.
            const double noise = kSlopeNoise * tile.count;
            const double mean = 0.5 * (tile.xx + tile.yy) - noise;
            const double apart = std::hypot(0.5 * (tile.xx - tile.yy), tile.xy);
            const double angle = 0.5 * std::atan2(2 * tile.xy, tile.xx - tile.yy);
            const double misfit = std::max(tile.misfit, usual);
            const auto add = [&](double slopes, double dx, double dy) {
                if (slopes < 4 * noise / std::sqrt(tile.count)) return;
                const cv::Point2d& p = tile.centre;
                const cv::Point2d q = move_point(compared, p);
                const double tilt = dx * q.x + dy * q.y;
                const Motion factors =
                    Motion(dx * p.x, dx * p.y, dx, dy * p.x, dy * p.y, dy, p.x * tilt, p.y * tilt) * scale;
                const double shift = (dx * tile.x_more + dy * tile.y_more) / slopes;
                const double variance = misfit * (slopes + noise) / (slopes * slopes) + kLeastVariance;
                const double value = shift + factors.dot(compared);
                const double trust =
                    round == 0 ? 1 : 1 / (1 + std::pow(value - factors.dot(motion), 2) / (9 * variance));
                equations.add(factors, value, trust * trust / variance);
            };
            add(mean + apart, std::cos(angle), std::sin(angle));
            add(mean - apart, -std::sin(angle), std::cos(angle));
        }
        motion = equations.solve();
    }
    return equations;
}

Homography FineRegistration::refine(const NoisePyramid& frame, const Homography& start, double start_error) const {
    Motion motion = plane_.from_pixels(start);
    MotionEquations known(1);
    for (const cv::Point2d p : {cv::Point2d(-1, -1), cv::Point2d(1, -1), cv::Point2d(-1, 1), cv::Point2d(1, 1)}) {
        const cv::Point2d q = move_point(motion, p);
        const Motion x = Motion(p.x, p.y, 1, 0, 0, 0, p.x * q.x, p.y * q.x) * plane_.unit();
        const Motion y = Motion(0, 0, 0, p.x, p.y, 1, p.x * q.y, p.y * q.y) * plane_.unit();
        known.add(x, x.dot(motion), 1 / (start_error * start_error));
        known.add(y, y.dot(motion), 1 / (start_error * start_error));
    }
    for (int level = static_cast<int>(reference_.size()) - 1; level >= 0; --level) {
        const double scale = plane_.unit() / (1 << level);
        MotionEquations equations = known;
        for (int step = 0; step < kMostSteps; ++step) {
            const Motion before = motion;
            equations =
                weigh(compare(level, frame[static_cast<std::size_t>(level)], before), known, scale, before, motion);
            const double moved = plane_.worst_corner(
                [&](cv::Point2d p) { return cv::norm(move_point(motion, p) - move_point(before, p)); });
            if (!(moved >= kSettled * (1 << level))) break;
        }
        known = equations;
    }
    return plane_.to_pixels(motion);
}

} // namespace nyxe
