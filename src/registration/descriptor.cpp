#include "registration/descriptor.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace nyxe::registration {

namespace {

constexpr int kBox = 3;    // boxes of 7 x 7 pixels average the noise out
constexpr int kReach = 13; // farthest box centre, in pixels
constexpr int kRadius = kReach + kBox;
constexpr int kSide = 2 * kRadius + 1;

struct BoxPair {
    std::int8_t ax, ay, bx, by;
};

// Pairs that tell the corners of real pictures apart well, from the pattern published with the ORB descriptor (Rublee,
// Rabaud, Konolige and Bradski, 2011).
constexpr BoxPair kLearned[] = {
    {8, -3, 9, 5},     {4, 2, 7, -12},  {2, -13, 2, 12},   {1, -7, 1, 6},    {-11, 9, -8, 2},     {7, -12, 12, -13},
    {-2, -10, -2, -4}, {10, 4, 11, 9},  {-13, -8, -8, -9}, {-11, 7, -9, 12}, {-13, -13, -11, -8}, {-13, -3, -12, -9},
    {7, 7, 12, 6},     {-4, -5, -3, 0}, {-13, 2, -12, -3}, {-9, 0, -7, 5},
};

// The others are drawn around the point from a normal distribution with a standard deviation of a fifth of the patch.
// Whole numbers alone, so that every machine builds the same table.
constexpr std::array<BoxPair, 256> make_pattern() {
    std::uint32_t state = 0x9e3779b9;
    const auto uniform = [&state](std::uint32_t count) {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        return state % count;
    };
    const auto coordinate = [&uniform] {
        while (true) {
            int sum = 0; // of 12 numbers of 0..20: mean 120, standard deviation 21
            for (int i = 0; i < 12; ++i) sum += static_cast<int>(uniform(21));
            const int offset = (sum - 120) * 2 / 7;
            if (offset >= -kReach && offset <= kReach) return static_cast<std::int8_t>(offset);
        }
    };
    std::array<BoxPair, 256> pattern{};
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        BoxPair& pair = pattern[i];
        if (i < std::size(kLearned)) {
            pair = kLearned[i];
            continue;
        }
        do {
            pair = {coordinate(), coordinate(), coordinate(), coordinate()};
        } while ((pair.ax - pair.bx) * (pair.ax - pair.bx) + (pair.ay - pair.by) * (pair.ay - pair.by) < 16);
    }
    return pattern;
}

constexpr std::array<BoxPair, 256> kPattern = make_pattern();

// Entry (x, y) is the sum of the patch's pixels above and left of (x, y).
using SumTable = std::array<std::array<int, kSide + 1>, kSide + 1>;

SumTable sum_patch(const cv::Mat& image, cv::Point point) {
    SumTable sums{};
    for (std::size_t i = 0; i < kSide; ++i) {
        const int y = std::clamp(point.y - kRadius + static_cast<int>(i), 0, image.rows - 1);
        const auto* row = image.ptr<std::uint8_t>(y);
        int run = 0;
        for (std::size_t j = 0; j < kSide; ++j) {
            run += row[std::clamp(point.x - kRadius + static_cast<int>(j), 0, image.cols - 1)];
            sums[i + 1][j + 1] = sums[i][j + 1] + run;
        }
    }
    return sums;
}

int box_sum(const SumTable& sums, int x, int y) {
    const auto left = static_cast<std::size_t>(x + kRadius - kBox);
    const auto top = static_cast<std::size_t>(y + kRadius - kBox);
    constexpr std::size_t kSize = 2 * kBox + 1;
    return sums[top + kSize][left + kSize] - sums[top][left + kSize] - sums[top + kSize][left] + sums[top][left];
}

} // namespace

Descriptor compute_binary_descriptor(const cv::Mat& image, cv::Point point) {
    const SumTable sums = sum_patch(image, point);
    Descriptor descriptor{};
    for (std::size_t i = 0; i < kPattern.size(); ++i) {
        const BoxPair& pair = kPattern[i];
        const bool brighter = box_sum(sums, pair.ax, pair.ay) > box_sum(sums, pair.bx, pair.by);
        descriptor[i / 64] |= std::uint64_t{brighter} << (i % 64);
    }
    return descriptor;
}

int hamming256(const Descriptor& a, const Descriptor& b) {
    int bits = 0;
    for (std::size_t i = 0; i < a.size(); ++i) bits += std::popcount(a[i] ^ b[i]);
    return bits;
}

} // namespace nyxe::registration
