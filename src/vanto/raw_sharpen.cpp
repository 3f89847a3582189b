#include "vanto/raw_sharpen.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "base/bayer.h"
#include "base/buffer.h"
#include "base/guard.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "vanto/sharpen_tables.h"

namespace nyxe {

using namespace vanto;

namespace {

constexpr int kSmallestSide = 16;
constexpr int kLargestChange = 150; // 12-bit
constexpr int kBonusBelow = 60;     // index of the strength tables

using Plane = View<std::uint16_t>;
using ConstPlane = View<const std::uint16_t>;

// Brightness of every Bayer cell, in 12 bits.
void measure_brightness(ConstPlane frame, int bayer, int depth, Plane brightness) {
    constexpr int kShares[4] = {216, 117, 117, 62}; // of 512: red, the greens, blue
    int shares[4];
    for (std::size_t i = 0; i < 4; ++i) shares[i] = kShares[bayer_channels(bayer)[i]];
    const int shift = 9 + depth - 12;
    parallel_rows(brightness.height(), 4 * brightness.width(), [&](int y) {
        const std::uint16_t* upper = frame.row(2 * y);
        const std::uint16_t* lower = frame.row(2 * y + 1);
        std::uint16_t* out = brightness.row(y);
        for (int x = 0; x < brightness.width(); ++x) {
            const int sum = shares[0] * upper[2 * x] + shares[1] * upper[2 * x + 1] + shares[2] * lower[2 * x] +
                            shares[3] * lower[2 * x + 1];
            out[x] = static_cast<std::uint16_t>(std::min(sum >> shift, kSharpenLevels - 1));
        }
    });
}

// The sum of the 5 x 5 values around each value of a row; edges repeat.
void sum_around(ConstPlane plane, int y, int* columns, int* sums) {
    const int width = plane.width();
    const std::uint16_t* rows[5];
    for (int i = 0; i < 5; ++i) rows[i] = plane.row(std::clamp(y + i - 2, 0, plane.height() - 1));
    for (int x = 0; x < width; ++x) columns[x + 2] = rows[0][x] + rows[1][x] + rows[2][x] + rows[3][x] + rows[4][x];
    columns[0] = columns[1] = columns[2];
    columns[width + 2] = columns[width + 3] = columns[width + 1];
    for (int x = 0; x < width; ++x)
        sums[x] = columns[x] + columns[x + 1] + columns[x + 2] + columns[x + 3] + columns[x + 4];
}

// How far a Bayer cell lies inside the frame: 0 within an eighth of the border, 256 further in, with a short slope
// between them.
int inside(int position, int size, int slope) {
    const int edge = size / 8;
    return std::clamp(256 * (std::min(position, size - 1 - position) - edge + slope) / slope, 0, 256);
}

void choose_strengths(ConstPlane brightness, const SharpenTables& tables, Plane strengths) {
    constexpr int kSlopeX = 32; // in Bayer cells
    constexpr int kSlopeY = 24;
    const int width = brightness.width();
    const int height = brightness.height();
    parallel_ranges(height, 32, [&](int begin, int end) {
        const Buffer<int> columns(static_cast<std::size_t>(width) + 4);
        const Buffer<int> sums(static_cast<std::size_t>(width));
        if (!columns || !sums) throw std::bad_alloc();
        for (int y = begin; y < end; ++y) {
            sum_around(brightness, y, columns.data(), sums.data());
            const std::uint16_t* here = brightness.row(y);
            std::uint16_t* out = strengths.row(y);
            const int vertical = inside(y, height, kSlopeY);
            for (int x = 0; x < width; ++x) {
                const int mean = (sums[static_cast<std::size_t>(x)] + 12) / 25;
                const int detail = std::abs(here[x] - mean) * tables.detail_factor[static_cast<std::size_t>(mean)];
                const auto index = static_cast<std::size_t>(std::min((detail + 2) >> 2, 127));
                const int middle = std::min(vertical, inside(x, width, kSlopeX));
                const int strength = (middle * tables.inner[index] + (256 - middle) * tables.outer[index]) >> 8;
                const int bonus = index < kBonusBelow ? tables.bright_bonus[static_cast<std::size_t>(mean)] : 0;
                out[x] = static_cast<std::uint16_t>(strength + bonus);
            }
        }
    });
}

// A row with two more samples at both ends, where it is mirrored.
class MirroredRow {
public:
    explicit MirroredRow(int width) : width_(width), values_(static_cast<std::size_t>(width) + 4) {
        if (!values_) throw std::bad_alloc();
    }
    void load(const std::uint16_t* row) {
        int* values = values_.data() + 2;
        std::copy(row, row + width_, values);
        for (int i = 1; i <= 2; ++i) {
            values[-i] = values[2 - i];
            values[width_ - 1 + i] = values[width_ - 3 + i];
        }
    }
    const int* data() const { return values_.data() + 2; }

private:
    int width_;
    Buffer<int> values_;
};

// The lowest and the next lowest of some samples. Highest ones are the lowest when all are negative.
struct Lowest {
    int first;
    int second = std::numeric_limits<int>::max();

