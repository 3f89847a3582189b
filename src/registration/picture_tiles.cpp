#include "registration/picture_tiles.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/lanes.h"
#include "base/mat.h"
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

// Tiles are compared from left to right. The rows of one lie far apart in memory, where no processor guesses what the
// next tile will read.
void fetch_next(const float* pixel) { __builtin_prefetch(pixel + kPictureTile); }

double total(const Lanes8& lanes) {
    double sum = 0;
    for (int i = 0; i < kRun; ++i) sum += static_cast<double>(lanes[i]);
    return sum;
}

// Where the frame shows the runs of one column of a tile, with one more above and below: the first pixel that is read,
// and how far the run begins beside it.
struct Places {
    static constexpr int kCount = kPictureTile + 2;

    // `first` is the first pixel of the uppermost run in the reference.
    Places(const Homography& map, int level, cv::Point first, cv::Point2d shift) {
        constexpr double kMiddle = 0.5 * (kRun - 1); // of a run
        for (int i = 0; i < kCount; ++i) {
            const cv::Point2d middle(first.x + kMiddle, first.y + i);
            const cv::Point2d there = to_level(map_point(map, from_level(middle, level)), level) + shift;
            const double x = there.x - (kMiddle + 1);
            column[i] = static_cast<int>(near_frame(x));
            row[i] = static_cast<int>(near_frame(there.y));
            right[i] = static_cast<float>(x - column[i]);
            down[i] = static_cast<float>(there.y - row[i]);
        }
    }

    // What lies before the frame, or is not a number, begins before pixel 0; what lies far behind it stays behind it.
    static double near_frame(double at) {
        constexpr double kFar = 1 << 30;
        return at >= 0 ? std::min(at, kFar) : 0;
    }

    int column[kCount], row[kCount];
    float right[kCount], down[kCount];
};

// A run of pixels, and those beside each of them.
struct Run {
    Lanes8 left, here, right;
    Lanes8 smooth; // all three, the middle one twice

    Run() = default;
    Run(const Lanes8& l, const Lanes8& h, const Lanes8& r) : left(l), here(h), right(r), smooth(l + 2 * h + r) {}

    // `row` begins one pixel before the run.
    explicit Run(const float* row) : Run(load_lanes(row), load_lanes(row + 1), load_lanes(row + 2)) {}

    // The same between pixels of two rows.
    Run(const float* upper, const float* lower, float further, float down) {
        const auto between = [&](int i) {
            const auto in_row = [&](const float* row) {
                const Lanes8 pixels = load_lanes(row + i);
                return pixels + (load_lanes(row + i + 1) - pixels) * further;
            };
            const Lanes8 top = in_row(upper);
            return top + (in_row(lower) - top) * down;
        };
        *this = Run(between(0), between(1), between(2));
    }
};

// How a picture slopes in a run, given the rows above and below. 8 times as steep.
struct Slope {
    Slope(const Run& above, const Run& run, const Run& below)
        : x((above.right + 2 * run.right + below.right) - (above.left + 2 * run.left + below.left)),
          y(below.smooth - above.smooth) {}
    Lanes8 x, y;
};

// Sums over pixels, side by side.
struct Sums {
    int runs = 0;
    Lanes8 xx{}, xy{}, yy{}, noise{};
    Lanes8 x_more{}, y_more{};
    Lanes8 x{}, y{}, more{}, more_squared{};

    // The rows of the reference begin one pixel before the run; `frame` follows the run above it. Slopes of both
    // pictures together have less noise than those of one, and what differs between them tells how much.
    void add(const float* above, const float* row, const float* below, const Run* frame) {
        constexpr float kScale = 1.0f / 16;
        const Slope one(Run{above}, Run{row}, Run{below});
        const Slope other(frame[-1], frame[0], frame[1]);
        const Lanes8 slope_x = (one.x + other.x) * kScale, slope_y = (one.y + other.y) * kScale;
        const Lanes8 apart_x = (one.x - other.x) * kScale, apart_y = (one.y - other.y) * kScale;
        const Lanes8 difference = load_lanes(row + 1) - frame->here;
        ++runs;
        xx += slope_x * slope_x;
        xy += slope_x * slope_y;
        yy += slope_y * slope_y;
        noise += 0.5f * (apart_x * apart_x + apart_y * apart_y);
        x_more += slope_x * difference;
        y_more += slope_y * difference;
        x += slope_x;
        y += slope_y;
        more += difference;
        more_squared += difference * difference;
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
    constexpr int kCoarsest = 200; // pixels at most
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
    const View<const float> image = view_of<const float>(reference_[static_cast<std::size_t>(level)]);
    const View<const float> other = view_of<const float>(frame);
    const int coarser = overview_level(reference_) - level;
    const bool some_pass = !passing.empty();
    const auto passes = [&](int x, int y) {
        if (!some_pass) return false;
        const int row = std::min(y >> coarser, passing.rows - 1);
        const auto at = [&](int column) {
            return passing.at<std::uint8_t>(row, std::min(column >> coarser, passing.cols - 1));
        };
        return at(x) != 0 || at(x + kRun - 1) != 0;
    };
    Sums sums;
    Run there[Places::kCount];
    bool seen[Places::kCount];
    for (int x = corner.x; x < corner.x + kPictureTile; x += kRun) {
        const Places places(map, level, {x, corner.y - 1}, shift);
        for (int i = 0; i < Places::kCount; ++i) {
            const int column = places.column[i], row = places.row[i];
            seen[i] = places.right[i] >= 0 && places.down[i] >= 0 && column < other.width() - kRun - 2 &&
                      row < other.height() - 1;
            if (!seen[i]) continue;
            fetch_next(other.row(row) + column);
            there[i] = Run(other.row(row) + column, other.row(row + 1) + column, places.right[i], places.down[i]);
        }
        for (int i = 1; i <= kPictureTile; ++i)
            if (seen[i - 1] && seen[i] && seen[i + 1] && !passes(x, corner.y + i - 1)) {
                const auto own = [&](int y) { return image.row(corner.y - 1 + y) + x - 1; };
                fetch_next(own(i));
                sums.add(own(i - 1), own(i), own(i + 1), &there[i]);
            }
    }
    PictureTile tile;
    tile.centre = plane_.from_pixels(from_level(middle_from(corner), level));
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
