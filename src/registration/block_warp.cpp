/*
 * Moves a Bayer frame by a coarse grid of offsets, one for each block of 16 x 16 samples, and
 * blends between block centres so that no seams appear. Offsets measured on a thumbnail are first
 * resized to one per block and turned into even sample offsets; callers that have such offsets
 * enter at warp_rawimage. Each output row is then built on its own from the untouched source: a
 * half block at the left, runs of 16 samples between four centres, and the rest at the right.
 */
#include "registration/block_warp.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kBlock = 16; // samples; a block is moved by one offset
constexpr int kHalf = kBlock / 2;

// Between the centres of four blocks each takes part by its distance: weights in 1/64, for the 8 x 8 Bayer cells that
// lie there. They are doubled along the row, one entry a sample.
struct CornerWeights {
    std::uint16_t corner[4][kBlock]; // top left, top right, bottom left, bottom right

    explicit CornerWeights(double i) {
        for (int x = 0; x < kBlock; ++x) {
            // The division is of integers, so both samples of a cell get the same weight.
            const double j = x / 2;
            corner[0][x] = static_cast<std::uint16_t>((7.5 - i) * (7.5 - j) + 0.5);
            corner[1][x] = static_cast<std::uint16_t>((7.5 - i) * (j + 0.5) + 0.5);
            corner[2][x] = static_cast<std::uint16_t>((i + 0.5) * (7.5 - j) + 0.5);
            // Takes the rest, so that rounding never changes the total of 64 and flat areas keep
            // their value. For i = 0 and j = 0 the others are 56, 4 and 4, and 0 remains.
            corner[3][x] = static_cast<std::uint16_t>(64 - corner[0][x] - corner[1][x] - corner[2][x]);
        }
    }
};

class BlockWarp {
public:
    BlockWarp(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY)
        : src_(view_of<const std::uint16_t>(src)), dst_(view_of<std::uint16_t>(dst)), dx_(view_of<const int>(offsetX)),
          dy_(view_of<const int>(offsetY)) {
        for (int phase = 0; phase < kHalf; ++phase) weights_.emplace_back(phase);
    }

    void warp_row(int y) const {
        const int cell = y / 2;
        // Block centres lie 4 cells into each block, so cells 0 to 3 have only the first row of
        // blocks. Row 24 is cell 12: upper 1, lower 2, phase 0. Below the last centre both become
        // the last row.
        const int upper = cell < 4 ? 0 : std::min((cell - 4) / 8, dx_.height() - 1);
        const int lower = cell < 4 ? 0 : std::min(upper + 1, dx_.height() - 1);
        const int phase = (cell + 4) % 8;

        edge(y, upper, lower, phase, 0, 0, std::min(kHalf, src_.width()));
        const CornerWeights& weights = weights_[static_cast<std::size_t>(phase)];
        int x = kHalf;
        for (; x < src_.width() - kBlock; x += kBlock) {
            const int left = (x - kHalf) / kBlock;
            // The limit matters when the width is no multiple of 16: at 76 samples there are 4
            // columns, and the run at x = 56 has left 3 and no column 4.
            const int right = std::min(left + 1, dx_.width() - 1);
            block(y, x, weights,
                  {source(y, x, upper, left), source(y, x, upper, right), source(y, x, lower, left),
                   source(y, x, lower, right)});
        }
        // Starts where the loop stopped; at most 16 samples are left.
        edge(y, upper, lower, phase, dx_.width() - 1, x, src_.width());
    }

private:
    // Rows of the same parity, so that every sample keeps its colour.
    const std::uint16_t* source_row(int y, int row, int col) const {
        // The clamp works on the first row of a cell and the parity is added afterwards. For y = 5
        // and an offset of -10 this gives row 1, still an odd one.
        const int even = std::clamp(y / 2 * 2 + dy_.at(col, row), 0, src_.height() - 2);
        return src_.row(even + y % 2);
    }

