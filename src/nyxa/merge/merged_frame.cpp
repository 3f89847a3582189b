/*
 * Limits the valid area to what a merge covered, and copies a frame with its black level taken
 * off, row by row in parallel.
 */
#include "nyxa/merge/merged_frame.h"

#include <algorithm>

#include "base/parallel.h"

namespace nyxe {

void narrow_valid_area(__tag_rect& area, const __tag_rect& merged) {
    constexpr int kMargin = 4;
    area.left = std::max(area.left, merged.left + kMargin);
    area.top = std::max(area.top, merged.top + kMargin);
    area.right = std::min(area.right, merged.right - kMargin);
    area.bottom = std::min(area.bottom, merged.bottom - kMargin);
}

void copy_above_black(const _tag_RAWImage& frame, View<std::uint16_t> to) {
    const std::uint32_t black = frame.black_level[0];
    parallel_rows(frame.height, frame.width, [&](int y) {
        std::transform(frame.view().row(y), frame.view().row(y) + frame.width, to.row(y), [=](std::uint32_t sample) {
            // Samples are raised to black first because the subtraction is unsigned: 60 less 64
            // would wrap around instead of giving 0.
            return static_cast<std::uint16_t>(std::max(sample, black) - black);
        });
    });
}

} // namespace nyxe
