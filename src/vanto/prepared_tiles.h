// Compares each frame to the reference as soon as it is there, while the camera still takes the next one. Only the
// blending is left for the end of the burst.
#pragma once

#include <cstddef>
#include <span>

#include "base/buffer.h"
#include "vanto/alignment.h"
#include "vanto/tile_grid.h"
#include "vanto/tile_sharpness.h"

namespace nyxe::vanto {

// What is known of one tile of one frame.
struct TileMaps {
    BlockPlane doubts;
    SharpnessMap sharpness; // beside the reference; the reference's own as it is
};

// How far frames may differ where nobody sets it, by the whole gain of the capture.
int dead_zone(float gain);

class PreparedTiles {
public:
    // Throws std::bad_alloc.
    PreparedTiles(const Burst& burst, float excused, void* memory_manager);

    float excused() const { return excused_; }

    // The reference comes first. `motion` is null for it.
    void prepare(std::size_t frame, const registration::PictureMotion* motion);

    // By frame, for the tiles of a grid with kWideMargin.
    std::span<const TileMaps> maps(int tile) const { return {&map(0, tile), frames_}; }

private:
    struct Work {
        FrameTile reference, moved;
        ExpectedNoise expected;
    };

    TileMaps& map(std::size_t frame, int tile) const { return maps_[static_cast<std::size_t>(tile) * frames_ + frame]; }
    void PrepareBurstTileFrame(std::size_t frame, const registration::PictureMotion* motion, int tile, Work& work);

    const Burst& burst_;
    std::size_t frames_;
    float excused_;
    raw::ToneGuide tone_;
    TileGrid grid_;
    Buffer<TileMaps> maps_;
    Buffer<Work> work_; // by worker
};

} // namespace nyxe::vanto