    const std::uint16_t* source(int y, int x, int row, int col) const {
        // Leaves room for a whole block to be read. x is even here, so an even offset keeps the
        // colour.
        return source_row(y, row, col) + std::clamp(x + dx_.at(col, row), 0, src_.width() - kBlock);
    }

    void block(int y, int x, const CornerWeights& weights, const std::array<const std::uint16_t*, 4>& from) const {
        std::uint16_t* out = dst_.row(y) + x;
        // Equal pointers mean equal samples, and as the weights add up to 64, blending would give
        // the same values as the copy.
        if (from[0] == from[1] && from[0] == from[2] && from[0] == from[3]) {
            std::memcpy(out, from[0], kBlock * sizeof *out);
            return;
        }
        const auto& w = weights.corner;
        for (int k = 0; k < kBlock; ++k) {
            const int sum = w[0][k] * from[0][k] + w[1][k] * from[1][k] + w[2][k] * from[2][k] + w[3][k] * from[3][k];
            out[k] = static_cast<std::uint16_t>((sum + 32) >> 6);
        }
    }

    // The outer columns know a single column of blocks.
    void edge(int y, int upper, int lower, int phase, int col, int begin, int end) const {
        const std::uint16_t* above = source_row(y, upper, col);
        const std::uint16_t* below = source_row(y, lower, col);
        // In 1/64, from 4 at phase 0 to 60 at phase 7: what the two lower corners of CornerWeights
        // have together.
        const auto weight = static_cast<std::uint32_t>(4 + 8 * phase);
        std::uint16_t* out = dst_.row(y);
        for (int x = begin; x < end; ++x) {
            const auto column = [&](int row) {
                // Clamped sample by sample, by whole cells, so that beyond the border the
                // outermost cell repeats in its own colours.
                return std::clamp(x / 2 * 2 + dx_.at(col, row), 0, src_.width() - 2) + x % 2;
            };
            out[x] = static_cast<std::uint16_t>(
                ((64 - weight) * above[column(upper)] + weight * below[column(lower)] + 32) >> 6);
        }
    }

    View<const std::uint16_t> src_;
    View<std::uint16_t> dst_;
    View<const int> dx_;
    View<const int> dy_;
    std::vector<CornerWeights> weights_; // for each phase of a row between two rows of blocks
};

// A thumbnail pixel is four samples wide: the even offset nearest to that, limited to the frame.
cv::Mat even_offsets(const cv::Mat& offsets, cv::Size blocks, int limit) {
    cv::Mat coarse;
    cv::resize(offsets, coarse, blocks, 0, 0, cv::INTER_LINEAR);
    cv::Mat even(blocks, CV_32SC1);
    for (int y = 0; y < blocks.height; ++y)
        for (int x = 0; x < blocks.width; ++x)
            even.at<int>(y, x) =
                2 * std::clamp(round_half_away<int>(2 * coarse.at<float>(y, x)), -limit / 2, limit / 2);
    return even;
}

} // namespace

void warp_rawimage_by_grid(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY) {
    const cv::Size blocks(src.cols / kBlock, src.rows / kBlock);
    const int limit = std::max(src.cols, src.rows);
    warp_rawimage(src, dst, even_offsets(offsetX, blocks, limit), even_offsets(offsetY, blocks, limit));
}

// Offsets are in samples and must be even, or the colours of the Bayer cell would be mixed up.
void warp_rawimage(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY) {
    const int thumb_w = src.cols / kBlock;
    const int thumb_h = src.rows / kBlock;
    QV_ASSERT(offsetX.cols == thumb_w && offsetX.rows == thumb_h);
    QV_ASSERT(offsetY.cols == thumb_w && offsetY.rows == thumb_h);
    // Rows are written while others still read the source at shifted places, so the two must not
    // share memory.
    QV_ASSERT(src.size() == dst.size() && src.data != dst.data);
    const BlockWarp warp(src, dst, offsetX, offsetY);
    // The count is rounded down to whole Bayer cells.
    parallel_rows(src.rows / 2 * 2, src.cols, [&](int y) { warp.warp_row(y); });
}

} // namespace nyxe
