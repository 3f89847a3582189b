// How a frame is cut into tiles, and how threads share them.
#pragma once

#include <atomic>
#include <cstddef>

#include "base/parallel.h"
#include "vanto/tile.h"

namespace nyxe::vanto {

// The tiles that cover a frame, row by row.
struct TileGrid {
    TileGrid(View<const std::uint16_t> frame, int margin)
        : core(kTileSide - 2 * margin), cols((frame.width() / 2 + core - 1) / core),
          rows((frame.height() / 2 + core - 1) / core) {}

    int count() const { return cols * rows; }
    int left(int tile) const { return tile % cols * core; }
    int top(int tile) const { return tile / cols * core; }

    int core; // cells across that each tile writes
    int cols, rows;
};

constexpr int kWorkers = 8;

// Calls body(worker, tile) once for each tile, and never twice at once for a worker.
template <class Body> void share_tiles(int begin, int end, Body&& body) {
    std::atomic<int> next = begin;
    parallel_each(kWorkers, [&](int worker) {
        for (int tile = next++; tile < end; tile = next++) body(static_cast<std::size_t>(worker), tile);
    });
}

} // namespace nyxe::vanto
