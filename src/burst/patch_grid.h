// The overlapping patches on which frames are matched and weighed: 16 x 16 Bayer cells each, 8 cells apart.
#pragma once

#include <cstddef>
#include <vector>

namespace nyxe::burst {

constexpr int kPatch = 16;
constexpr int kPatchStep = 8;

struct Offset {
    int x = 0;
    int y = 0;
    bool operator==(const Offset&) const = default;
};

struct PatchGrid {
    int rows;
    int cols;

    // `width` x `height` Bayer cells.
    static PatchGrid over(int width, int height) { return {height / kPatchStep - 1, width / kPatchStep - 1}; }

    int count() const { return rows * cols; }
    std::size_t index(int row, int col) const { return static_cast<std::size_t>(row) * cols + col; }
};

// Where one frame's best match for each patch lies, relative to the patch.
using MotionField = std::vector<Offset>;

} // namespace nyxe::burst
