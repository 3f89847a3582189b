/*
 * Brings rectangles to positions that a crop can use, finds the bounds of a mask, and grows and
 * joins rectangles. Edges are inclusive throughout, so a width is right - left + 1 and a single
 * pixel has equal edges. The functions keep no state between calls.
 */
#include "partis/rectangles.h"

#include <algorithm>
#include <tuple>

#include "base/convert.h"

namespace nyxe::partis {

namespace {

void align(std::int32_t& first, std::int32_t& last, std::int32_t size) {
    // Clamps both edges into the image and swaps them if they came in reverse.
    std::tie(first, last) = std::minmax({std::clamp(first, 0, size - 1), std::clamp(last, 0, size - 1)});
    first &= ~1;
    // The first edge goes down to even and the last down to odd, so 3 to 8 becomes 2 to 7. The
    // maximum keeps at least two: 4 to 4 becomes 4 to 5.
    last = std::max((last + 1) / 2 * 2 - 1, first + 1);
    if (last < size) return;
    // Happens only when the first edge is the last position of an odd size: in a size of 5, 4 to 4
    // becomes 2 to 3. Sizes start at 2 here, so the first edge cannot fall below 0.
    first -= 2; // the last column of an odd size has no partner
    last -= 2;
}

// True when they share at least one pixel. Rectangles that merely lie side by side, such as
// columns 0 to 4 and 5 to 9, do not touch.
bool touch(const __tag_rect& a, const __tag_rect& b) {
    return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;
}

} // namespace

std::int32_t PARTIS_AlignRect(std::int32_t rows, std::int32_t columns, __tag_rect& rect) {
    if (rows < 2 || columns < 2) return KEL_NYXE_ERR_INVALID_PARAM;
    align(rect.left, rect.right, columns);
    align(rect.top, rect.bottom, rows);
    return 0;
}

bool PARTIS_MaskBounds(const std::uint8_t* mask, std::int32_t rows, std::int32_t columns, __tag_rect& box) {
    constexpr int kFaint = 31;
    // Starts inside out, so that the first pixel found sets all four edges. If none is found the
    // box stays that way and is no use to the caller.
    box = {columns - 1, rows - 1, 0, 0};
    bool found = false;
    for (std::int32_t y = 0; y < rows; ++y)
        for (std::int32_t x = 0; x < columns; ++x) {
            if (mask[std::ptrdiff_t{columns} * y + x] < kFaint) continue;
            found = true;
            box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), std::max(box.bottom, y)};
        }
    return found;
}

std::vector<__tag_rect> PARTIS_ExpandRects(const std::vector<__tag_rect>& rects, const __tag_rect& limits,
                                           const Margins& margins) {
    std::vector<__tag_rect> expanded;
    for (const __tag_rect& rect : rects) {
        const auto width = static_cast<float>(width_of(rect));
        const auto height = static_cast<float>(height_of(rect));
        const auto moved = [](std::int32_t edge, float by) {
            return truncate<std::int32_t>(static_cast<float>(edge) + by);
        };
        // Columns 10 to 29 are 20 wide; with margins of 0.25 they become 5 to 34, or 5 to 31 if
        // the limit on the right is 31.
        expanded.push_back({std::max(moved(rect.left, -width * margins.left), limits.left),
                            std::max(moved(rect.top, -height * margins.top), limits.top),
                            std::min(moved(rect.right, width * margins.right), limits.right),
                            std::min(moved(rect.bottom, height * margins.bottom), limits.bottom)});
    }
    return expanded;
}

std::vector<__tag_rect> PARTIS_MergeRects(const std::vector<__tag_rect>& rects) {
    std::vector<__tag_rect> merged;
    for (__tag_rect rect : rects) {
        // Grows `rect` while the list is being searched. The capture by reference lets copies of
        // the predicate share the one growing rectangle.
        const auto absorb = [&rect](const __tag_rect& other) {
            if (!touch(rect, other)) return false;
            rect = {std::min(rect.left, other.left), std::min(rect.top, other.top), std::max(rect.right, other.right),
                    std::max(rect.bottom, other.bottom)};
            return true;
        };
        // Repeated because a grown rectangle may now reach one that was passed over before. Each
        // further pass needs a removal, so the loop ends, and no two rectangles in `merged` ever
        // touch.
        while (std::erase_if(merged, absorb) != 0) {
        }
        merged.push_back(rect);
    }
    return merged;
}

} // namespace nyxe::partis
