#include "raw/blur_meter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace nyxe::raw {

namespace {

// Pictures have the less structure the finer it is, about by the square.
float fineness(int down, int across) { return static_cast<float>(down * down + across * across); }

// In the dark, chance may look like blur: where there is less than `doubt`, the share is the expected one. Blur turns
// some waves round, so that it is less than nothing.
float share_kept(float own, float mixed, float doubt, float expected = 1) {
    constexpr float kNothing = 1e-9f; // without patches nothing is lost
    const float unsure = doubt + kNothing;
    return std::clamp((mixed + unsure * expected) / (std::max(own, 0.0f) + unsure), -1.0f, 1.0f);
}

} // namespace

bool stood_still(const PatchStack& patch, const ColourValues& variances) {
    constexpr float kLeeway = 0.1f, kNoise = 4;
    constexpr float kOfMeans = 3.0f / (kWaves * kWaves); // variance of their difference, with the patch's window
    for (std::size_t colour = 0; colour < 4; ++colour) {
        const float mean = patch.mean(0, colour);
        const float most = kLeeway * std::abs(mean) + kNoise * std::sqrt(kOfMeans * variances[colour]);
        for (std::size_t i = 1; i < patch.size(); ++i)
            if (std::abs(patch.mean(i, colour) - mean) > most) return false;
    }
    return true;
}

void BlurMeter::add(const PatchStack& patch, const ColourValues& variances) {
    float strength = 0; // beside the noise
    for (std::size_t colour = 0; colour < 4; ++colour)
        for (const auto& row : patch.waves(0, colour).values)
            for (const float wave : row) strength += wave * wave / (kWaves * kWaves * variances[colour]);
    // Few strong edges must not speak for the whole picture.
    const float share = 1 / std::max(strength, 1.0f);
    squares_ += share * share;
    const CommonWaves reference(patch, 0, variances);
    reference.add_products(reference, share, products_[0]);
    for (std::size_t i = 1; i < patch.size(); ++i)
        reference.add_products(CommonWaves(patch, i, variances), share, products_[i]);
}

void BlurMeter::add(const BlurMeter& other) {
    squares_ += other.squares_;
    for (std::size_t i = 0; i < products_.size(); ++i)
        each_wave(
            [&](int down, int across) { at(products_[i], down, across) += at(other.products_[i], down, across); });
}

// Of a weighted sum of products, whose weights have this sum of squares, where there is nothing but noise.
float BlurMeter::error(double squares) const {
    return static_cast<float>(std::sqrt(static_cast<double>(squares_) * squares / 12));
}

float BlurMeter::kept() const {
    constexpr int kFine = 3, kClear = 6; // periods a patch: faster waves hardly stand out from the noise
    const float others = static_cast<float>(products_.size()) - 1;
    float own = 0, mixed = 0, squares = 0;
    each_wave([&](int down, int across) {
        const int periods = down + std::abs(across);
        if (periods < kFine || periods > kClear) return;
        const float weight = fineness(down, across);
        own += weight * at(products_[0], down, across);
        for (std::size_t i = 1; i < products_.size(); ++i) mixed += weight * at(products_[i], down, across) / others;
        squares += weight * weight;
    });
    return share_kept(own, mixed, error(squares));
}

WaveTable BlurMeter::shown(std::size_t frame) const {
    // In little texture a single wave says too little, so its neighbours have a say.
    constexpr double kNeighbours = 0.14; // the sum of their squared shares
    constexpr float kClear = 3;          // times what chance does
    const WaveTable &own = products_[0], &mixed = products_[frame];
    const WaveTable own_around = with_neighbours(own, fineness), mixed_around = with_neighbours(mixed, fineness);
    WaveTable result{};
    each_wave([&](int down, int across) {
        const float around =
            share_kept(at(own_around, down, across), at(mixed_around, down, across), error(kNeighbours));
        at(result, down, across) =
            share_kept(at(own, down, across), at(mixed, down, across), kClear * error(1), around);
    });
    at(result, 0, 0) = 1;
    return result;
}

} // namespace nyxe::raw
