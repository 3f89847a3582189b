/*
 * Cuts up to 32 tiles, spread over the picture, out of every frame of a burst, following each
 * frame's motion, and passes them on as parts together with the tolerances. A tile that some frame
 * does not show completely is left out, so there may be fewer parts, or none. In each part the
 * reference comes first.
 */
#include "vanto/blurred_tiles.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/buffer.h"
#include "base/parallel.h"

namespace nyxe::vanto {

namespace {

// A single piece whose noise is not above zero is enough to reject the tile.
bool shows_all(const FrameTile& tile) {
    return std::all_of(&tile.noise[0][0], &tile.noise[0][0] + kTilePieces * kTilePieces,
                       [](float noise) { return noise > 0; });
}

} // namespace

raw::BlurredBurst measure_blur(const Burst& burst, const Motions& motions, const Tolerance& tolerance,
                               void* memory_manager) {
    constexpr int kMost = 32; // tiles are enough
    const std::size_t frames = burst.frames.size();
    const cv::Size cells(burst.frames[0].width() / 2, burst.frames[0].height() / 2);
    const int cols = std::max(cells.width / kTileSide, 1), rows = std::max(cells.height / kTileSide, 1);
    const int count = std::min(cols * rows, kMost);
    const Buffer<FrameTile> tiles(static_cast<std::size_t>(count) * frames, memory_manager);
    if (!tiles) throw std::bad_alloc();
    std::vector<raw::BurstPart> parts(static_cast<std::size_t>(count));
    parallel_each(count, [&](int i) {
        // Spreads the choice evenly: of 10 * 8 tiles, 32 are taken, namely 0, 2, 5 and so on up to
        // 77. As `count` is at most the number of tiles, none is taken twice.
        const int tile = i * cols * rows / count;
        const int left = tile % cols * kTileSide, top = tile / cols * kTileSide;
        // Each task writes only to its own run of tiles and its own part, so they need no lock.
        const std::span<FrameTile> own(&tiles[static_cast<std::size_t>(i) * frames], frames);
        for (std::size_t frame = 0; frame < frames; ++frame)
            if (static_cast<int>(frame) == burst.reference)
                cut_tile(burst.frames[frame], burst.layout, left, top, own[frame]);
            else
                cut_moved_tile(burst.frames[frame], burst.layout, motions[frame], left, top, own[frame]);
        if (std::all_of(own.begin(), own.end(), shows_all))
            parts[static_cast<std::size_t>(i)] = part_of(burst, own, left, top);
    });
    // Parts that were skipped above still have no frames. They can go only now, as the tasks find
    // their part by index.
    std::erase_if(parts, [](const raw::BurstPart& part) { return part.frames.empty(); });
    constexpr float kCareful = 300; // the noise that is left is calmed later
    return {parts, cells, {kCareful, tolerance.strict, tolerance.excused}};
}

raw::BurstPart part_of(const Burst& burst, std::span<const FrameTile> tiles, int left, int top) {
    raw::BurstPart part = {{}, {left, top}};
    for (const FrameTile& tile : tiles) part.frames.emplace_back(tile.samples[0], kTileSamples, kTileSamples);
    // The first frame takes the place of the reference: with reference 2, the order is 2, 1, 0, 3.
    // `tiles` must hold one tile per frame, in the order of the burst.
    std::swap(part.frames[0], part.frames[static_cast<std::size_t>(burst.reference)]);
    return part;
}

} // namespace nyxe::vanto
