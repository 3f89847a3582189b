// The picture is cut into tiles. In each of them the differences between reference and frame are explained by a small
// shift, as in Lucas-Kanade tracking; the camera's motion is what explains the shifts of all tiles best. Coarse levels
// come first, and what they tell stays known on the finer ones.
#include "registration/fine_registration.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kTile = 32; // pixels
constexpr int kRun = 8;   // pixels of a row that are compared at one distance
constexpr int kMostSteps = 5;
constexpr int kRounds = 3;                // of telling the tiles that went their own way
constexpr double kSettled = 0.02;         // pixels
constexpr double kLeastVariance = 0.0025; // squared pixels: no tile is more exact than this

constexpr double kMostLocalShift = 6; // pixels of level 0; what shifts further moves by itself

// The variance of a slope that noise of variance 1 makes, as slopes are taken here.
constexpr double kSlopeNoise = 12.0 / 64;

double median(std::vector<double> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

cv::Point2d middle_of(cv::Point tile) { return cv::Point2d(tile * kTile) + cv::Point2d(1, 1) * (0.5 * (kTile + 1)); }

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
    void set(std::span<const Sums> runs) {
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

// A tile knows its shift well in the direction of its steepest slopes and less well across it.
struct FineRegistration::Sight {
    cv::Point2d direction;
    double shift;    // in pixels along it
    double variance; // of the shift; 0 when nothing is known
};

std::array<FineRegistration::Sight, 2> FineRegistration::look(const Tile& tile, double usual_misfit) {
    // The slopes of the noise are no help.
    const double noise = kSlopeNoise * tile.count;
    const double mean = 0.5 * (tile.xx + tile.yy) - noise;
    const double apart = std::hypot(0.5 * (tile.xx - tile.yy), tile.xy);
    const double angle = 0.5 * std::atan2(2 * tile.xy, tile.xx - tile.yy);
    const double misfit = std::max(tile.misfit, usual_misfit);
    const auto sight = [&](double slopes, cv::Point2d direction) {
        if (!(slopes >= 4 * noise / std::sqrt(tile.count) && slopes > 0)) return Sight{direction, 0, 0};
        return Sight{direction, (direction.x * tile.x_more + direction.y * tile.y_more) / slopes,
                     misfit * (slopes + noise) / (slopes * slopes) + kLeastVariance};
    };
    return {sight(mean + apart, {std::cos(angle), std::sin(angle)}),
            sight(mean - apart, {-std::sin(angle), std::cos(angle)})};
}

double FineRegistration::usual_misfit(const std::vector<Tile>& tiles) {
    std::vector<double> misfits;
    for (const Tile& tile : tiles)
        if (tile.count > 0) misfits.push_back(tile.misfit);
    return std::max(median(std::move(misfits)), 1.0);
}

FineRegistration::FineRegistration(NoisePyramid reference)
    : reference_(std::move(reference)), plane_(reference_[0].size()) {}

cv::Size FineRegistration::tiles(int level) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    return {std::max((image.cols - 2) / kTile, 0), std::max((image.rows - 2) / kTile, 0)};
}

// What a tile of the reference shows beside the frame, which is read where the motion expects it and `shift` pixels
// away from there. A tile of which the frame shows less than half comes back empty.
FineRegistration::Tile FineRegistration::compare(int level, const cv::Mat& frame, const Motion& motion, cv::Point place,
                                                 cv::Point2d shift) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    const auto unit_place = [&](cv::Point2d p) { return plane_.from_pixels(from_level(p, level)); };
    const auto in_frame = [&](cv::Point2d p) {
        return to_level(plane_.to_pixels(move_point(motion, unit_place(p))), level);
    };
    const cv::Point2d middle = middle_of(place);
    const cv::Point2d at = in_frame(middle);
    const cv::Point2d right = in_frame(middle + cv::Point2d(1, 0)) - at;
    const cv::Point2d down = in_frame(middle + cv::Point2d(0, 1)) - at;
    const int left = 1 + place.x * kTile;
    const int top = 1 + place.y * kTile;
    constexpr double kHalfRun = 0.5 * (kRun - 1);
    std::array<Sums, kTile * kTile / kRun> runs;
    std::size_t count = 0;
    for (int y = top; y < top + kTile; ++y)
        for (int x = left; x < left + kTile; x += kRun) {
            const cv::Point2d run =
                at + shift + right * (x + kHalfRun - middle.x) + down * (y - middle.y) - cv::Point2d(kHalfRun, 0);
            if (!(run.x >= 0 && run.y >= 0 && run.x < frame.cols - kRun && run.y < frame.rows - 1)) continue;
            const int fx = static_cast<int>(run.x);
            const int fy = static_cast<int>(run.y);
            const float* const around[3] = {image.ptr<float>(y - 1) + x, image.ptr<float>(y) + x,
                                            image.ptr<float>(y + 1) + x};
            runs[count++] = compare_run(around, frame.ptr<float>(fy) + fx, frame.ptr<float>(fy + 1) + fx,
                                        static_cast<float>(run.x - fx), static_cast<float>(run.y - fy));
        }
    Tile tile;
    tile.centre = unit_place(middle);
    if (2 * count >= runs.size()) tile.set({runs.data(), count});
    return tile;
}

