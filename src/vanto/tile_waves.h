// Tiles of a burst in which the hand moved while the shutter was open.
#pragma once

#include <span>

#include "raw/blurred_burst.h"
#include "vanto/alignment.h"
#include "vanto/tile_weights.h"

namespace nyxe::vanto {

constexpr int kWideMargin = raw::kWaves / 2; // of tiles that are merged wave by wave

// How the frames are blurred beside the reference, from some tiles all over the picture.
raw::BurstBlur measure_blur(const Burst& burst, const Motions& motions, void* memory_manager);

// Beside lights and people few frames can be merged wave by wave, since a wave is seen all over its patch. There the
// plain mean of the burst is cleaner. It takes from `waves` what noise does not explain.
void keep_detail(const float (&waves)[kTileSamples][kTileSamples], const BlockPlane& waves_noise,
                 const ExpectedNoise& expected, float (&merged)[kTileSamples][kTileSamples], BlockPlane& noise);

// The memory and the work of one thread.
class WaveMerger {
public:
    WaveMerger(const Burst& burst, const raw::BurstBlur& blur, const Tolerance& tolerance);

    // Merges all that lies kWaves / 2 cells or more within the frames' tiles, what lies further out is good
    // enough to look at. `noise` gets the share of a single frame's variance that is left.
    void merge(std::span<const FrameTile> tiles, const ExpectedNoise& expected,
               float (&merged)[kTileSamples][kTileSamples], BlockPlane& noise);

private:
    const raw::BurstBlur& blur_;
    std::vector<std::size_t> order_; // the reference first
    std::vector<FieldPlane> faint_;  // differences
    raw::PatchStack patch_;
    raw::PatchDoubts doubts_;
    std::array<raw::Waves, 4> samples_;
};

} // namespace nyxe::vanto
