// How neighbouring tiles share the samples in which they overlap.
#pragma once

#include <cstdint>

#include "quietnet/tiles.h"

namespace nyxe::quietnet {

// Where one tile fades into the next, its values are split between the two: `falling` runs from all to nothing in
// 1/65536. Both sides come from the same integer product, so equal values add up to themselves.
struct Fade {
    static constexpr std::uint32_t kAll = 65536;

    std::uint32_t falling = kAll;
    bool rises = false;
    bool shared = false; // with another tile, even where this one's part is all or nothing

    static Fade at(int place, const TileAxis::Span& span) {
        const int into = place - span.start, before_end = span.end - 1 - place;
        if (into < span.fade_in) return {ramp(into, span.fade_in), true, true};
        if (before_end < span.fade_out) return {ramp(span.fade_out - 1 - before_end, span.fade_out), false, true};
        return {};
    }

    std::uint32_t share(std::uint32_t value) const {
        const std::uint32_t other = value * falling >> 16;
        return rises ? value - other : other;
    }

private:
    static std::uint32_t ramp(int index, int length) {
        return kAll * static_cast<std::uint32_t>(length - 1 - index) / static_cast<std::uint32_t>(length - 1);
    }
};

} // namespace nyxe::quietnet
