/*
 * Resizes three-channel byte pictures in one of three ways, which share a signature so that the
 * entry function at the end can choose between them. If either direction grows, two neighbours are
 * mixed in fixed point; if both shrink by whole factors, blocks are averaged; otherwise tables of
 * weights spread each source sample over the target samples it touches. An Axis for each direction
 * carries the factors that all three use. Nothing is kept from one call to the next.
 */
#include "partis/area_resize.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/convert.h"

namespace nyxe::partis {

namespace {

constexpr int kChannels = 3;

// The derived members are initialized in the order of their declaration, each from those above it,
// so that order must stay. From 640 to 320, inverse is 0.5, scale is 2 and whole is 2.
struct Axis {
    int source, target;
    double inverse = static_cast<double>(target) / source;
    double scale = 1.0 / inverse;
    int whole = static_cast<int>(std::lround(scale));

    bool shrinks() const { return scale >= 1.0; }
    // From a factor of 2 on, the limit is no wider than the gap between neighbouring doubles, so
    // only an exact whole number passes. A factor of 2.5 does not.
    bool by_whole_number() const { return std::abs(scale - whole) < 0x1p-52; }
};

struct Plane {
    const std::uint8_t* data;
    // Counted in bytes, and wide enough that the product with a row number is not taken in int.
    std::ptrdiff_t step;
    const std::uint8_t* row(int y) const { return data + step * y; }
};

struct Target {
    std::uint8_t* data;
    std::ptrdiff_t step;
    std::uint8_t* row(int y) const { return data + step * y; }
};

// How much a source sample counts in a target sample.
struct PARTIS_AreaWeight {
    int source, target;
    float weight;
};

// Entries come in rising order of the target sample, which PARTIS_ResizeAreaGeneral relies on.
// From 5 samples to 2, the scale is 2.5: target 0 takes sources 0 and 1 with 0.4 each and source 2
// with 0.2; target 1 takes source 2 with 0.2 and sources 3 and 4 with 0.4 each.
std::vector<PARTIS_AreaWeight> PARTIS_ResizeAreaTable(const Axis& axis) {
    constexpr double kSliver = 0.001; // smaller shares do not count
    std::vector<PARTIS_AreaWeight> table;
    for (int i = 0; i < axis.target; ++i) {
        const double start = i * axis.scale;
        const double end = start + axis.scale;
        // At the far edge less than a full extent may remain, and the weights are then shares of
        // what is there.
        const double cell = std::min(axis.scale, axis.source - start);
        // Sources from first up to, but without, last are covered whole. Both are held within the
        // axis, so no entry points past its final sample.
        const int last = std::min(static_cast<int>(std::floor(end)), axis.source - 1);
        const int first = std::min(static_cast<int>(std::ceil(start)), last);
        const auto add = [&](int source, double share) {
            table.push_back({source, i, static_cast<float>(share / cell)});
        };
        // The sample before first is covered only in part. When start is a whole number there is
        // no such part; rounding may leave a tiny one, which the limit drops.
        if (first - start > kSliver) add(first - 1, first - start);
        for (int source = first; source < last; ++source) add(source, 1.0);
        if (end - last > kSliver) add(last, std::min({end - last, 1.0, cell}));
    }
    return table;
}

// Each row entry first squeezes its source row across into row, then adds that to sum with the
// weight of the entry. A source row that two target rows share is squeezed once for each of them.
void PARTIS_ResizeAreaGeneral(const Plane& source, const Target& target, const Axis& columns, const Axis& rows) {
    const std::vector<PARTIS_AreaWeight> across = PARTIS_ResizeAreaTable(columns);
    const std::size_t samples = static_cast<std::size_t>(columns.target) * kChannels;
    std::vector<float> sum(samples), row(samples);
    int current = 0;
    const auto write = [&] { std::transform(sum.begin(), sum.end(), target.row(current), truncate<std::uint8_t>); };
    for (const PARTIS_AreaWeight& down : PARTIS_ResizeAreaTable(rows)) {
        std::fill(row.begin(), row.end(), 0.0f);
        const std::uint8_t* in = source.row(down.source);
        for (const PARTIS_AreaWeight& entry : across)
            for (int c = 0; c < kChannels; ++c)
                row[static_cast<std::size_t>(kChannels * entry.target + c)] +=
                    in[kChannels * entry.source + c] * entry.weight;
        // An entry for another target row means that the current one is complete. It must be
        // written before sum is cleared for the next.
        if (down.target != current) {
            write();
            std::fill(sum.begin(), sum.end(), 0.0f);
            current = down.target;
        }
        for (std::size_t i = 0; i < samples; ++i) sum[i] += down.weight * row[i];
    }
    // No further entry follows the final row, so the loop cannot write it.
    write();
}

void PARTIS_ResizeAreaBlocks(const Plane& source, const Target& target, const Axis& columns, const Axis& rows) {
    // Blocks of four are averaged in integers with halves rounded up: a sum of 6 gives (6 + 2) >>
    // 2 = 2. Other blocks multiply by share and go through truncate.
    const bool two_by_two = columns.whole == 2 && rows.whole == 2;
    const float share = 1.0f / static_cast<float>(columns.whole * rows.whole);
    for (int y = 0; y < rows.target; ++y)
        for (int i = 0; i < kChannels * columns.target; ++i) {
            // The byte where the block begins in its source row, on the same channel. With blocks
            // 2 wide, i = 7 is channel 1 of pixel 2, so the block begins at 2 * 2 * 3 + 1 = 13.
            const int first = i / kChannels * columns.whole * kChannels + i % kChannels;
            int sum = 0;
            for (int row = 0; row < rows.whole; ++row)
                for (int column = 0; column < columns.whole; ++column)
                    sum += source.row(y * rows.whole + row)[first + kChannels * column];
            target.row(y)[i] = two_by_two ? static_cast<std::uint8_t>((sum + 2) >> 2)
                                          : truncate<std::uint8_t>(static_cast<float>(sum) * share);
        }
}

// A full share in fixed point: shares are counted in 2048ths.
constexpr int kOne = 2048;

// Two neighbours, and the share of the target sample's extent that falls on each.
struct Neighbours {
    int first, second, first_share, second_share;
};

// From 3 samples to 4, target 1 spans 0.75 to 1.5 of the source: a third lies on sample 0 and two
// thirds on sample 1. The shares become 682 and 1365; each is cut on its own, so they can add up
// to 2047.
Neighbours neighbours(const Axis& axis, int i) {
    const int first = static_cast<int>(std::floor(i * axis.scale));
    auto share = static_cast<float>((i + 1) - (first + 1) * axis.inverse);
    // Zero or less means that the target sample ends before the second neighbour begins, so the
    // first takes everything.
    share = share <= 0 ? 0 : share - std::floor(share);
    return {std::min(first, axis.source - 1), std::min(first + 1, axis.source - 1),
            static_cast<int>((1.0f - share) * kOne), static_cast<int>(share * kOne)};
}

void PARTIS_ResizeLinear(const Plane& source, const Target& target, const Axis& columns, const Axis& rows) {
    const std::size_t samples = static_cast<std::size_t>(columns.target) * kChannels;
    std::vector<Neighbours> across;
    for (int x = 0; x < columns.target; ++x) {
        across.push_back(neighbours(columns, x));
        Neighbours& at = across.back();
        // At the far edge both neighbours are the same sample. One full share replaces the two,
        // whose cut values might fall short of kOne.
        if (at.first == at.second) at = {at.first, at.first, kOne, 0};
    }
    struct Row {
        std::vector<int> values;
        // No row has this number, so the first fill does its work.
        int source = -1;
    } above{std::vector<int>(samples)}, below{std::vector<int>(samples)};
    const auto fill = [&](Row& row, int y) {
        if (row.source == y) return;
        row.source = y;
        const std::uint8_t* in = source.row(y);
        int* out = row.values.data();
        for (const Neighbours& at : across)
            for (int c = 0; c < kChannels; ++c)
                *out++ =
                    in[kChannels * at.first + c] * at.first_share + in[kChannels * at.second + c] * at.second_share;
    };
    for (int y = 0; y < rows.target; ++y) {
        const Neighbours at = neighbours(rows, y);
        // Going down, the lower row often becomes the upper one. Swapping keeps its values, and
        // fill then returns early for it.
        if (below.source == at.first) std::swap(above, below);
        fill(above, at.first);
        fill(below, at.second);
        std::uint8_t* out = target.row(y);
        // For white, a row value is 255 * 2048 = 522240; shifted by 4 it is 32640, and times 2048,
        // shifted by 16, it is 1020. Adding 2 and shifting by 2 gives 255 again.
        for (std::size_t i = 0; i < samples; ++i)
            out[i] = static_cast<std::uint8_t>((((at.first_share * (above.values[i] >> 4)) >> 16) +
                                                ((at.second_share * (below.values[i] >> 4)) >> 16) + 2) >>
                                               2);
    }
}

} // namespace

void PARTIS_ResizeArea(const std::uint8_t* source, std::ptrdiff_t source_step, int source_width, int source_height,
                       std::uint8_t* target, std::ptrdiff_t target_step, int target_width, int target_height) {
    const Axis columns{source_width, target_width};
    const Axis rows{source_height, target_height};
    // Growth in one direction alone already rules out both area methods, whose steps expect a
    // scale of at least 1. Halving both sides takes blocks, and a factor of 2.5 takes the tables.
    // An unchanged size counts as shrinking by 1 and goes through blocks of one pixel.
    const auto resize = !columns.shrinks() || !rows.shrinks()                 ? PARTIS_ResizeLinear
                        : columns.by_whole_number() && rows.by_whole_number() ? PARTIS_ResizeAreaBlocks
                                                                              : PARTIS_ResizeAreaGeneral;
    resize({source, source_step}, {target, target_step}, columns, rows);
}

} // namespace nyxe::partis
