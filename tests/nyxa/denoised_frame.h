// A small frame before or after the denoiser.
#pragma once

#include <cstdint>
#include <vector>

#include "base/bayer.h"
#include "base/records.h"

namespace nyxe {

struct DenoisedFrame {
    static constexpr int kWidth = 500, kHeight = 260; // the last areas are cut

    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    int bayer = ZBP_RGGB;

    _tag_RAWImage record() {
        return {.data = samples.data(),
                .width = kWidth,
                .height = kHeight,
                .step = 2 * kWidth,
                .depth = 14,
                .bayer = bayer,
                .awb_gain = {2, 1, 1.6f}};
    }
};

} // namespace nyxe
