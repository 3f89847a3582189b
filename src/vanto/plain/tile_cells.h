// Cuts tiles out of frames by whole Bayer cells: no sample is interpolated, so all keep their noise and their colour.
#pragma once

#include <array>
#include <cstdint>

#include "base/homography.h"
#include "base/view.h"
#include "vanto/frame_noise.h"

namespace nyxe::vanto::plain {

// The tile begins at this cell of the reference. `motion` leads from there to the frame, and is asked once for each
// 8 x 8 cells. Cells beyond the frame repeat its edge.
void ExtractBurstTile(View<const std::uint16_t> frame, const Homography& motion, int left, int top,
                      View<std::uint16_t> tile);

// Brings samples to 14 bits and applies a digital gain above black.
class Normaliser {
public:
    Normaliser(const RawLayout& layout, float gain);

    void NormalizeTileTo14Bit(View<std::uint16_t> tile) const;

private:
    std::uint32_t scale_; // 1024 = 1.0
    std::array<std::int64_t, 4> offsets_;
};

} // namespace nyxe::vanto::plain
