#include "burst/patch_trust.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/median.h"

namespace nyxe::burst {

namespace {

constexpr float kCells = kPatch * kPatch;

// The part of a difference of means that something must have caused. Lamps flicker, lenses darken towards the corners,
// and where noise ends at black it lifts the mean. `noise` is the typical difference of single values.
float beyond_doubt(float shift, float mean, float noise) {
    constexpr float kFlicker = 0.02f;
    constexpr float kClippedNoise = 0.3f;
    return std::max(std::abs(shift) - kFlicker * mean - kClippedNoise * noise, 0.0f);
}

} // namespace

Difference luminance_difference(const PatchMeans& means, float variance) {
    constexpr float kLeast = 1 / kCells; // one step in one cell
    const float mean = std::max(means.own, 1.0f);
    const float square = std::max(means.apart, kLeast);
    const float shift = beyond_doubt(means.other - mean, mean, std::sqrt(square));
    return {mean, square / variance, shift * shift * kCells / square};
}

Difference colour_difference(const PatchMeans& means, const NoiseModel& noise) {
    constexpr float kMeanOfSquares = 1.57f; // over the square of the mean, for noise
    const float size = std::max(means.apart, 1.0f);
    const float shift = beyond_doubt(means.other - means.own, means.own, size);
    return {means.own, size * size / sample_variance(noise, means.own),
            shift * shift * kCells / (kMeanOfSquares * size * size)};
}

UsualSize::UsualSize(const std::vector<std::vector<Difference>>& frames) {
    constexpr std::size_t kStep = 5; // every fifth patch will do
    std::array<std::vector<float>, kClasses> sizes;
    std::vector<float> all;
    for (const std::vector<Difference>& differences : frames)
        for (std::size_t i = 0; i < differences.size(); i += kStep) {
            sizes[class_of(differences[i].mean)].push_back(differences[i].size);
            all.push_back(differences[i].size);
        }
    const auto quiet = [](std::vector<float>& values) {
        constexpr float kFromQuarter = 1.06f; // to the middle of patches that show nothing but noise
        return kFromQuarter * quantile(values, 0.25);
    };
    const float usual = quiet(all);
    for (std::size_t i = 0; i < kClasses; ++i) sizes_[i] = sizes[i].size() > all.size() / 32 ? quiet(sizes[i]) : usual;
}

float trust(const Difference& difference, const UsualSize& usual) {
    constexpr float kClearShift = 12; // counts half; noise reaches it once in 2000 patches
    const float more = std::max(difference.size - usual.at(difference.mean), 0.0f);
    const float shift = difference.shift / kClearShift;
    return 1 / (1 + more * more + shift * shift);
}

} // namespace nyxe::burst
