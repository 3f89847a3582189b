// Opens the shadows of a merged frame and keeps its lights, for callers that show it without further processing.
#pragma once

#include <cstdint>
#include <vector>

#include "base/view.h"
#include "nyxe/nyxe.h"
#include "vanto/frame_noise.h"

namespace nyxe::vanto {

// All strengths count in percent, and 0 changes nothing.
struct BurstTone {
    int highlightStrength = 0; // brightens the lights; below 0 darkens them, to show more in them
    int blackOffset = 0;       // levels of 10 bits that become black
    int gammaStrength = 0;     // brightens the middle; below 0 darkens it
    int whiteCut = 0;          // of the range below white that becomes white
    int contrastStrength = 20;
    std::vector<__tag_rect> faces; // in frame coordinates; they become as bright as the shadows do
    std::uint32_t toneMode = 4098; // 257 opens the shadows more softly
};

// `isp_gain` is the digital gain that is in the frame: the more, the less its shadows can be opened.
void TonemappingBayerResultWithGuided(View<std::uint16_t> frame, const RawLayout& layout, float isp_gain,
                                      const BurstTone& tone);

} // namespace nyxe::vanto
