#include "registration/picture_tiles.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "base/parallel.h"
#include "base/spare_memory.h"

namespace nyxe::registration {

namespace {

constexpr int kRun = 8;                   // pixels of a row that are compared at one distance
constexpr double kMostNoise = 12.0 / 64;  // of a slope, squared: what differs more lies far away
constexpr double kLeastVariance = 0.0025; // squared pixels: no tile is more exact than this

cv::Mat halved(const cv::Mat& image) {
    cv::Mat half = spare_mat(image.rows / 2, image.cols / 2, CV_32FC1);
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

// One value for each place in a run. Sums are added up side by side.
using Lanes = std::array<float, kRun>;

double total(const Lanes& lanes) { return std::accumulate(lanes.begin(), lanes.end(), 0.0); }

// A run of the frame's pixels as they fall on the reference's, with one more on each side.
struct Row {
    std::array<float, kRun + 2> values;
    bool seen = false;

    // `start` is where the first of them lies.
    void read(const cv::Mat& frame, cv::Point2d start) {
        seen = start.x >= 0 && start.y >= 0 && start.x < frame.cols - kRun - 2 && start.y < frame.rows - 1;
        if (!seen) return;
        const int x = static_cast<int>(start.x);
        const int y = static_cast<int>(start.y);
        const auto u = static_cast<float>(start.x - x);
        const auto v = static_cast<float>(start.y - y);
        const float* upper = frame.ptr<float>(y) + x;
        const float* lower = frame.ptr<float>(y + 1) + x;
        for (std::size_t i = 0; i < values.size(); ++i) {
            const float top = upper[i] + (upper[i + 1] - upper[i]) * u;
            const float bottom = lower[i] + (lower[i + 1] - lower[i]) * u;
            values[i] = top + (bottom - top) * v;
        }
    }
};

// How a picture slopes at the middle of 3 x 3 pixels, given its rows.
struct Slope {
    Slope(const float* above, const float* here, const float* below)
        : x((above[2] + 2 * here[2] + below[2]) - (above[0] + 2 * here[0] + below[0])),
          y((below[0] + 2 * below[1] + below[2]) - (above[0] + 2 * above[1] + above[2])) {}
    float x, y; // 8 times as steep
};

// Sums over pixels.
struct Sums {
    int runs = 0;
    Lanes xx = {}, xy = {}, yy = {}, noise = {};
    Lanes x_more = {}, y_more = {};
    Lanes x = {}, y = {}, more = {}, more_squared = {};

    // One run of pixels with the rows above and below it. Slopes of both pictures together have less noise than those
    // of one, and what differs between them tells how much.
    void add(const float* const reference[3], const Row frame[3]) {
        const float* a = frame[0].values.data();
        const float* b = frame[1].values.data();
        const float* c = frame[2].values.data();
        ++runs;
        for (std::size_t i = 0; i < kRun; ++i) {
            const Slope one(reference[0] + i, reference[1] + i, reference[2] + i);
            const Slope other(a + i, b + i, c + i);
            const float slope_x = (one.x + other.x) / 16, slope_y = (one.y + other.y) / 16;
            const float apart_x = (one.x - other.x) / 16, apart_y = (one.y - other.y) / 16;
            const float difference = reference[1][i + 1] - b[i + 1];
            xx[i] += slope_x * slope_x;
            xy[i] += slope_x * slope_y;
            yy[i] += slope_y * slope_y;
            noise[i] += 0.5f * (apart_x * apart_x + apart_y * apart_y);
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
    tile.noise = std::min(total(sums.noise), kMostNoise * count);
    tile.misfit = (total(sums.more_squared) - more * more / count) / count;
}

// Where tiles begin that cover a row or column of pixels. They overlap as far as they must: on a coarse level, what
// whole tiles leave is a large part of the picture.
std::vector<int> tile_starts(int pixels) {
    const int room = pixels - 2 - kPictureTile;
    std::vector<int> starts;
    if (room < 0) return starts;
    const int steps = (room + kPictureTile - 1) / kPictureTile;
    for (int i = 0; i <= steps; ++i) starts.push_back(1 + (steps > 0 ? i * room / steps : 0));
    return starts;
}

} // namespace

NoisePyramid noise_pyramid(const cv::Mat& image) {
    constexpr int kCoarsest = 300; // pixels at most
    NoisePyramid pyramid = {image};
    while (std::max(pyramid.back().cols, pyramid.back().rows) > kCoarsest) pyramid.push_back(halved(pyramid.back()));
    return pyramid;
}

std::array<Sight, 2> PictureTile::look(double usual_misfit) const {
    // The slopes of the noise are no help.
    const double mean = 0.5 * (xx + yy) - noise;
    const double apart = std::hypot(0.5 * (xx - yy), xy);
    const double angle = 0.5 * std::atan2(2 * xy, xx - yy);
    const double difference = std::max(misfit, usual_misfit);
    const auto sight = [&](double slopes, cv::Point2d direction) {
        if (!(slopes >= noise / std::sqrt(count) && slopes > 0)) return Sight{direction, 0, 0};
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

PictureTile PictureTiles::compare(int level, const cv::Mat& frame, const Homography& map, cv::Point corner,
                                  cv::Point2d shift, const cv::Mat& passing) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    const auto in_frame = [&](cv::Point2d p) { return to_level(map_point(map, from_level(p, level)), level) + shift; };
    constexpr double kMiddle = 0.5 * (kRun - 1); // of a run
    const int coarser = levels() - 1 - level;
    const auto passes = [&](int x, int y) {
        const int row = std::min(y >> coarser, passing.rows - 1);
        const auto at = [&](int column) {
            return passing.at<std::uint8_t>(row, std::min(column >> coarser, passing.cols - 1));
        };
        return at(x) != 0 || at(x + kRun - 1) != 0;
    };
    Sums sums;
    std::array<Row, kPictureTile + 2> rows;
    for (int x = corner.x; x < corner.x + kPictureTile; x += kRun) {
        for (int i = 0; i < kPictureTile + 2; ++i)
            rows[static_cast<std::size_t>(i)].read(frame, in_frame(cv::Point2d(x + kMiddle, corner.y - 1 + i)) -
                                                              cv::Point2d(kMiddle + 1, 0));
        for (int i = 0; i < kPictureTile; ++i) {
            const Row* around = &rows[static_cast<std::size_t>(i)];
            if (!(around[0].seen && around[1].seen && around[2].seen)) continue;
            if (!passing.empty() && passes(x, corner.y + i)) continue;
            const auto reference = [&](int y) { return image.ptr<float>(corner.y + i + y) + x - 1; };
            const float* const here[3] = {reference(-1), reference(0), reference(1)};
            sums.add(here, around);
        }
    }
    PictureTile tile;
    const cv::Point2d centre = cv::Point2d(corner) + cv::Point2d(1, 1) * (0.5 * (kPictureTile - 1));
    tile.centre = plane_.from_pixels(from_level(centre, level));
    constexpr int kRuns = kPictureTile * kPictureTile / kRun;
    if (2 * sums.runs >= kRuns) set(tile, sums);
    return tile;
}

std::vector<PictureTile> PictureTiles::compare_all(int level, const cv::Mat& frame, const Homography& map,
                                                   const cv::Mat& passing) const {
    const cv::Mat& image = reference_[static_cast<std::size_t>(level)];
    const std::vector<int> lefts = tile_starts(image.cols);
    const std::vector<int> tops = tile_starts(image.rows);
    std::vector<PictureTile> result(lefts.size() * tops.size());
    parallel_each(static_cast<int>(tops.size()), [&](int y) {
        const auto row = static_cast<std::size_t>(y);
        for (std::size_t x = 0; x < lefts.size(); ++x)
            result[row * lefts.size() + x] = compare(level, frame, map, {lefts[x], tops[row]}, {0, 0}, passing);
    });
    std::erase_if(result, [](const PictureTile& tile) { return tile.count == 0; });
    return result;
}

} // namespace nyxe::registration
