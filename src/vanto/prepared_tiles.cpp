/*
 * Fills the doubt and sharpness maps of one frame at a time, tile by tile. The reference has to be
 * prepared before the others, because their sharpness is compared to its stored maps. Tiles are
 * shared among workers, which cut and measure in a Work of their own and write to the map of their
 * own tile.
 */
#include "vanto/prepared_tiles.h"

#include <new>

namespace nyxe::vanto {

int dead_zone(float gain) {
    // Written this way round so that NaN gets 10 as well. A gain of 50 gives 10 + 40 / 8 = 15, and
    // 255 gives 40.
    if (!(gain >= 10)) return 10;
    return gain >= 256 ? 50 : 10 + (static_cast<int>(gain) - 10) / 8;
}

// Whether the burst is blurred shows only at its end, so the tiles have room for that.
PreparedTiles::PreparedTiles(const Burst& burst, float excused, void* memory_manager)
    : burst_(burst), frames_(burst.frames.size()), excused_(excused), tone_(display_tone(burst.layout)),
      grid_(burst.frames[0], kWideMargin),
      maps_(static_cast<std::size_t>(grid_.count()) * burst.frames.size(), memory_manager),
      work_(kWorkers, memory_manager) {
    // A failed buffer tests as false, which becomes an exception here.
    if (!maps_ || !work_) throw std::bad_alloc();
}

void PreparedTiles::prepare(std::size_t frame, const registration::PictureMotion* motion) {
    share_tiles(0, grid_.count(),
                [&](std::size_t worker, int tile) { PrepareBurstTileFrame(frame, motion, tile, work_[worker]); });
}

void PreparedTiles::PrepareBurstTileFrame(std::size_t frame, const registration::PictureMotion* motion, int tile,
                                          Work& work) {
    const auto reference = static_cast<std::size_t>(burst_.reference);
    const int left = grid_.left(tile) - kWideMargin, top = grid_.top(tile) - kWideMargin;
    TileMaps& maps = map(frame, tile);
    cut_tile(burst_.frames[reference], burst_.layout, left, top, work.reference);
    // Returns before `motion` is dereferenced, as it is null here. The reference's doubts are left
    // untouched.
    if (frame == reference) {
        measure_sharpness(work.reference, burst_.layout, tone_, maps.sharpness);
        return;
    }
    expect_noise(work.reference, burst_.noise, work.expected);
    cut_moved_tile(burst_.frames[frame], burst_.layout, *motion, left, top, work.moved);
    find_doubts(work.reference, work.expected, work.moved, excused_, maps.doubts);
    measure_sharpness(work.moved, burst_.layout, tone_, maps.sharpness);
    compare_sharpness(map(reference, tile).sharpness, maps.sharpness);
}

} // namespace nyxe::vanto
