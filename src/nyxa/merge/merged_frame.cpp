#include "nyxa/merge/merged_frame.h"

#include <algorithm>
#include <cstring>

#include "base/parallel.h"

namespace nyxe {

void write_output(const _tag_RAWImage& merged, OvlxImage& output) {
    const View<const std::uint16_t> from = merged.view();
    const View<std::uint16_t> to(reinterpret_cast<std::uint16_t*>(output.planes[0]), output.width, output.height,
                                 output.pitches[0]);
    parallel_rows(from.height(), from.width(), [&](int y) {
        std::memcpy(to.row(y), from.row(y), sizeof(std::uint16_t) * static_cast<std::size_t>(from.width()));
    });
}

void narrow_valid_area(__tag_rect& area, const __tag_rect& merged) {
    constexpr int kMargin = 4;
    area.left = std::max(area.left, merged.left + kMargin);
    area.top = std::max(area.top, merged.top + kMargin);
    area.right = std::min(area.right, merged.right - kMargin);
    area.bottom = std::min(area.bottom, merged.bottom - kMargin);
}

} // namespace nyxe
