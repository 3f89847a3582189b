// Merges one tile of the burst.
#pragma once

#include <cstdint>
#include <vector>

#include "base/buffer.h"
#include "base/view.h"
#include "nyxe/nyxe.h"
#include "vanto/alignment.h"
#include "vanto/tile.h"

namespace nyxe {

struct MergeStrength {
    float strict = 1;  // how much a difference beyond noise counts against a frame
    float excused = 0; // the part of it, in units of the noise's variance, that does not
    float calm = 0.5f; // 0..1: how far the noise that is left is calmed from the surroundings
    float gain = 1;    // digital gain of the result, above black
};

struct MergeWork {
    BlockPlane<float> precision[4]; // by position in the Bayer cell: 1 / the noise variance of a sample
    BlockPlane<float> variance;     // of a sample, mean over the cell
    BlockPlane<float> squares;      // differences in units of noise
    BlockPlane<float> sums[4];
    BlockPlane<float> wide;
    BlockPlane<float> total_weight;
    BlockPlane<float> left_noise; // share of the variance that is left after merging
    BlockPlane<float> softness;   // and what of it went by shifting frames, which softens detail too
    BlockPlane<float> weights[KEL_NYXE_MAX_FRAMES];
    float merged[kTileSamples][kTileSamples];
    float parts[4][kTileSide][kTileSide];
};

// The memory and the work of one thread.
class TileMerger {
public:
    TileMerger(const Burst& burst, const std::vector<AlignedFrame>& aligned, const MergeStrength& strength,
               void* memory_manager);

    // False when memory ran out.
    explicit operator bool() const { return tiles_ && work_; }

    // Writes the tile whose core begins at this cell, as far as it lies in the frame.
    void merge(int left, int top, View<std::uint16_t> result);

private:
    void read_tiles(int left, int top);
    void expect_noise();
    void weigh(std::size_t frame, int left, int top);
    void average();
    void mend();
    void write(int left, int top, View<std::uint16_t> result) const;

    const Burst& burst_;
    const std::vector<AlignedFrame>& aligned_;
    MergeStrength strength_;
    Buffer<FrameTile> tiles_;
    Buffer<MergeWork> work_;
};

} // namespace nyxe
