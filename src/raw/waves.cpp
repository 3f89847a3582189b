#include "raw/waves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <numbers>

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;

// Half of every wave: the first ones are even about the middle of the patch, the others odd.
struct Basis {
    float even[kHalf][kHalf];
    float odd[kHalf][kHalf];

    Basis() {
        constexpr double kPi = std::numbers::pi;
        for (int wave = 0; wave < kHalf; ++wave)
            for (int i = 0; i < kHalf; ++i) {
                const double angle = 2 * kPi * wave * (i + 0.5) / kWaves;
                const double scale = std::sin(kPi * (i + 0.5) / kWaves) * std::sqrt(2.0 / kWaves);
                const double fastest = i % 2 == 0 ? std::numbers::sqrt2 / 2 : -std::numbers::sqrt2 / 2;
                even[wave][i] = static_cast<float>(scale * (wave == 0 ? std::numbers::sqrt2 / 2 : std::cos(angle)));
                odd[wave][i] = static_cast<float>(scale * (wave == 0 ? fastest : std::sin(angle)));
            }
    }
};

const Basis& basis() {
    static const Basis basis;
    return basis;
}

// Along the columns.
void analyse(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    Waves sums; // and differences of the samples that lie opposite each other
    for (int i = 0; i < kHalf; ++i)
        for (int x = 0; x < kWaves; ++x) {
            sums.values[i][x] = from.values[i][x] + from.values[kWaves - 1 - i][x];
            sums.values[kHalf + i][x] = from.values[i][x] - from.values[kWaves - 1 - i][x];
        }
    for (int wave = 0; wave < kHalf; ++wave) {
        float even[kWaves] = {}, odd[kWaves] = {};
        for (int i = 0; i < kHalf; ++i)
            for (int x = 0; x < kWaves; ++x) {
                even[x] += waves.even[wave][i] * sums.values[i][x];
                odd[x] += waves.odd[wave][i] * sums.values[kHalf + i][x];
            }
        std::copy_n(even, kWaves, to.values[wave]);
        std::copy_n(odd, kWaves, to.values[kHalf + wave]);
    }
}

void synthesise(const Waves& from, Waves& to) {
    const Basis& waves = basis();
    for (int i = 0; i < kHalf; ++i) {
        float even[kWaves] = {}, odd[kWaves] = {};
        for (int wave = 0; wave < kHalf; ++wave)
            for (int x = 0; x < kWaves; ++x) {
                even[x] += waves.even[wave][i] * from.values[wave][x];
                odd[x] += waves.odd[wave][i] * from.values[kHalf + wave][x];
            }
        for (int x = 0; x < kWaves; ++x) {
            to.values[i][x] = even[x] + odd[x];
            to.values[kWaves - 1 - i][x] = even[x] - odd[x];
        }
    }
}

void transpose(const Waves& from, Waves& to) {
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) to.values[x][y] = from.values[y][x];
}

} // namespace

void to_waves(const Waves& samples, Waves& waves) {
    Waves columns, turned;
    analyse(samples, columns);
    transpose(columns, turned);
    analyse(turned, columns);
    transpose(columns, waves);
}

void from_waves(const Waves& waves, Waves& samples) {
    Waves columns, turned;
    synthesise(waves, columns);
    transpose(columns, turned);
    synthesise(turned, columns);
    transpose(columns, samples);
}

float patch_share(int i) {
    static const std::array<float, kWaves> shares = [] {
        std::array<float, kWaves> result{};
        for (int k = 0; k < kWaves; ++k)
            result[static_cast<std::size_t>(k)] =
                static_cast<float>(std::pow(std::sin(std::numbers::pi * (k + 0.5) / kWaves), 2));
        return result;
    }();
    return shares[static_cast<std::size_t>(i)];
}

// A wave that runs askew is the sum of two products of a sine or cosine in each direction. So a filter that treats
// falling and rising waves differently mixes each product with the one of the other kind.
void WaveFilter::set(int down, int across, float falling, float rising) {
    const bool straight = down % kHalf == 0 || across % kHalf == 0;
    const float own = straight ? falling : (falling + rising) / 2;
    const float mirrored = straight ? 0 : (rising - falling) / 2;
    for (const int y : {down, down % kHalf == 0 ? down : down + kHalf})
        for (const int x : {across, across % kHalf == 0 ? across : across + kHalf}) {
            own_.values[y][x] = own;
            mirrored_.values[y][x] = (y > kHalf) == (x > kHalf) ? mirrored : -mirrored;
        }
}

void WaveFilter::add(const Waves& from, float factor, Waves& to) const {
    for (int y = 0; y < kWaves; ++y) {
        const float* same = from.values[y];
        const float* other = from.values[y ^ kHalf];
        for (int half = 0; half < kWaves; half += kHalf)
            for (int x = 0; x < kHalf; ++x)
                to.values[y][half + x] += factor * (own_.values[y][half + x] * same[half + x] +
                                                    mirrored_.values[y][half + x] * other[(half ^ kHalf) + x]);
    }
}

} // namespace nyxe::raw
