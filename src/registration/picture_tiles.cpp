#include "registration/picture_tiles.h"

#include <algorithm>
#include <cmath>
#include <numeric>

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

// One sum for each place in a run: they are added side by side.
using Lanes = std::array<float, kRun>;

double total(const Lanes& lanes) { return std::accumulate(lanes.begin(), lanes.end(), 0.0); }

// Sums over pixels of the reference's slopes (x, y) and of what the reference shows more than the frame.
struct Sums {
    int runs = 0;
    Lanes xx = {}, xy = {}, yy = {};
    Lanes x_more = {}, y_more = {};
    Lanes x = {}, y = {}, more = {}, more_squared = {};

    // One run of pixels: `rows` are the reference's rows above, at and below it; `upper` and `lower` the frame's rows
    // between which it falls, by the parts `u` and `v`.
    void add(const float* const rows[3], const float* upper, const float* lower, float u, float v) {
        const float* a = rows[0];
        const float* b = rows[1];
        const float* c = rows[2];
        ++runs;
        for (std::size_t i = 0; i < kRun; ++i) {
            const float left = a[i - 1] + 2 * b[i - 1] + c[i - 1], right = a[i + 1] + 2 * b[i + 1] + c[i + 1];
            const float above = a[i - 1] + 2 * a[i] + a[i + 1], below = c[i - 1] + 2 * c[i] + c[i + 1];
            const float top = upper[i] + (upper[i + 1] - upper[i]) * u;
            const float bottom = lower[i] + (lower[i + 1] - lower[i]) * u;
            const float slope_x = (right - left) / 8;
            const float slope_y = (below - above) / 8;
            const float difference = b[i] - (top + (bottom - top) * v);
            xx[i] += slope_x * slope_x;
            xy[i] += slope_x * slope_y;
            yy[i] += slope_y * slope_y;
            x_more[i] += slope_x * difference;
            y_more[i] += slope_y * difference;
            x[i] += slope_x;
            y[i] += slope_y;
            more[i] += difference;
            more_squared[i] += difference * difference;
        }
    }
};

// Only differences within the tile count: a frame may be a little brighter than the reference.
void set(PictureTile& tile, const Sums& sums) {
    const double count = tile.count = kRun * sums.runs;
    if (count == 0) return;
    const double x = total(sums.x), y = total(sums.y), more = total(sums.more);
    tile.xx = total(sums.xx) - x * x / count;
    tile.xy = total(sums.xy) - x * y / count;
    tile.yy = total(sums.yy) - y * y / count;
    tile.x_more = total(sums.x_more) - x * more / count;
    tile.y_more = total(sums.y_more) - y * more / count;
    tile.misfit = (total(sums.more_squared) - more * more / count) / count;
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
    Sums sums;
    for (int y = top; y < top + kPictureTile; ++y)
        for (int x = left; x < left + kPictureTile; x += kRun) {
            const cv::Point2d run =
                at + shift + right * (x + kHalfRun - middle.x) + down * (y - middle.y) - cv::Point2d(kHalfRun, 0);
            if (!(run.x >= 0 && run.y >= 0 && run.x < frame.cols - kRun && run.y < frame.rows - 1)) continue;
            const int fx = static_cast<int>(run.x);
            const int fy = static_cast<int>(run.y);
            const float* const around[3] = {image.ptr<float>(y - 1) + x, image.ptr<float>(y) + x,
                                            image.ptr<float>(y + 1) + x};
            sums.add(around, frame.ptr<float>(fy) + fx, frame.ptr<float>(fy + 1) + fx, static_cast<float>(run.x - fx),
                     static_cast<float>(run.y - fy));
        }
    PictureTile tile;
    tile.centre = unit_place(middle);
    constexpr int kRuns = kPictureTile * kPictureTile / kRun;
    if (2 * sums.runs >= kRuns) set(tile, sums);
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
