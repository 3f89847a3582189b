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

// What is measured over a patch is the sum over its quarters, each of which belongs to four patches. Where they move
// alike, it's measured once.
constexpr int kBand = 8; // rows of patches worth a start from nothing

template <class Value> class Quarters {
public:
    explicit Quarters(const PatchGrid& grid)
        : known_(2 * (static_cast<std::size_t>(grid.cols) + 1)), cols_(static_cast<std::size_t>(grid.cols) + 1) {}

    // Calls add(value) for each quarter of a patch. measure(x, y) returns that of the one whose first cell is given.
    template <class Measure, class Add> void visit(int row, int col, Offset motion, Measure&& measure, Add&& add) {
        for (int down = row; down <= row + 1; ++down)
            for (int across = col; across <= col + 1; ++across) {
                Known& known = known_[static_cast<std::size_t>(down % 2) * cols_ + static_cast<std::size_t>(across)];
                if (known.row != down || known.motion != motion)
                    known = {down, motion, measure(across * kPatchStep, down * kPatchStep)};
                add(known.value);
            }
    }

private:
    struct Known {
        int row = -1;
        Offset motion;
        Value value{};
    };
    std::vector<Known> known_; // the last ones of two rows
    std::size_t cols_;
};

} // namespace nyxe::burst
