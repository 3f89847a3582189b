#include "raw/glowing_samples.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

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

enum class Kind {
    kNoise,   // or a light that is in another place since the hand has moved
    kGlowing, // one or two samples
    kCluster, // up to four samples that glow side by side, or a light that lies between them and is hardly spread
    kLight,   // of a still camera: a lens spreads it over the samples around, of all colours
};

Kind kind_of(const _tag_RAWImage* burst, int count, int x, int y) {
    const int first = excess(burst[0], x, y);
    int own = 0;
    std::array<int, 4> beside = {};
    for (int i = 0; i < count; ++i) {
        own += excess(burst[i], x, y);
        beside[0] += excess(burst[i], x - 1, y);
        beside[1] += excess(burst[i], x + 1, y);
        beside[2] += excess(burst[i], x, y - 1);
        beside[3] += excess(burst[i], x, y + 1);
    }
    if (2 * own < (count + 1) * first) return Kind::kNoise;
    std::ranges::sort(beside);
    const int least = beside[0] + beside[1];
    if (2 * (least + beside[2]) < own) return Kind::kGlowing;
    return 4 * least < own ? Kind::kCluster : Kind::kLight;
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
        Kind kind;
    };
    const int rows = first->height - 2 * kReach;
    std::vector<std::vector<Place>> places(static_cast<std::size_t>(std::max(rows, 0)));
    parallel_ranges(rows, 16, [&](int begin, int end) {
        RowSearch search(*first);
        for (int row = begin; row < end; ++row)
            search.each(row + kReach, [&](int x) {
                if (const Kind kind = kind_of(first, count, x, row + kReach); kind != Kind::kNoise)
                    places[static_cast<std::size_t>(row)].push_back({x, row + kReach, kind});
            });
    });
    const auto count_of = [&](Kind kind) {
        std::ptrdiff_t sum = 0;
        for (const std::vector<Place>& row : places) sum += std::ranges::count(row, kind, &Place::kind);
        return sum;
    };
    // Few lights lie so well between samples that they look like a cluster. Where others stand still, clusters may too.
    const bool still = 2 * count_of(Kind::kLight) >= count_of(Kind::kCluster);
    int found = 0;
    for (const std::vector<Place>& row : places)
        for (const Place& place : row) {
            if (place.kind == Kind::kLight || (place.kind == Kind::kCluster && still)) continue;
            for (const _tag_RAWImage& frame : frames) calm(frame, place.x, place.y);
            ++found;
        }
    return found;
}

} // namespace nyxe
