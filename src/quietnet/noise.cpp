#include "quietnet/noise.h"

#include <algorithm>

#include "quietnet/tiles.h"

namespace nyxe::quietnet {

Buffer<std::int16_t> make_noise(bool wanted) {
    constexpr int kReach = 128; // 0.00196 of white
    Buffer<std::int16_t> noise(static_cast<std::size_t>(kTileSide) * kTileSide);
    if (!noise) return noise;
    std::fill(noise.begin(), noise.end(), std::int16_t{0});
    if (!wanted) return noise;
    std::uint32_t state = 1;
    for (std::int16_t& value : noise) {
        state = state * 1664525u + 1013904223u;
        // The upper bits of such a generator are its good ones.
        value = static_cast<std::int16_t>(static_cast<int>((state >> 16) * (2 * kReach + 1) >> 16) - kReach);
    }
    return noise;
}

} // namespace nyxe::quietnet
