/*
 * Copies tiles out of a frame in pieces that each shift by a whole number of cells, and brings
 * samples to 14 bits in place with fixed-point arithmetic. A piece's place comes from the motion
 * at its first cell, rounded, and copy_cells deals with whatever part of it falls outside the
 * frame. Normaliser works out its factor and offsets once and can then be used on tile after tile.
 */
#include "vanto/plain/tile_cells.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

namespace nyxe::vanto::plain {

namespace {

constexpr int kPiece = 8; // cells across that move by one distance

// Copies the cells from `x`, `y` on.
void copy_cells(View<const std::uint16_t> frame, int x, int y, View<std::uint16_t> to) {
    const int cols = frame.width() / 2, rows = frame.height() / 2, width = to.width() / 2;
    // Splits a row into cells left of the frame, inside it and right of it. With 100 columns and 8
    // cells, x = -3 gives 3 and 8, x = 96 gives 0 and 4. Wholly outside, both are equal and
    // nothing is copied from inside.
    const int first = std::clamp(-x, 0, width), last = std::clamp(cols - x, first, width);
    constexpr std::size_t kCell = 2 * sizeof(std::uint16_t);
    for (int i = 0; i < to.height(); ++i) {
        const std::uint16_t* from = frame.row(2 * std::clamp(y + i / 2, 0, rows - 1) + i % 2);
        std::uint16_t* out = to.row(i);
        for (int j = 0; j < first; ++j) std::memcpy(out + 2 * j, from, kCell);
        if (last > first)
            std::memcpy(out + 2 * first, from + 2 * (x + first), kCell * static_cast<std::size_t>(last - first));
        for (int j = last; j < width; ++j) std::memcpy(out + 2 * j, from + 2 * (cols - 1), kCell);
    }
}

// Far outside the frame its edge is all there is.
int nearest_cell(double place, int cells) {
    // Converting a huge or non-finite number to int is undefined. Twice the frame's size fits and
    // still lies outside; a place that isn't finite becomes cell 0.
    return std::isfinite(place) ? static_cast<int>(std::round(std::clamp(place, -2.0 * cells, 2.0 * cells))) : 0;
}

} // namespace

void ExtractBurstTile(View<const std::uint16_t> frame, const Homography& motion, int left, int top,
                      View<std::uint16_t> tile) {
    // Without motion one copy does for the whole tile.
    if (motion == kIdentity) {
        copy_cells(frame, left, top, tile);
        return;
    }
    const int cols = tile.width() / 2, rows = tile.height() / 2;
    for (int y = 0; y < rows; y += kPiece)
        for (int x = 0; x < cols; x += kPiece) {
            const cv::Point2d from = map_point(motion, cv::Point2d(left + x, top + y));
            copy_cells(frame, nearest_cell(from.x, frame.width() / 2), nearest_cell(from.y, frame.height() / 2),
                       tile.part(2 * x, 2 * y, 2 * std::min(kPiece, cols - x), 2 * std::min(kPiece, rows - y)));
        }
}

Normaliser::Normaliser(const RawLayout& layout, float gain)
    : scale_(static_cast<std::uint32_t>(std::min(gain * static_cast<float>(1024 << layout.shift), 4e9f))) {
    // Scaling moves black as well, and the offset brings it back: with gain 2 and black at 1024, a
    // black sample becomes 2048 - 1024 = 1024. It is subtracted after the scaling, so black counts
    // in 14-bit units.
    for (std::size_t i = 0; i < 4; ++i)
        offsets_[i] = static_cast<std::int64_t>((gain - 1) * static_cast<float>(layout.black[i]));
}

void Normaliser::NormalizeTileTo14Bit(View<std::uint16_t> tile) const {
    constexpr int kWhite = 16383;
    // At gain 1 without a shift only the limit at white is left to apply.
    const bool as_it_is = scale_ == 1024;
    for (int y = 0; y < tile.height(); ++y) {
        const std::int64_t even = offsets_[static_cast<std::size_t>(y % 2 * 2)];
        const std::int64_t odd = offsets_[static_cast<std::size_t>(y % 2 * 2 + 1)];
        std::uint16_t* row = tile.row(y);
        if (as_it_is) {
            for (int x = 0; x < tile.width(); ++x) row[x] = std::min<std::uint16_t>(row[x], kWhite);
            continue;
        }
        const auto scaled = [&](std::uint16_t sample, std::int64_t offset) {
            // The factor may be close to 2^32, so the product needs 64 bits. Samples far below
            // black can turn negative and end at 0.
            const auto value = static_cast<std::int64_t>((std::uint64_t{sample} * scale_) >> 10) - offset;
            return static_cast<std::uint16_t>(std::clamp<std::int64_t>(value, 0, kWhite));
        };
        for (int x = 0; x < tile.width(); x += 2) {
            row[x] = scaled(row[x], even);
            row[x + 1] = scaled(row[x + 1], odd);
        }
    }
}

} // namespace nyxe::vanto::plain
