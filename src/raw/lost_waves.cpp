#include "raw/lost_waves.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <numbers>

#include "base/parallel.h"

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;

using Complex = std::complex<float>;
template <class T> using Spectrum = std::array<std::array<T, kWaves>, kHalf>; // as LostWaves has it

template <class T> T& at(Spectrum<T>& spectrum, int down, int across) {
    return spectrum[static_cast<std::size_t>(down)][static_cast<std::size_t>(across + kHalf)];
}
template <class T> const T& at(const Spectrum<T>& spectrum, int down, int across) {
    return spectrum[static_cast<std::size_t>(down)][static_cast<std::size_t>(across + kHalf)];
}

template <class Body> void each_wave(Body&& body) {
    for (int down = 0; down < kHalf; ++down)
        for (int across = 1 - kHalf; across < kHalf; ++across)
            if (down != 0 || across != 0) body(down, across);
}

// A wave that runs askew is the sum of two products of a sine or cosine in each direction.
Complex wave_of(const Waves& waves, int down, int across) {
    const int x = std::abs(across);
    const float way = across < 0 ? -1 : 1;
    const float cc = waves.values[down][x];
    if (x == 0) return {cc, waves.values[down + kHalf][0]};
    const float cs = way * waves.values[down][x + kHalf];
    if (down == 0) return {cc, cs};
    const float sc = waves.values[down + kHalf][x], ss = way * waves.values[down + kHalf][x + kHalf];
    return Complex(cc - ss, sc + cs) * (std::numbers::sqrt2_v<float> / 2);
}

// How far each wave moves on from one green of a cell to the other.
Spectrum<Complex> turns_between(Greens greens) {
    const int columns = static_cast<int>(greens.lower % 2) - static_cast<int>(greens.upper % 2);
    Spectrum<Complex> turns{};
    each_wave([&](int down, int across) {
        const auto periods = static_cast<float>(across * columns + down);
        at(turns, down, across) = std::polar(1.0f, std::numbers::pi_v<float> * periods / kWaves);
    });
    return turns;
}

float energy(const Waves& waves) {
    float sum = 0;
    for (const auto& row : waves.values)
        for (const float value : row) sum += value * value;
    return sum;
}

struct Products {
    Spectrum<float> own{};   // of the sharp frame's greens
    Spectrum<float> mixed{}; // of one of them and the mean's other one
    float squares = 0;       // of the patches' shares

    void add(const PatchStack& patch, float noise, Greens greens, const Spectrum<Complex>& turns) {
        constexpr float kWhiteNoise = 0.25f; // variance of a wave's strength where that of the samples is 1
        const Waves &upper = patch.waves(0, greens.upper), &lower = patch.waves(0, greens.lower);
        const Waves &mean_upper = patch.waves(1, greens.upper), &mean_lower = patch.waves(1, greens.lower);
        // Few strong edges must not speak for the whole picture.
        const float strength = (energy(upper) + energy(lower)) / (2 * kWaves * kWaves * kWhiteNoise * noise);
        const float share = 1 / std::max(strength, 1.0f);
        squares += share * share;
        each_wave([&](int down, int across) {
            const Complex turn = at(turns, down, across) * (share / (kWhiteNoise * noise));
            const Complex first = std::conj(wave_of(upper, down, across)), second = wave_of(lower, down, across);
            const Complex mean_first = std::conj(wave_of(mean_upper, down, across));
            const Complex mean_second = wave_of(mean_lower, down, across);
            at(own, down, across) += std::real(first * second * turn);
            at(mixed, down, across) += std::real((mean_first * second + first * mean_second) * turn) / 2;
        });
    }

    void add(const Products& other) {
        squares += other.squares;
        each_wave([&](int down, int across) {
            at(own, down, across) += at(other.own, down, across);
            at(mixed, down, across) += at(other.mixed, down, across);
        });
    }
};

// Of a weighted sum of products, whose weights have this sum of squares, when there is nothing but noise.
double error_of(const Products& sums, double squares) {
    return std::sqrt(2 * static_cast<double>(sums.squares) * squares);
}

// In the dark, chance may look like blur: less than `doubt` does not count.
double share_kept(double own, double mixed, double doubt) {
    constexpr double kNothing = 1e-9; // without patches nothing is lost
    return std::clamp((mixed + doubt + kNothing) / (std::max(own, 0.0) + doubt + kNothing), 0.0, 1.0);
}

double fine_structure_kept(const Products& sums) {
    constexpr int kFine = 3, kClear = 6; // periods a patch: faster waves hardly stand out from the noise
    double own = 0, mixed = 0, squares = 0;
    each_wave([&](int down, int across) {
        const int periods = down + std::abs(across);
        if (periods < kFine || periods > kClear) return;
        const double weight = down * down + across * across;
        own += weight * at(sums.own, down, across);
        mixed += weight * at(sums.mixed, down, across);
        squares += weight * weight;
    });
    return share_kept(own, mixed, error_of(sums, squares));
}

// A single wave says too little, so its neighbours have a say. Pictures have the less structure the finer it is, about
// by the square: that is taken out.
double wave_kept(const Products& sums, int down, int across) {
    double own = 0, mixed = 0, squares = 0;
    for (int y = down - 1; y <= std::min(down + 1, kHalf - 1); ++y)
        for (int x = std::max(across - 1, 1 - kHalf); x <= std::min(across + 1, kHalf - 1); ++x) {
            const double weight = (y == down ? 2 : 1) * (x == across ? 2 : 1) * (x * x + y * y);
            // What runs down by -1 is what runs down by 1, seen from the other end.
            own += weight * at(sums.own, std::abs(y), y < 0 ? -x : x);
            mixed += weight * at(sums.mixed, std::abs(y), y < 0 ? -x : x);
            squares += weight * weight;
        }
    return share_kept(own, mixed, error_of(sums, squares) / 3); // that there is blur is known by now
}

} // namespace

LostWaves find_lost_waves(const std::vector<PatchStack>& patches, const std::vector<ColourValues>& variances,
                          Greens greens) {
    constexpr std::size_t kGroups = 8;
    const Spectrum<Complex> turns = turns_between(greens);
    std::array<Products, kGroups> sums;
    parallel_each(kGroups, [&](int group) {
        const auto first = static_cast<std::size_t>(group);
        for (std::size_t i = first; i < patches.size(); i += kGroups)
            sums[first].add(patches[i], variances[i][greens.upper], greens, turns);
    });
    for (std::size_t i = 1; i < kGroups; ++i) sums[0].add(sums[i]);
    LostWaves result;
    result.kept = static_cast<float>(fine_structure_kept(sums[0]));
    each_wave([&](int down, int across) {
        at(result.lost, down, across) = static_cast<float>(1 - wave_kept(sums[0], down, across));
    });
    return result;
}

} // namespace nyxe::raw
