#include "raw/patch_merge.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "base/lanes.h"

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;
constexpr float kCells = kWaves * kWaves;

// The fastest waves go with those beside them.
void set_filter(WaveFilter& filter, const WaveTable& shares) {
    for (int down = 0; down <= kHalf; ++down)
        for (int across = 0; across <= kHalf; ++across) {
            const std::array<float, kWaves>& row = shares[static_cast<std::size_t>(std::min(down, kHalf - 1))];
            const auto x = static_cast<std::size_t>(std::min(across, kHalf - 1));
            filter.set(down, across, row[kHalf + x], row[kHalf - x]);
        }
}

} // namespace

BurstBlur::BurstBlur(const BlurMeter& meter, float careful) : kept(meter.kept()), frames(meter.frames()) {
    const std::size_t count = frames.size();
    const float part = 1 / static_cast<float>(count);
    std::vector<WaveTable> shown(1);
    for (auto& row : shown[0]) row.fill(1); // the reference shows all of itself
    for (std::size_t i = 1; i < count; ++i) shown.push_back(meter.shown(i));
    WaveTable sums{}, squares{};
    for (const WaveTable& own : shown)
        for (std::size_t down = 0; down < kHalf; ++down)
            for (std::size_t i = 1; i < kWaves; ++i) {
                sums[down][i] += own[down][i];
                squares[down][i] += own[down][i] * own[down][i];
            }
    // The best estimate of the reference from frames that show a part of it: they count by what they show.
    for (std::size_t frame = 0; frame < count; ++frame) {
        WaveTable taken{}, given{};
        for (std::size_t down = 0; down < kHalf; ++down)
            for (std::size_t i = 1; i < kWaves; ++i) {
                taken[down][i] = shown[frame][down][i] / squares[down][i];
                given[down][i] = shown[frame][down][i] * taken[down][i];
            }
        set_filter(frames[frame].shown, shown[frame]);
        set_filter(frames[frame].taken, taken);
        set_filter(frames[frame].given, given);
    }
    for (std::size_t down = 0; down < kHalf; ++down)
        for (std::size_t i = 1; i < kWaves; ++i) {
            const float lost = 1 - sums[down][i] * part;
            waves[down][i] = {careful * lost * lost, part, 1 / squares[down][i],
                              part * sums[down][i] / squares[down][i]};
        }
}

namespace {

// One value for waves that run down (by row) and across (by lane) by so many periods, whichever way. The fastest ones
// go with those beside them.
struct WaveValues {
    Lanes8 rows[kHalf]{};

