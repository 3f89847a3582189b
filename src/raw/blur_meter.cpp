#include "raw/blur_meter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/median.h"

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

constexpr int kFine = 3, kFinest = 6; // periods a patch: faster waves hardly stand out from the noise

template <class Body> void each_fine_wave(Body&& body) {
    each_wave([&](int down, int across) {
        const int periods = down + std::abs(across);
        if (periods >= kFine && periods <= kFinest) body(down, across);
    });
}

float fine_structure(const WaveTable& products) {
    float sum = 0;
    each_fine_wave([&](int down, int across) { sum += fineness(down, across) * at(products, down, across); });
    return sum;
}

// What noise alone makes of it: the standard deviation.
float fine_noise() {
    static const float noise = [] {
        float squares = 0;
        each_fine_wave([&](int down, int across) { squares += fineness(down, across) * fineness(down, across); });
        return std::sqrt(squares / 12);
    }();
    return noise;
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
    float own = 0, others = 0; // what the frames show by themselves, however they lie on each other
    for (std::size_t i = 0; i < patch.size(); ++i) {
        const CommonWaves waves(patch, i, variances);
        reference.add_products(waves, share, products_[i]);
        WaveTable strengths{};
        waves.add_products(waves, 1, strengths);
        (i == 0 ? own : others) += fine_structure(strengths);
    }
    // Judged by all frames together: where one shows structure by chance, the others would seem to lack it.
    constexpr float kSure = 3; // times what noise makes of it
    const auto count = static_cast<float>(patch.size());
    const float mean = (own + others) / count;
    if (mean > kSure * fine_noise() / std::sqrt(count)) {
        own_.push_back(own / mean);
        others_.push_back(others / (mean * (count - 1)));
    }
}

void BlurMeter::add(const BlurMeter& other) {
    squares_ += other.squares_;
    own_.insert(own_.end(), other.own_.begin(), other.own_.end());
    others_.insert(others_.end(), other.others_.begin(), other.others_.end());
    for (std::size_t i = 0; i < products_.size(); ++i)
        each_wave(
            [&](int down, int across) { at(products_[i], down, across) += at(other.products_[i], down, across); });
}

// Of a weighted sum of products, whose weights have this sum of squares, where there is nothing but noise.
float BlurMeter::error(double squares) const {
    return static_cast<float>(std::sqrt(static_cast<double>(squares_) * squares / 12));
}

// Few patches in the dark know little. The error of a median follows from the middle half of the values.
float BlurMeter::kept() const {
    constexpr float kSurely = 0.7f, kError = 0.93f;
    constexpr std::size_t kFewest = 20;
    if (products_.size() < 2 || own_.size() < kFewest) return 1;
    std::vector<float> own = own_, others = others_;
    const float sharpest = std::max(median(own), 0.1f);
    const float spread =
        std::hypot(quantile(own, 0.75) - quantile(own, 0.25), quantile(others, 0.75) - quantile(others, 0.25));
    const float error = kError * spread / std::sqrt(static_cast<float>(own.size()));
    return std::sqrt(std::max(median(others) + kSurely * error, 0.0f) / sharpest);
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
