// Merges one tile of the burst.
#pragma once

#include <cstdint>
#include <vector>

#include "base/buffer.h"
#include "base/view.h"
#include "raw/blurred_burst.h"
#include "vanto/alignment.h"
#include "vanto/mend.h"

namespace nyxe::vanto {

struct MergeStrength {
    Tolerance tolerance;
    float calm = 0.3f; // 0..1: how far the noise that is left is calmed from the surroundings
    float gain = 1;    // digital gain of the result, above black
};

// The memory and the work of one thread.
class TileMerger {
public:
    // `blurred` is null for a burst without any; otherwise the margin is kWideMargin.
    TileMerger(const Burst& burst, const Motions& motions, int margin, const raw::BlurredBurst* blurred,
               const MergeStrength& strength, void* memory_manager);

    // False when memory ran out.
    explicit operator bool() const { return tiles_ && weights_ && work_; }

    // Writes the tile whose core begins at this cell, as far as it lies in the frame.
    void merge(int left, int top, View<std::uint16_t> result);

    // How much the frames counted there on average, in blocks of 4 x 4 samples: 255 for frames like the reference.
    void write_weights(int left, int top, View<std::uint16_t> map) const;

private:
    struct Work {
        ExpectedNoise expected;
        BlockPlane total; // weight of all frames
        BlockPlane noise; // share of a single frame's variance that is left
        float merged[kTileSamples][kTileSamples];
        CellParts parts;
        CellParts mended;
    };

    bool is_reference(std::size_t frame) const { return static_cast<int>(frame) == burst_.reference; }
    int core() const { return kTileSide - 2 * margin_; }
    void average_row(int y);
    void merge_blurred(int left, int top);
    void write(int left, int top, View<std::uint16_t> result) const;

    const Burst& burst_;
    const Motions& motions_;
    int margin_; // cells around the core
    MergeStrength strength_;
    const raw::BlurredBurst* blurred_;
    Buffer<FrameTile> tiles_;
    Buffer<BlockPlane> weights_;
    Buffer<Work> work_;
};

} // namespace nyxe::vanto
