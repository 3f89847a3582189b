/*
 * Transforms 16 x 16 patches into tapered waves and back, and moves or filters them in that form.
 * Both directions of the transform work on columns and rows in turn, eight floats at a time, and
 * use the symmetry of the waves to get by with half of each. Index w below kHalf holds a cosine
 * and w + kHalf the sine of the same speed; shift and WaveFilter rely on this pairing. Indices 0
 * and kHalf are the exception: they hold the constant and the fastest wave, which have no partner.
 */
#include "raw/waves.h"

#include <array>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <numbers>

#include "base/lanes.h"

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;

// Half of every wave: the first ones are even about the middle of the patch, the others odd.
struct Basis {
    using Half = float[kHalf][kHalf];
    Half even, odd;       // by wave and sample
    // The same numbers transposed, so that rows can be analysed and columns synthesised with
    // consecutive floats too.
    Half even_at, odd_at; // by sample and wave

    Basis() {
        constexpr double kPi = std::numbers::pi;
        for (int wave = 0; wave < kHalf; ++wave)
            for (int i = 0; i < kHalf; ++i) {
                const double angle = 2 * kPi * wave * (i + 0.5) / kWaves;
                // The first factor tapers the patch towards its border. It acts once in the
                // analysis and once in the synthesis, so a patch that goes there and back is
                // weighted by its square, which is what patch_shares returns.
                const double scale = std::sin(kPi * (i + 0.5) / kWaves) * std::sqrt(2.0 / kWaves);
                // A sine of speed 0 would be zero everywhere, so its place holds the wave that
                // changes sign at every sample. That one is odd about the middle too: samples i
                // and 15 - i differ in parity.
                const double fastest = i % 2 == 0 ? std::numbers::sqrt2 / 2 : -std::numbers::sqrt2 / 2;
                even[wave][i] = static_cast<float>(scale * (wave == 0 ? std::numbers::sqrt2 / 2 : std::cos(angle)));
                odd[wave][i] = static_cast<float>(scale * (wave == 0 ? fastest : std::sin(angle)));
                even_at[i][wave] = even[wave][i];
                odd_at[i][wave] = odd[wave][i];
            }
    }
};

const Basis& basis() {
    static const Basis basis;
    return basis;
}

Lanes8 reversed(Lanes8 lanes) { return __builtin_shufflevector(lanes, lanes, 7, 6, 5, 4, 3, 2, 1, 0); }

// The sum of the rows of `from`, `step` floats apart, each times its factor.
Lanes8 mixed(const float* from, int step, const float (&factors)[kHalf]) {
    Lanes8 sum{};
    for (int i = 0; i < kHalf; ++i) sum += factors[i] * load_lanes(from + step * i);
    return sum;
}

void analyse_columns(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    for (int x = 0; x < kWaves; x += kHalf) {
        float sums[kHalf][kHalf], differences[kHalf][kHalf]; // of the samples that lie opposite each other
        for (int i = 0; i < kHalf; ++i) {
            // Rows i and 15 - i meet the same factor in an even wave and opposite ones in an odd
            // wave. Their sum is thus all that even waves need and their difference all that odd
            // ones need, with 8 products instead of 16.
            const Lanes8 near = load_lanes(from.values[i] + x), far = load_lanes(from.values[kWaves - 1 - i] + x);
            store_lanes(near + far, sums[i]);
            store_lanes(near - far, differences[i]);
        }
        for (int wave = 0; wave < kHalf; ++wave) {
            store_lanes(mixed(sums[0], kHalf, waves.even[wave]), to.values[wave] + x);
            store_lanes(mixed(differences[0], kHalf, waves.odd[wave]), to.values[kHalf + wave] + x);
        }
    }
}

void analyse_rows(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    for (int y = 0; y < kWaves; ++y) {
        // Reversed, so that lane i holds sample 15 - i, the one opposite to near.
        const Lanes8 near = load_lanes(from.values[y]), far = reversed(load_lanes(from.values[y] + kHalf));
        float sums[kHalf], differences[kHalf];
        store_lanes(near + far, sums);
        store_lanes(near - far, differences);
        store_lanes(mixed(waves.even_at[0], kHalf, sums), to.values[y]);
        store_lanes(mixed(waves.odd_at[0], kHalf, differences), to.values[y] + kHalf);
    }
}

// `from` and `to` must be different objects: the rows written for one i are still to be read for
// the next.
void synthesise_columns(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    for (int x = 0; x < kWaves; x += kHalf)
        for (int i = 0; i < kHalf; ++i) {
            const Lanes8 even = mixed(from.values[0] + x, kWaves, waves.even_at[i]);
            const Lanes8 odd = mixed(from.values[kHalf] + x, kWaves, waves.odd_at[i]);
            store_lanes(even + odd, to.values[i] + x);
            store_lanes(even - odd, to.values[kWaves - 1 - i] + x);
        }
}

