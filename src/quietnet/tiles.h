// How a frame is cut into the network's tiles.
//
// All sizes here are in plane samples: one of them is a 2 x 2 cell of the Bayer frame. Neighbouring tiles overlap by
// a few samples in which one fades into the other.
#pragma once

#include <algorithm>
#include <cstdint>

namespace nyxe::quietnet {

constexpr int kTileSide = 512;
constexpr int kRowOverlap = 18;
constexpr int kColumnOverlap = 16;

// The network wants red first: frames of the other Bayer orders are read from their first red sample on.
struct Shift {
    int x;
    int y;
};
inline Shift first_red(std::uint32_t phase) {
    return {phase == 0 || phase == 2 ? 1 : 0, phase == 0 || phase == 3 ? 1 : 0};
}

// The tiles along one side of the frame.
class TileAxis {
public:
    static constexpr int kStep = 8; // the network halves its tiles three times

    struct Window {
        int begin;
        int end;
        int length() const { return end - begin; }
    };

    // One tile's share of the axis. Samples start..end are written, of which the first `fade_in` and the last
    // `fade_out` are shared with the neighbours. The network sees kTileSide samples from `seen` on: the last tile looks
    // back into its neighbour, so that it knows as much of the picture as the others.
    struct Span {
        int seen;
        int start;
        int end;
        int fade_in;
        int fade_out;

        Window written() const { return {start, end}; }

        // What of those kTileSide samples has an influence on the written ones. A network that takes tiles of any size
        // need not see more.
        Window needed() const {
            const int first = std::max(0, start - seen - kReach), last = end - seen + kReach;
            return {first / kStep * kStep, std::min(kTileSide, (last + kStep - 1) / kStep * kStep)};
        }
    };

    TileAxis() = default;
    TileAxis(int length, int overlap)
        : length_(length), overlap_(overlap), count_((length + step() - overlap - 1) / step()) {}

    int count() const { return count_; }

    Span span(int index) const {
        const int start = index * step();
        const bool last = index == count_ - 1;
        return {std::max(0, std::min(start, length_ - kTileSide)), start, last ? length_ : start + kTileSide,
                index > 0 ? overlap_ : 0, last ? 0 : overlap_};
    }

private:
    static constexpr int kReach = 64; // of the network, in each direction

    int step() const { return kTileSide - overlap_; }

    int length_ = 0;
    int overlap_ = 0;
    int count_ = 0;
};

} // namespace nyxe::quietnet
