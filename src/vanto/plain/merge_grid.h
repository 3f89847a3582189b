// How a frame is cut into tiles: 14 x 14 of them, whatever its size. Everything counts in Bayer cells.
#pragma once

#include <algorithm>

namespace nyxe::vanto::plain {

constexpr int kMargin = 8; // cells around each tile that the merge looks at

// The tiles along one side of the frame.
class GridSide {
public:
    struct Span {
        int begin, size; // with the margins, which may reach beyond the frame
        int core, end;   // what the tile alone writes
    };

    explicit GridSide(int cells) : cells_(cells) {
        constexpr int kLeast = 8; // cells of the last tile: small frames have fewer tiles
        do nominal_ = (cells / --count_ + 2) & ~3;
        while (count_ > 1 && (nominal_ == 0 || cells - nominal_ * (count_ - 1) < kLeast));
        if (count_ == 1) nominal_ = cells;
    }

    int count() const { return count_; }

    Span operator[](int i) const {
        const int core = nominal_ * i;
        const int end = i == count_ - 1 ? cells_ : core + nominal_;
        // Whole blocks on both levels; what the last tile lacks for them it takes from its neighbour.
        const int size = end - core + 2 * kMargin, whole = (size + 3) & ~3;
        return {core - kMargin - (whole - size), whole, core, end};
    }

    int longest() const { return std::max((*this)[0].size, (*this)[count_ - 1].size); }

private:
    int cells_;
    int count_ = 15; // one more than the most
    int nominal_ = 0;
};

struct MergeGrid {
    MergeGrid(int width, int height) : across(width / 2), down(height / 2) {}

    int count() const { return across.count() * down.count(); }
    GridSide::Span cols(int tile) const { return across[tile % across.count()]; }
    GridSide::Span rows(int tile) const { return down[tile / across.count()]; }

    // Whether a tile lies in the middle of the picture.
    bool is_central(int tile) const {
        const int x = tile % across.count(), y = tile / across.count();
        return x >= 3 && x <= 10 && y >= 5 && y <= 8;
    }

    GridSide across, down;
};

} // namespace nyxe::vanto::plain