    void add(int sample) {
        second = std::min(second, std::max(first, sample));
        first = std::min(first, sample);
    }
};

// How far a sample may go beyond the lowest of its neighbours: a part of what it stands out by from two that lie
// opposite each other, as hairs, threads and the gaps between leaves do. Those go on in a neighbour that is as low;
// what stands alone is noise.
int room_below(const Lowest& lowest, int depth) {
    constexpr int kAlone = 4;
    constexpr int kShare = 3;
    return std::max(depth - kAlone * (lowest.second - lowest.first), 0) / kShare;
}

// A sample with the 3 x 3 samples of its colour around it. Sharpening moves it away from their mean, but not freely:
// beside a lamp it would turn black. It stays within their range, or a little beyond it.
int sharpen(int here, const std::array<int, 8>& around, int most, int strength) {
    constexpr int kMostBeyond = 8; // an eighth of the range's end: more would show as black gaps between lights
    int sum = here, gap = 0, ridge = 0;
    Lowest low{here}, high{-here};
    for (std::size_t i = 0; i < 4; ++i) {
        const int a = around[i], b = around[7 - i];
        sum += a + b;
        gap = std::max(gap, std::min(a, b) - here);
        ridge = std::max(ridge, here - std::max(a, b));
        for (const int sample : {a, b}) {
            low.add(sample);
            high.add(-sample);
        }
    }
    const int change = std::clamp((9 * here - sum) / 9, -most, most) * strength / 128;
    const int least = low.first - std::min(room_below(low, gap), low.first / kMostBeyond);
    const int largest = -high.first + std::min(room_below(high, ridge), -high.first / kMostBeyond);
    return std::min(std::max(here + change, least), largest);
}

void apply(ConstPlane frame, ConstPlane strengths, int depth, Plane result) {
    const int width = frame.width();
    const int most = kLargestChange * (1 << depth) / kSharpenLevels;
    const int white = (1 << depth) - 1;
    parallel_ranges(frame.height(), 32, [&](int begin, int end) {
        MirroredRow above(width), row(width), below(width);
        for (int y = begin; y < end; ++y) {
            above.load(frame.row(y >= 2 ? y - 2 : y));
            row.load(frame.row(y));
            below.load(frame.row(y + 2 < frame.height() ? y + 2 : y));
            const int *a = above.data(), *b = row.data(), *c = below.data();
            const std::uint16_t* strength = strengths.row(y / 2);
            std::uint16_t* out = result.row(y);
            for (int x = 0; x < width; ++x) {
                const std::array<int, 8> around = {a[x - 2], a[x],     a[x + 2], b[x - 2],
                                                   b[x + 2], c[x - 2], c[x],     c[x + 2]};
                out[x] = static_cast<std::uint16_t>(std::min(sharpen(b[x], around, most, strength[x / 2]), white));
            }
        }
    });
}

} // namespace

int KVANTO_RawSharpen(View<const std::uint16_t> source, View<std::uint16_t> result, int bayer, int depth,
                      int sharpness) {
    if (source.empty() || result.empty() || source.width() != result.width() || source.height() != result.height())
        return KEL_NYXE_ERR_INVALID_PARAM;
    const int width = source.width() / 2;
    const int height = source.height() / 2;
    if (std::min(source.width(), source.height()) < kSmallestSide || (source.width() | source.height()) % 2 != 0 ||
        depth < 10 || depth > 14 || !is_bayer_order(bayer)) {
        copy_plane(source, result);
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    const int code = guarded([&] {
        const cv::Mat brightness = spare_mat(height, width, CV_16UC1);
        const cv::Mat strengths = spare_mat(height, width, CV_16UC1);
        measure_brightness(source, bayer, depth, view_of<std::uint16_t>(brightness));
        choose_strengths(view_of<const std::uint16_t>(brightness), SharpenTables(sharpness),
                         view_of<std::uint16_t>(strengths));
        apply(source, view_of<const std::uint16_t>(strengths), depth, result);
        return KEL_NYXE_OK;
    });
    if (code != KEL_NYXE_OK) copy_plane(source, result);
    return code;
}

} // namespace nyxe
