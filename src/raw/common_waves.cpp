/*
 * Joins the sine and cosine products of each colour into waves that run in one direction, turns
 * them to the phase of the cell's first place and divides them by their noise. The constructor
 * keeps the result for each colour and adds it to a sum over all four. `add_products` needs both:
 * the product of two sums, less the products within a colour, leaves the pairs of unlike colours.
 */
#include "raw/common_waves.h"

#include <cmath>
#include <numbers>

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;

// How far each wave moves on from the first place of a cell to another one, and the scale of its two products.
struct Turns {
    std::array<WaveTable, 4> cosine{}, sine{};

    Turns() {
        for (std::size_t place = 0; place < 4; ++place)
            each_wave([&](int down, int across) {
                // Place 3 lies one row down and one column across, so a wave of 2 down and -1
                // across moves on by one step there, an angle of pi / kWaves.
                const int steps = down * static_cast<int>(place / 2) + across * static_cast<int>(place % 2);
                const float angle = std::numbers::pi_v<float> * static_cast<float>(steps) / kWaves;
                // Askew waves add up two products and so twice the variance of the noise; 1 /
                // sqrt(2) takes that back.
                const float scale = down != 0 && across != 0 ? std::numbers::sqrt2_v<float> / 2 : 1.0f;
                at(cosine[place], down, across) = scale * std::cos(angle);
                at(sine[place], down, across) = scale * std::sin(angle);
            });
    }
};

} // namespace

CommonWaves::CommonWaves(const PatchStack& patch, std::size_t frame, const ColourValues& variances) {
    static const Turns turns;
    for (std::size_t colour = 0; colour < 4; ++colour) {
        const float calm = 1 / std::sqrt(kWhiteNoise * variances[colour]);
        const Waves& waves = patch.waves(frame, colour);
        for (std::size_t down = 0; down < kHalf; ++down) {
            // A wave that runs askew is the sum of two products of a sine or cosine in each direction.
            std::array<float, kWaves> even{}, odd{};
            for (std::size_t x = 0; x < kHalf; ++x) {
                // A sine of zero periods is nothing, so its slot is masked. At x = 0 both
                // assignments below then write the same value.
                const float askew = x > 0 ? 1 : 0, falls = down > 0 ? 1 : 0;
                const float cc = waves.values[down][x], cs = askew * waves.values[down][kHalf + x];
                const float sc = falls * waves.values[kHalf + down][x];
                const float ss = askew * falls * waves.values[kHalf + down][kHalf + x];
                even[kHalf - x] = cc + ss, odd[kHalf - x] = sc - cs;
                even[kHalf + x] = cc - ss, odd[kHalf + x] = sc + cs;
            }
            const auto &turn_x = turns.cosine[colour][down], &turn_y = turns.sine[colour][down];
            auto &cosine = colours_[colour].cosine[down], &sine = colours_[colour].sine[down];
            for (std::size_t i = 0; i < kWaves; ++i) {
                // The constant and column 0 have turns of zero, so they come out as zero and add
                // nothing to any product.
                cosine[i] = calm * (turn_x[i] * even[i] - turn_y[i] * odd[i]);
                sine[i] = calm * (turn_y[i] * even[i] + turn_x[i] * odd[i]);
                sums_.cosine[down][i] += cosine[i];
                sums_.sine[down][i] += sine[i];
            }
        }
    }
}

void CommonWaves::add_products(const CommonWaves& other, float share, WaveTable& to) const {
    const float scale = share / 24; // 12 pairs, of cosines and of sines
    for (std::size_t down = 0; down < kHalf; ++down)
        for (std::size_t i = 0; i < kWaves; ++i) {
            float products =
                sums_.cosine[down][i] * other.sums_.cosine[down][i] + sums_.sine[down][i] * other.sums_.sine[down][i];
            // If all amplitudes were 1, the cosines would give 4 * 4 - 4 = 12 and the sines as
            // much, which the 24 above brings to 1.
            for (std::size_t colour = 0; colour < 4; ++colour)
                products -= colours_[colour].cosine[down][i] * other.colours_[colour].cosine[down][i] +
                            colours_[colour].sine[down][i] * other.colours_[colour].sine[down][i];
            to[down][i] += scale * products;
        }
}

} // namespace nyxe::raw
