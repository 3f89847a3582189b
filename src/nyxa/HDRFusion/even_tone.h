// How bright an even area of the scene comes out.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace nyxe {

// What has to be added to the blend of synthetic exposures with these gains, by the 16-bit luminance of a large even
// area. Each exposure pulls what it shows best toward middle gray, so that alone the blend would render some things
// darker than others that are darker: lamps would get rings. With the offset, brighter areas always come out brighter,
// up to log2 of the luminance that comes out `white`.
std::vector<std::int16_t> even_tone_offsets(const std::array<float, 5>& gains, double white);

} // namespace nyxe