std::vector<FineRegistration::Tile> FineRegistration::compare_all(int level, const cv::Mat& frame,
                                                                  const Motion& motion) const {
    const cv::Size grid = tiles(level);
    std::vector<Tile> result(static_cast<std::size_t>(grid.area()));
    parallel_each(grid.height, [&](int y) {
        for (int x = 0; x < grid.width; ++x)
            result[static_cast<std::size_t>(y * grid.width + x)] = compare(level, frame, motion, {x, y}, {0, 0});
    });
    return result;
}

// Adds the tiles' shifts to what is known. `scale` is the number of the level's pixels in a unit of the plane.
MotionEquations FineRegistration::weigh(const std::vector<Tile>& tiles, const MotionEquations& known, double scale,
                                        const Motion& compared, Motion& motion) const {
    const double usual = usual_misfit(tiles);
    MotionEquations equations = known;
    for (int round = 0; round < kRounds; ++round) {
        equations = known;
        for (const Tile& tile : tiles)
            for (const auto& [direction, shift, variance] : look(tile, usual)) {
                if (variance == 0) continue;
                const cv::Point2d& p = tile.centre;
                const double tilt = direction.dot(move_point(compared, p));
                const Motion factors = Motion(direction.x * p.x, direction.x * p.y, direction.x, direction.y * p.x,
                                              direction.y * p.y, direction.y, p.x * tilt, p.y * tilt) *
                                       scale;
                const double value = shift + factors.dot(compared);
                const double trust =
                    round == 0 ? 1 : 1 / (1 + std::pow(value - factors.dot(motion), 2) / (4 * variance));
                equations.add(factors, value, trust * trust / variance);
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
                weigh(compare_all(level, frame[static_cast<std::size_t>(level)], before), known, scale, before, motion);
            const double moved = plane_.worst_corner(
                [&](cv::Point2d p) { return cv::norm(move_point(motion, p) - move_point(before, p)); });
            if (!(moved >= kSettled * (1 << level))) break;
        }
        known = equations;
    }
    return plane_.to_pixels(motion);
}

// Each level improves on the one before it as far as its tiles know better.
LocalShifts FineRegistration::follow(const NoisePyramid& frame, const Homography& map) const {
    const Motion motion = plane_.from_pixels(map);
    LocalShifts shifts;
    for (int level = static_cast<int>(reference_.size()) - 1; level >= 0; --level) {
        shifts = shifts.doubled(tiles(level));
        parallel_each(shifts.tiles().height, [&](int y) {
            for (int x = 0; x < shifts.tiles().width; ++x)
                follow_tile(level, frame[static_cast<std::size_t>(level)], motion, {x, y}, shifts.tile(x, y));
        });
    }
    return shifts;
}

void FineRegistration::follow_tile(int level, const cv::Mat& frame, const Motion& motion, cv::Point place,
                                   cv::Point2f& shift) const {
    constexpr double kUsualMisfit = 1.5; // noise alone
    // Most of the picture goes with the camera, also where a part of a larger tile did not.
    Tile tile = compare(level, frame, motion, place, {0, 0});
    if (shift != cv::Point2f(0, 0)) {
        const Tile shifted = compare(level, frame, motion, place, shift);
        if (shifted.misfit < 0.9 * tile.misfit)
            tile = shifted;
        else
            shift = {0, 0};
    }
    if (tile.count == 0) return;
    for (const auto& [direction, more, variance] : look(tile, kUsualMisfit)) {
        if (variance == 0) continue;
        // It counts as far as it stands out from its error.
        const double share = std::max(1 - 2 * variance / std::max(more * more, variance), 0.0);
        shift += cv::Point2f(direction * (share * more));
    }
    if (cv::norm(shift) * (1 << level) > kMostLocalShift) shift = {0, 0};
}

cv::Point2d LocalShifts::at(cv::Point2d p) const {
    if (shifts_.empty()) return {0, 0};
    const cv::Point2d tiles = (p - middle_of({0, 0})) / kTile;
    const double x = std::clamp(tiles.x, 0.0, shifts_.cols - 1.0);
    const double y = std::clamp(tiles.y, 0.0, shifts_.rows - 1.0);
    const int col = std::min(static_cast<int>(x), std::max(shifts_.cols - 2, 0));
    const int row = std::min(static_cast<int>(y), std::max(shifts_.rows - 2, 0));
    const int right = std::min(col + 1, shifts_.cols - 1);
    const int below = std::min(row + 1, shifts_.rows - 1);
    const auto tile = [&](int i, int j) { return cv::Point2d(shifts_.at<cv::Point2f>(j, i)); };
    const cv::Point2d upper = tile(col, row) + (tile(right, row) - tile(col, row)) * (x - col);
    const cv::Point2d lower = tile(col, below) + (tile(right, below) - tile(col, below)) * (x - col);
    return upper + (lower - upper) * (y - row);
}

LocalShifts LocalShifts::doubled(cv::Size tiles) const {
    LocalShifts result(tiles);
    for (int y = 0; y < tiles.height; ++y)
        for (int x = 0; x < tiles.width; ++x) result.tile(x, y) = cv::Point2f(2 * at(to_level(middle_of({x, y}), 1)));
    return result;
}

} // namespace nyxe
