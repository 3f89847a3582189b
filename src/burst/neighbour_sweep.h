// Good matches spread: each cell of a grid tries the motion that its neighbours have found.
#pragma once

#include <algorithm>
#include <array>

#include "burst/patch_grid.h"

namespace nyxe::burst {

// Visits all cells in raster order, backwards when `step` is -1 and not 1, and calls try_motion(row, col, motion) for
// the motions of those neighbours that come before the cell on that way, each once and where it differs from the
// cell's. Where `rows_join`, the end of a row neighbours the start of the next.
template <class TryMotion>
void sweep_neighbours(int rows, int cols, int step, const MotionField& motion, bool rows_join, TryMotion&& try_motion) {
    for (int i = 0; i < rows * cols; ++i) {
        const int cell = step > 0 ? i : rows * cols - 1 - i;
        const int row = cell / cols;
        const int col = cell % cols;
        const Offset neighbours[] = {
            {col - step, row - step}, {col, row - step}, {col + step, row - step}, {col - step, row}};
        std::array<Offset, 4> tried;
        auto end = tried.begin();
        for (const Offset& n : neighbours) {
            const int place = n.y * cols + n.x;
            if (place < 0 || place >= rows * cols || (!rows_join && (n.x < 0 || n.x >= cols))) continue;
            const Offset candidate = motion[static_cast<std::size_t>(place)];
            if (candidate == motion[static_cast<std::size_t>(cell)] || std::find(tried.begin(), end, candidate) != end)
                continue;
            *end++ = candidate;
            try_motion(row, col, candidate);
        }
    }
}

} // namespace nyxe::burst
