#include "nyxa/merge/merged_frame.h"

#include <algorithm>

namespace nyxe {

void narrow_valid_area(__tag_rect& area, const __tag_rect& merged) {
    constexpr int kMargin = 4;
    area.left = std::max(area.left, merged.left + kMargin);
    area.top = std::max(area.top, merged.top + kMargin);
    area.right = std::min(area.right, merged.right - kMargin);
    area.bottom = std::min(area.bottom, merged.bottom - kMargin);
}

} // namespace nyxe
