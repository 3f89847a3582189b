/*
 * Mends blocks of 4 x 4 samples that too few other frames support, by averaging them with the
 * eight blocks that lie one cell away and overlap them. The more alike the greens are, the more a
 * neighbour weighs. Samples are read from `merged` and written to `mended`, so with separate
 * buffers no block sees another's result. Blocks with enough support are skipped, and `mended`
 * must already hold them.
 */
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>

#include "vanto/plain/block_merge.h"
#include "vanto/plain/merge_grid.h"

namespace nyxe::vanto::plain {

namespace {

constexpr int kSide = 4; // samples

// A weighted mean of blocks.
class BlockMean {
public:
    // The sums have 32 bits: with 14-bit samples the weights of one mean may add up to about
    // 262,000.
    void add(View<const std::uint16_t> samples, int x, int y, std::uint32_t weight) {
        weight_ += weight;
        for (int i = 0; i < kSide; ++i) {
            const std::uint16_t* row = samples.row(y + i) + x;
            for (int j = 0; j < kSide; ++j) sums_[static_cast<std::size_t>(kSide * i + j)] += weight * row[j];
        }
    }

    // Shrinks weight and sums by one factor, so the mean stays while its say in later additions
    // falls: weight 64 and sum 64000 become 16 and 16000 at a limit of 16. With no weight yet the
    // factor is infinite and nothing changes.
    void limit_weight(int most) {
        const float factor = static_cast<float>(most) / static_cast<float>(weight_);
        if (!(factor < 1)) return;
        const auto less = [&](std::uint32_t value) {
            return static_cast<std::uint32_t>(static_cast<double>(static_cast<float>(value) * factor) + 0.5);
        };
        weight_ = less(weight_);
        for (std::uint32_t& sum : sums_) sum = less(sum);
    }

    // Divides by the weight, so something with a weight above zero must have been added.
    void write(View<std::uint16_t> to, int x, int y) const {
        for (int i = 0; i < kSide; ++i)
            for (int j = 0; j < kSide; ++j)
                to.row(y + i)[x + j] = static_cast<std::uint16_t>(
                    (sums_[static_cast<std::size_t>(kSide * i + j)] + weight_ / 2) / weight_);
    }

private:
    std::uint32_t weight_ = 0;
    std::array<std::uint32_t, kSide * kSide> sums_{};
};

// How much the greens of 2 x 2 cells differ from those beside them.
int difference(View<const std::uint8_t> greens, int x, int y, int right, int down) {
    int sum = 0;
    for (int i = 0; i < 2; ++i)
        for (int j = 0; j < 2; ++j) sum += std::abs(greens.row(y + down + i)[x + right + j] - greens.row(y + i)[x + j]);
    return sum;
}

} // namespace

void RefineWeakBlocks8(View<const std::uint16_t> merged, View<const std::uint8_t> greens,
                       View<const std::uint16_t> support, const BlockStrength& strength, View<std::uint16_t> mended) {
    constexpr float kPatchScale = 0.8f;
    constexpr int kLeastLimit = 16;
    for (int y = kMargin; y < greens.height() - kMargin; y += 2)
        for (int x = kMargin; x < greens.width() - kMargin; x += 2) {
            // One support value covers 4 x 4 cells, so four blocks share it.
            const int own = support.at(x / 4, y / 4);
            if (own >= strength.support) continue;
            BlockMean mean;
            for (int down = -1; down <= 1; ++down)
                for (int right = -1; right <= 1; ++right) {
                    if (right == 0 && down == 0) continue;
                    // Both steps together come to about ten times the difference: 3 gives 38, then
                    // 30. Places past the table's end use its last weight.
                    const int distance = (25 * difference(greens, x, y, right, down) + 1) / 2;
                    const int place = static_cast<int>(static_cast<float>(distance) * kPatchScale + 0.5f);
                    const std::size_t last = strength.weights.size() - 1;
                    mean.add(merged, 2 * (x + right), 2 * (y + down),
                             strength.weights[std::min(static_cast<std::size_t>(place), last)]);
                }
            // The less the other frames support a block, the more its surroundings may say.
            mean.limit_weight(std::max(strength.support - own, kLeastLimit));
            // Added after the limit so that the block's own weight isn't cut. Where 100 is enough
            // support, a block with 70 lets its neighbours weigh at most 30, one with 95 at most
            // 16.
            mean.add(merged, 2 * x, 2 * y, static_cast<std::uint32_t>(own + kFullWeight));
            mean.write(mended, 2 * x, 2 * y);
        }
}

} // namespace nyxe::vanto::plain
