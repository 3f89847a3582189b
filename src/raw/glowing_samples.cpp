#include "raw/glowing_samples.h"

#include <algorithm>
#include <cstdint>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kReach = 3;

template <class... Others> int most_of(int most, Others... others) {
    ((most = std::max<int>(most, others)), ...);
    return most;
}

// By how much a sample is brighter than the four of its colour beside it, above and below.
int excess(const _tag_RAWImage& frame, int x, int y) {
    const auto samples = frame.view();
    const std::uint16_t* row = samples.row(y) + x;
    return row[0] - (row[-2] + row[2] + samples.at(x, y - 2) + samples.at(x, y + 2)) / 4;
}

// Finds the samples of a row that stand out from their neighbours by more than those differ.
class RowSearch {
public:
    explicit RowSearch(const _tag_RAWImage& frame)
        : frame_(frame), least_((1 << frame.depth) / 256), found_(static_cast<std::size_t>(frame.width)) {}

    template <class Body> void each(int y, Body&& body) {
        const auto samples = frame_.view();
        const std::uint16_t *above = samples.row(y - 2), *row = samples.row(y), *below = samples.row(y + 2);
        const int end = frame_.width - kReach;
        int any = 0;
        for (int x = kReach; x < end; ++x) {
            const int most = most_of(above[x - 2], above[x], above[x + 2], row[x - 2], row[x + 2], below[x - 2],
                                     below[x], below[x + 2]);
            const int least = -most_of(-above[x - 2], -above[x], -above[x + 2], -row[x - 2], -row[x + 2], -below[x - 2],
                                       -below[x], -below[x + 2]);
            const bool out = row[x] - most > std::max(most - least, least_);
            found_[static_cast<std::size_t>(x)] = out;
            any |= out;
        }
        if (any == 0) return;
        for (int x = kReach; x < end; ++x)
            if (found_[static_cast<std::size_t>(x)] != 0) body(x);
    }

private:
    const _tag_RAWImage& frame_;
    int least_; // less is not seen, and noise may be less than that
    std::vector<std::uint8_t> found_;
};

// A light is in another place when the hand has moved, and a lens spreads it over the samples around, of all colours.
// Of those one may glow as well.
bool glows(const _tag_RAWImage* burst, int count, int x, int y) {
    const int first = excess(burst[0], x, y);
    int own = 0, left = 0, right = 0, above = 0, below = 0;
    for (int i = 0; i < count; ++i) {
        own += excess(burst[i], x, y);
        left += excess(burst[i], x - 1, y);
        right += excess(burst[i], x + 1, y);
        above += excess(burst[i], x, y - 1);
        below += excess(burst[i], x, y + 1);
    }
    const int around = left + right + above + below - most_of(left, right, above, below);
    return 2 * own >= (count + 1) * first && 2 * around < own;
}

void calm(const _tag_RAWImage& frame, int x, int y) {
    std::uint16_t& sample = frame.view().row(y)[x];
    sample = static_cast<std::uint16_t>(sample - excess(frame, x, y));
}

} // namespace

int calm_glowing_samples(const std::vector<_tag_RAWImage>& frames, int burst) {
    constexpr int kWitnesses = 3; // frames that must agree
    const int count = std::min(burst, kWitnesses);
    if (count < 2) return 0;
    const _tag_RAWImage* first = &frames[frames.size() - static_cast<std::size_t>(burst)];
    struct Place {
        int x, y;
    };
    const int rows = first->height - 2 * kReach;
    std::vector<std::vector<Place>> places(static_cast<std::size_t>(std::max(rows, 0)));
    parallel_ranges(rows, 16, [&](int begin, int end) {
        RowSearch search(*first);
        for (int row = begin; row < end; ++row)
            search.each(row + kReach, [&](int x) {
                if (glows(first, count, x, row + kReach))
                    places[static_cast<std::size_t>(row)].push_back({x, row + kReach});
            });
    });
    int found = 0;
    for (const std::vector<Place>& row : places)
        for (const Place& place : row) {
            for (const _tag_RAWImage& frame : frames) calm(frame, place.x, place.y);
            ++found;
        }
    return found;
}

} // namespace nyxe
