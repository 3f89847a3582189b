// Where a camera's own denoiser gets hold of the merged frame, before its tone is changed.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "nyxe/nyxe.h"

namespace nyxe {

struct lumfa_workspace {
    std::uint32_t verbose = 0;
    std::int32_t bayer = 0;        // of the whole frame
    float gain = 0;                // analogue and digital
    View<std::int16_t> frame;      // the whole one; merged within `crop`, with black at 0 and white at 16383
    __tag_rect crop{};             // of it
    std::uint8_t* spare = nullptr; // the last frame's memory, where it may work: none when there are but two
};

// Has no denoiser of its own: the frame stays as it is.
void lumfa_denoise_hook(lumfa_workspace& workspace);

} // namespace nyxe
