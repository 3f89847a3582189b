#include "vanto/frame_noise.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/parallel.h"

namespace nyxe::vanto {

namespace {

constexpr int kCells = 8; // Bayer cells across a block
constexpr std::ptrdiff_t kBins = 16;

struct Block {
    float signal;
    float variance;
    int brightest; // sample
};

// Steps that neighbours of one colour show in both directions at once, which little but noise makes.
Block measure_block(View<const std::uint16_t> frame, int left, int top) {
    float sum = 0;
    float squares = 0;
    int brightest = 0;
    for (int y = 0; y < kCells - 1; ++y) {
        const std::uint16_t* upper = frame.row(top + 2 * y) + left;
        const std::uint16_t* lower = frame.row(top + 2 * y + 2) + left;
        for (int x = 0; x < 2 * (kCells - 1); x += 2) {
            const int step = upper[x] - upper[x + 2] - lower[x] + lower[x + 2];
            sum += upper[x];
            squares += static_cast<float>(step * step);
            brightest = std::max<int>(brightest, upper[x]);
        }
    }
    constexpr float kCount = (kCells - 1) * (kCells - 1);
    return {sum / kCount, squares / (4 * kCount), brightest};
}

// Blocks from `begin` on that are about equally bright. In a dark room with a bright window few are as bright as each
// other, and the darkest of them would pass for the calmest.
std::vector<Block>::iterator end_of_bin(std::vector<Block>::iterator begin, std::vector<Block>& blocks) {
    constexpr float kWider = 1.25f, kDark = 256;
    const auto most = begin + std::min(std::ssize(blocks) / kBins + 1, blocks.end() - begin);
    const float brightest = kWider * (std::max(begin->signal, 0.0f) + kDark);
    return std::upper_bound(begin + 1, most, brightest, [](float signal, const Block& b) { return signal < b.signal; });
}

// Texture adds to what a block shows, so the calmer blocks tell the noise. This is what they show of it.
constexpr double kCalm = 0.25;
constexpr float kCalmShare = 0.8f;

// Of the samples at one position of the Bayer cell.
FrameNoise noise_at(std::size_t position, View<const std::uint16_t> frame, const RawLayout& layout) {
    constexpr int kSide = 2 * kCells, kEnough = 2000; // blocks
    const int cols = (frame.width() - 1) / kSide;
    const int rows = (frame.height() - 1) / kSide;
    const int step = std::max(1, static_cast<int>(std::sqrt(static_cast<double>(cols) * rows / kEnough)));
    const auto unit = static_cast<float>(1 << layout.shift);
    const int white = static_cast<int>(0.98f * 16383.0f) >> layout.shift;
    const int left = static_cast<int>(position % 2), top = static_cast<int>(position / 2);
    std::vector<Block> blocks;
    for (int row = 0; row < rows; row += step)
        for (int col = 0; col < cols; col += step) {
            const Block block = measure_block(frame, kSide * col + left, kSide * row + top);
            if (block.brightest >= white) continue; // clipped samples have no noise
            blocks.push_back({block.signal * unit - static_cast<float>(layout.black[position]),
                              block.variance * unit * unit, block.brightest});
        }

    // A line through the calm blocks of each brightness; the errors of the points grow with the noise.
    std::sort(blocks.begin(), blocks.end(), [](const Block& a, const Block& b) { return a.signal < b.signal; });
    double w = 0, wx = 0, wxx = 0, wy = 0, wxy = 0;
    float least = 1e30f;
    for (auto begin = blocks.begin(), end = begin; begin != blocks.end(); begin = end) {
        end = end_of_bin(begin, blocks);
        const double x = std::max((begin + (end - begin) / 2)->signal, 0.0f);
        const auto calm = begin + static_cast<std::ptrdiff_t>(static_cast<double>(end - begin) * kCalm);
        std::nth_element(begin, calm, end, [](const Block& a, const Block& b) { return a.variance < b.variance; });
        const double y = std::max(calm->variance / kCalmShare, 1.0f);
        least = std::min(least, static_cast<float>(y));
        const double weight = static_cast<double>(end - begin) / (y * y);
        w += weight;
        wx += weight * x;
        wxx += weight * x * x;
        wy += weight * y;
        wxy += weight * x * y;
    }
    if (w == 0) return {0, 1};
    const double spread = w * wxx - wx * wx;
    const double slope = spread > 1e-9 * w * wxx ? std::max((w * wxy - wx * wy) / spread, 0.0) : 0.0;
    const double offset = (wy - slope * wx) / w;
    return {static_cast<float>(slope), std::max(static_cast<float>(offset), 0.25f * least)};
}

} // namespace

FrameNoise measure_noise(View<const std::uint16_t> frame, const RawLayout& layout) {
    std::array<FrameNoise, 4> found;
    parallel_each(4, [&](int i) {
        const auto position = static_cast<std::size_t>(i);
        found[position] = noise_at(position, frame, layout);
    });
    FrameNoise mean = {0, 0};
    for (const FrameNoise& noise : found) mean = {mean.slope + noise.slope / 4, mean.offset + noise.offset / 4};
    return mean;
}

} // namespace nyxe::vanto
