// What every launcher does with the merged frame.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/records.h"
#include "base/view.h"

namespace nyxe {

// The output is valid where the merged area is, less the samples that later filters reach over its edge.
void narrow_valid_area(__tag_rect& area, const __tag_rect& merged);

// The record of samples that count `black` as black in every place.
inline _tag_RAWImage with_black(_tag_RAWImage frame, std::uint32_t black) {
    std::ranges::fill(frame.black_level, black);
    return frame;
}

// Black becomes 0.
void copy_above_black(const _tag_RAWImage& frame, View<std::uint16_t> to);

} // namespace nyxe
