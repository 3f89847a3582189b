// Good matches spread: each cell of a grid tries the motion that its neighbours have found.
#pragma once

#include <algorithm>
#include <array>

#include "burst/patch_grid.h"

namespace nyxe::burst {

// Visits all cells in raster order, backwards when `step` is -1 and not 1, and calls try_motion(row, col, motion) for
// the motions of those neighbours that come before the cell on that way, each once and where it differs from the
// cell's.
template <class TryMotion>
void sweep_neighbours(int rows, int cols, int step, const MotionField& motion, TryMotion&& try_motion) {
    const auto at = [&](int row, int col) -> const Offset& {
        return motion[static_cast<std::size_t>(row) * static_cast<std::size_t>(cols) + static_cast<std::size_t>(col)];
    };
    for (int i = 0; i < rows * cols; ++i) {
        const int cell = step > 0 ? i : rows * cols - 1 - i;
        const int row = cell / cols;
        const int col = cell % cols;
        const Offset neighbours[] = {
            {col - step, row - step}, {col, row - step}, {col + step, row - step}, {col - step, row}};
        std::array<Offset, 4> tried;
        auto end = tried.begin();
        for (const Offset& n : neighbours) {
            if (n.x < 0 || n.y < 0 || n.x >= cols || n.y >= rows) continue;
            const Offset candidate = at(n.y, n.x);
            if (candidate == at(row, col) || std::find(tried.begin(), end, candidate) != end) continue;
            *end++ = candidate;
            try_motion(row, col, candidate);
        }
    }
}

} // namespace nyxe::burst