    // For the waves of one row of a patch, from its first or its middle column on.
    Lanes8 of(int row, int column) const {
        const Lanes8 values = rows[row == kHalf ? kHalf - 1 : row % kHalf];
        return column == 0 ? values : __builtin_shufflevector(values, values, 7, 1, 2, 3, 4, 5, 6, 7);
    }
};

// The sum of each value and its neighbours, which count less.
WaveValues spread(const WaveValues& from) {
    constexpr Lanes8 kNone{};
    WaveValues to;
    for (int y = 0; y < kHalf; ++y) {
        Lanes8 sum = 2 * from.rows[y];
        if (y > 0) sum += from.rows[y - 1];
        if (y + 1 < kHalf) sum += from.rows[y + 1];
        to.rows[y] = 2 * sum + __builtin_shufflevector(kNone, sum, 7, 8, 9, 10, 11, 12, 13, 14) +
                     __builtin_shufflevector(sum, kNone, 1, 2, 3, 4, 5, 6, 7, 8);
    }
    return to;
}

void add_squares(const Waves& waves, float factor, WaveValues& to) {
    constexpr Lanes8 kButFastest = {0, 1, 1, 1, 1, 1, 1, 1};
    for (int y = 0; y < kWaves; ++y) {
        if (y == kHalf) continue;
        const Lanes8 even = load_lanes(waves.values[y]), odd = load_lanes(waves.values[y] + kHalf);
        to.rows[y % kHalf] += factor * (even * even + kButFastest * odd * odd);
    }
}

// What squares of 1 would add up to, with those of their neighbours.
const WaveValues& all_squares() {
    static const WaveValues sums = [] {
        Waves ones;
        for (auto& row : ones.values) std::fill(std::begin(row), std::end(row), 1.0f);
        WaveValues squares;
        add_squares(ones, 4, squares);
        return spread(squares);
    }();
    return sums;
}

// How far each wave of a frame can be trusted: less where it departs from what the frame would show if only the hand
// had moved.
WaveValues trust_in(const PatchStack& patch, std::size_t frame, const WaveFilter& shown, const ColourValues& variances,
                    const MergeCare& care) {
    constexpr float kMeanNoise = 2 * 1.52f / kCells; // variance of the difference of two means
    WaveValues squares;
    float shade = 0; // by which the means differ beyond noise
    for (std::size_t colour = 0; colour < 4; ++colour) {
        Waves rest = patch.waves(frame, colour);
        shown.add(patch.waves(0, colour), -1, rest);
        add_squares(rest, 1 / (kWhiteNoise * variances[colour]), squares);
        const float step = patch.mean(frame, colour) - patch.mean(0, colour);
        shade = std::max(shade, step * step / variances[colour] - 4 * kMeanNoise);
    }
    const float least = std::max(shade - care.excused, 0.0f);
    squares = spread(squares);
    for (int y = 0; y < kHalf; ++y) {
        const Lanes8 wrong = squares.rows[y] / all_squares().rows[y] - 2 - care.excused;
        squares.rows[y] = 1 / (1 + care.strict * limited(wrong, least, std::numeric_limits<float>::infinity()));
    }
    return squares;
}

float mean(const WaveValues& values) {
    Lanes8 sums{};
    for (const Lanes8& row : values.rows) sums += row;
    float sum = 0;
    for (int i = 0; i < kHalf; ++i) sum += sums[i];
    return sum / (kHalf * kHalf);
}

// How far the merge of one patch departs from the plain mean, by waves, and the noise that is left.
struct Departure {
    WaveFilter filter;
    float noise = 0;
};

Departure depart(const PatchStack& patch, const BurstBlur& blur, const ColourValues& variances) {
    constexpr float kChance = 0.05f; // of the noise: less may be noise
    const CommonWaves reference(patch, 0, variances);
    WaveTable products{};
    reference.add_products(reference, 1, products);
    const WaveTable texture = with_neighbours(products, [](int, int) { return 1.0f; });
    Departure departure;
    std::array<std::array<float, kWaves>, kHalf> shares{};
    for (std::size_t down = 0; down < kHalf; ++down)
        for (std::size_t column = 1; column < kWaves; ++column) {
            const BurstBlur::Wave& wave = blur.waves[down][column];
            const float sure = wave.lost * std::max(texture[down][column] - kChance, 0.0f);
            const float apart = wave.plain + wave.careful - 2 * wave.common; // noise of the difference
            // What leaves the least error of lost structure and noise together.
            const float share = std::max(sure - (wave.common - wave.plain), 0.0f) / (sure + apart + 1e-6f);
            shares[down][column] = share;
            departure.noise += wave.plain + 2 * share * (wave.common - wave.plain) + share * share * apart;
        }
    departure.noise /= kHalf * (kWaves - 1);
    set_filter(departure.filter, shares);
    return departure;
}

} // namespace

float merge_patch(const PatchStack& patch, const BurstBlur& blur, const ColourValues& variances, const MergeCare& care,
                  std::array<Waves, 4>& merged) {
    const Departure departure = depart(patch, blur, variances);
    const auto count = static_cast<float>(patch.size());
    // What the plain mean adds to the reference, and what frames do that count by what they show.
    std::array<Waves, 4> plain{}, careful{};
    ColourValues means;
    for (std::size_t colour = 0; colour < 4; ++colour) means[colour] = patch.mean(0, colour);
    float trusted = 0;
    for (std::size_t i = 1; i < patch.size(); ++i) {
        const BurstBlur::Frame& frame = blur.frames[i];
        const WaveValues trust = trust_in(patch, i, frame.shown, variances, care);
        const float trust_in_frame = mean(trust);
        if (!(trust_in_frame > 0)) continue;
        trusted += trust_in_frame / (count - 1);
        for (std::size_t colour = 0; colour < 4; ++colour) {
            const Waves &own = patch.waves(i, colour), &reference = patch.waves(0, colour);
            Waves part{};
            frame.taken.add(own, 1, part);
            frame.given.add(reference, -1, part);
            for (int y = 0; y < kWaves; ++y)
                for (int x = 0; x < kWaves; x += kHalf) {
                    const Lanes8 share = trust.of(y, x);
                    const Lanes8 apart = load_lanes(own.values[y] + x) - load_lanes(reference.values[y] + x);
                    add_lanes(share / count * apart, plain[colour].values[y] + x);
                    add_lanes(share * load_lanes(part.values[y] + x), careful[colour].values[y] + x);
                }
            means[colour] += trust.rows[0][0] / count * (patch.mean(i, colour) - patch.mean(0, colour));
        }
    }
    const std::array<float, kWaves>& shares = patch_shares();
    for (std::size_t colour = 0; colour < 4; ++colour) {
        Waves waves = patch.waves(0, colour);
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x) {
                waves.values[y][x] += plain[colour].values[y][x];
                careful[colour].values[y][x] -= plain[colour].values[y][x];
            }
        departure.filter.add(careful[colour], 1, waves);
        from_waves(waves, merged[colour]);
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x) merged[colour].values[y][x] += means[colour] * shares[y] * shares[x];
    }
    return trusted * departure.noise + 1 - trusted;
}

} // namespace nyxe::raw