void synthesise_rows(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    for (int y = 0; y < kWaves; ++y) {
        float factors[2][kHalf]; // of even and odd waves
        std::memcpy(factors, from.values[y], sizeof factors);
        const Lanes8 even = mixed(waves.even[0], kHalf, factors[0]), odd = mixed(waves.odd[0], kHalf, factors[1]);
        store_lanes(even + odd, to.values[y]);
        store_lanes(reversed(even - odd), to.values[y] + kHalf);
    }
}

} // namespace

void to_waves(const Waves& samples, Waves& waves) {
    // As the first pass ends in this temporary, samples and waves may be the same object.
    Waves columns;
    analyse_columns(samples, columns);
    analyse_rows(columns, waves);
}

void from_waves(const Waves& waves, Waves& samples) {
    Waves columns;
    synthesise_columns(waves, columns);
    synthesise_rows(columns, samples);
}

namespace {

// How far the waves of one direction move on, as cosine and sine. The constant and the fastest one stay.
struct Turn {
    float cosine[kHalf], sine[kHalf];

    explicit Turn(float samples) {
        for (int wave = 0; wave < kHalf; ++wave) {
            // Wave 2 moved by 2 samples turns by a quarter: cosine 0 and sine 1, so the even
            // strength takes the value of the odd one. Wave 0 gets angle 0, which leaves the
            // constant and the fastest wave alone.
            const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(wave) * samples / kWaves;
            cosine[wave] = std::cos(angle);
            sine[wave] = std::sin(angle);
        }
    }
};

// Two waves that are a quarter of a period apart.
template <class Factor> void turn(float* even, float* odd, Factor cosine, Factor sine) {
    // Both old values are loaded before either is stored, since each result needs both.
    const Lanes8 was_even = load_lanes(even), was_odd = load_lanes(odd);
    store_lanes(cosine * was_even + sine * was_odd, even);
    store_lanes(cosine * was_odd - sine * was_even, odd);
}

} // namespace

void shift(Waves& waves, float left, float up) {
    const Turn across(left), down(up);
    // Within a row all eight speeds differ, so the factors are lanes; below, a whole row shares
    // one speed and the factor is a single number.
    for (auto& row : waves.values) turn(row, row + kHalf, load_lanes(across.cosine), load_lanes(across.sine));
    for (int wave = 1; wave < kHalf; ++wave)
        for (int x = 0; x < kWaves; x += kHalf)
            turn(waves.values[wave] + x, waves.values[kHalf + wave] + x, down.cosine[wave], down.sine[wave]);
}

const std::array<float, kWaves>& patch_shares() {
    // For k = 0 and k = 8 the shares are about 0.01 and 0.99: sine and cosine squared of one
    // angle, hence the sum of 1.
    static const std::array<float, kWaves> shares = [] {
        std::array<float, kWaves> result{};
        for (int k = 0; k < kWaves; ++k)
            result[static_cast<std::size_t>(k)] =
                static_cast<float>(std::pow(std::sin(std::numbers::pi * (k + 0.5) / kWaves), 2));
        return result;
    }();
    return shares;
}

// A wave that runs askew is the sum of two products of a sine or cosine in each direction. So a filter that treats
// falling and rising waves differently mixes each product with the one of the other kind.
void WaveFilter::set(int down, int across, float falling, float rising) {
    // Without a slant there is no other kind to tell apart, and `falling` alone counts.
    const bool straight = down % kHalf == 0 || across % kHalf == 0;
    const float own = straight ? falling : (falling + rising) / 2;
    // With falling 1 and rising 0, own is 0.5 and mirrored -0.5. Products of strengths 1 and -1
    // then stay 1 and -1, while 1 and 1 cancel to 0.
    const float mirrored = straight ? 0 : (rising - falling) / 2;
    // For 0 and kHalf both entries of the list are the same index, which is just written twice.
    for (const int y : {down, down % kHalf == 0 ? down : down + kHalf})
        for (const int x : {across, across % kHalf == 0 ? across : across + kHalf}) {
            own_.values[y][x] = own;
            mirrored_.values[y][x] = (y > kHalf) == (x > kHalf) ? mirrored : -mirrored;
        }
}

void WaveFilter::add(const Waves& from, float factor, Waves& to) const {
    for (int y = 0; y < kWaves; ++y) {
        const float* same = from.values[y];
        // Flipping this bit swaps cosine and sine of one speed, 3 and 11 for example. It also
        // pairs 0 with 8, which does no harm as mirrored_ is 0 there. `to` must not be `from`,
        // whose rows are read again later. Waves never set have factor 0 and add nothing.
        const float* other = from.values[y ^ kHalf];
        for (int half = 0; half < kWaves; half += kHalf) {
            const Lanes8 own = load_lanes(own_.values[y] + half) * load_lanes(same + half);
            const Lanes8 mirrored = load_lanes(mirrored_.values[y] + half) * load_lanes(other + (half ^ kHalf));
            add_lanes(factor * (own + mirrored), to.values[y] + half);
        }
    }
}

} // namespace nyxe::raw
