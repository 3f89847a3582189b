// Merges an aligned burst tile by tile: whole Bayer cells are moved, differences count as a display shows them, and
// every 4 x 4 samples get one weight a frame.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "base/buffer.h"
#include "vanto/alignment.h"
#include "vanto/plain/block_merge.h"
#include "vanto/plain/difference_maps.h"
#include "vanto/plain/merge_grid.h"
#include "vanto/plain/tile_cells.h"
#include "vanto/vanto.h"

namespace nyxe::vanto::plain {

struct MergeGains {
    GuideFilter filter; // the more gain, the more a difference map smooths
    int support;        // what another frame must weigh on average for a block not to be weak
};

// `base` is the strength of the merge, at least 1.2.
MergeGains ComputeMergeGains(float base, float capture_gain);

// How far frames may differ where nobody sets it, by the whole gain of the capture.
int dead_zone(float gain);

class BurstDenoise {
public:
    // `one_by_one` keeps what is known of each frame until the last one is there. Throws std::bad_alloc.
    BurstDenoise(const Burst& burst, const VANTOrawInfo& info, bool one_by_one, void* memory_manager);

    // Compares a frame to the reference, which comes first.
    void prepare(std::size_t frame, const registration::PictureMotion& motion);

    // Writes the merged frame, and the mean weight of its frames by 4 x 4 samples if `weights` aren't empty.
    int FastBurstDenoise(const Motions& motions, const BurstRunParams& params, View<std::uint16_t> result,
                         View<std::uint16_t> weights, const std::function<bool()>& cancelled);

private:
    class Worker;
    struct Run;

    FrameMaps maps(std::size_t slot, std::size_t frame, int tile) const;
    void compare(const Worker& worker, std::size_t frame, int dead_zone, const FrameMaps& to) const;
    void PrepareBurstTileFrame(Worker& worker, int tile, std::size_t frame, const Homography& motion) const;
    void MergeBurstTile(Worker& worker, std::size_t slot, int tile, const Run& run) const;
    int merge_central_region(const Run& run) const;

    const Burst& burst_;
    std::size_t frames_; // of which the merge may leave out the last
    void* memory_manager_;
    bool one_by_one_;
    MergeGrid grid_;
    raw::ToneGuide tone_;
    float gain_;
    float capture_gain_;
    GuideFilter filter_;
    int bayer_;
    std::size_t map_size_;
    Buffer<std::uint8_t> maps_; // by tile and frame when they come one by one, else by worker and frame
};

} // namespace nyxe::vanto::plain
