#include "registration/picture_tiles.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/parallel.h"

namespace nyxe::registration {

namespace {

constexpr int kRun = 8;                   // pixels of a row that are compared at one distance
constexpr double kLeastVariance = 0.0025; // squared pixels: no tile is more exact than this

// The variance of a slope that noise of variance 1 makes, as slopes are taken here.
constexpr double kSlopeNoise = 12.0 / 64;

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

// Only differences within the tile count: a frame may be a little brighter than the reference.
void set(PictureTile& tile, std::span<const Sums> runs) {
    double x = 0, y = 0, more = 0, more_squared = 0;
    for (const Sums& run : runs) {
        tile.xx += run.xx;
        tile.xy += run.xy;
        tile.yy += run.yy;
        tile.x_more += run.x_more;
        tile.y_more += run.y_more;
        x += run.x;
        y += run.y;
        more += run.more;
        more_squared += run.more_squared;
    }
    const double count = tile.count = static_cast<double>(kRun * runs.size());
    if (count == 0) return;
    tile.xx -= x * x / count;
    tile.xy -= x * y / count;
    tile.yy -= y * y / count;
    tile.x_more -= x * more / count;
    tile.y_more -= y * more / count;
    tile.misfit = (more_squared - more * more / count) / count;
}

} // namespace

NoisePyramid noise_pyramid(const cv::Mat& image) {
    constexpr int kCoarsest = 200; // pixels at most
    NoisePyramid pyramid = {image};
    while (std::max(pyramid.back().cols, pyramid.back().rows) > kCoarsest) pyramid.push_back(halved(pyramid.back()));
    return pyramid;
}

std::array<Sight, 2> PictureTile::look(double usual_misfit) const {
    // The slopes of the noise are no help.
    const double noise = kSlopeNoise * count;
    const double mean = 0.5 * (xx + yy) - noise;
    const double apart = std::hypot(0.5 * (xx - yy), xy);
    const double angle = 0.5 * std::atan2(2 * xy, xx - yy);
    const double difference = std::max(misfit, usual_misfit);
    const auto sight = [&](double slopes, cv::Point2d direction) {
        if (!(slopes >= 4 * noise / std::sqrt(count) && slopes > 0)) return Sight{direction, 0, 0};
        return Sight{direction, (direction.x * x_more + direction.y * y_more) / slopes,
                     difference * (slopes + noise) / (slopes * slopes) + kLeastVariance};
    };
    return {sight(mean + apart, {std::cos(angle), std::sin(angle)}),
            sight(mean - apart, {-std::sin(angle), std::cos(angle)})};
}

PictureTiles::PictureTiles(NoisePyramid reference) : reference_(std::move(reference)), plane_(reference_[0].size()) {}

cv::Size PictureTiles::grid(int level) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    return {std::max((image.cols - 2) / kPictureTile, 0), std::max((image.rows - 2) / kPictureTile, 0)};
}

PictureTile PictureTiles::compare(int level, const cv::Mat& frame, const Motion& motion, cv::Point place,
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
    const int left = 1 + place.x * kPictureTile;
    const int top = 1 + place.y * kPictureTile;
    constexpr double kHalfRun = 0.5 * (kRun - 1);
    std::array<Sums, kPictureTile * kPictureTile / kRun> runs;
    std::size_t count = 0;
    for (int y = top; y < top + kPictureTile; ++y)
        for (int x = left; x < left + kPictureTile; x += kRun) {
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
    PictureTile tile;
    tile.centre = unit_place(middle);
    if (2 * count >= runs.size()) set(tile, {runs.data(), count});
    return tile;
}

std::vector<PictureTile> PictureTiles::compare_all(int level, const cv::Mat& frame, const Motion& motion) const {
    const cv::Size size = grid(level);
    std::vector<PictureTile> result(static_cast<std::size_t>(size.area()));
    parallel_each(size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x)
            result[static_cast<std::size_t>(y * size.width + x)] = compare(level, frame, motion, {x, y}, {0, 0});
    });
    std::erase_if(result, [](const PictureTile& tile) { return tile.count == 0; });
    return result;
}

} // namespace nyxe::registration
