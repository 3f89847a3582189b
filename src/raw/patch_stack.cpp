/*
 * Splits the samples of a patch into a weighted mean and the waves of what remains, and estimates
 * noise from the finest waves. The mean has to go before to_waves() runs; PatchNoise later files
 * its measurements by it.
 */
#include "raw/patch_stack.h"

#include <cmath>

#include "base/lanes.h"

namespace nyxe::raw {

float noise_in(const Waves& waves) {
    constexpr int kHalf = kWaves / 2, kFinest = kWaves - 4;
    float sum = 0;
    int count = 0;
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) {
            // The plain remainder would turn kHalf, the fastest wave, into 0 and drop it from the
            // finest ones.
            const auto periods = [](int wave) { return wave == kHalf ? kHalf : wave % kHalf; };
            if (periods(y) + periods(x) < kFinest) continue;
            sum += waves.values[y][x] * waves.values[y][x];
            ++count;
        }
    return sum / (kWhiteNoise * static_cast<float>(count));
}

void PatchStack::take(Waves& samples, std::size_t frame, std::size_t colour) {
    // They sum to 1, so an even patch has exactly its own value as mean and leaves only zeros, up
    // to rounding. Built once, on the first call.
    static const std::array<float, kWaves> weights = [] {
        std::array<float, kWaves> result{};
        float sum = 0;
        for (int i = 0; i < kWaves; ++i) sum += std::sqrt(patch_shares()[i]);
        for (int i = 0; i < kWaves; ++i) result[static_cast<std::size_t>(i)] = std::sqrt(patch_shares()[i]) / sum;
        return result;
    }();
    float columns[kWaves];
    constexpr std::size_t kHalf = kWaves / 2;
    for (std::size_t x = 0; x < kWaves; x += kHalf) {
        Lanes8 sums{};
        for (std::size_t y = 0; y < kWaves; ++y) sums += weights[y] * load_lanes(samples.values[y] + x);
        store_lanes(sums, columns + x);
    }
    float mean = 0;
    for (std::size_t x = 0; x < kWaves; ++x) mean += weights[x] * columns[x];
    for (auto& row : samples.values)
        for (std::size_t x = 0; x < kWaves; x += kHalf) store_lanes(load_lanes(row + x) - mean, row + x);
    means_[frame][colour] = mean;
    to_waves(samples, waves_[frame][colour]);
}

} // namespace nyxe::raw
