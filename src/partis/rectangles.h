// Rectangles in a mask. Their right column and bottom row belong to them.
#pragma once

#include <cstdint>
#include <vector>

#include "nyxe/nyxe.h"

namespace nyxe::partis {

inline std::int32_t width_of(const __tag_rect& rect) { return rect.right - rect.left + 1; }
inline std::int32_t height_of(const __tag_rect& rect) { return rect.bottom - rect.top + 1; }

// Brings a rectangle into the image and to even positions and sizes. An image below 2 x 2 is refused.
std::int32_t PARTIS_AlignRect(std::int32_t rows, std::int32_t columns, __tag_rect& rect);

// Around everything that is at least faintly set. False when nothing is.
bool PARTIS_MaskBounds(const std::uint8_t* mask, std::int32_t rows, std::int32_t columns, __tag_rect& box);

// Each side moves out by its share of the rectangle's size, but not past `limits`.
struct Margins {
    float left, top, right, bottom;
};
std::vector<__tag_rect> PARTIS_ExpandRects(const std::vector<__tag_rect>& rects, const __tag_rect& limits,
                                           const Margins& margins);

// Joins those that touch, until none do.
std::vector<__tag_rect> PARTIS_MergeRects(const std::vector<__tag_rect>& rects);

} // namespace nyxe::partis
