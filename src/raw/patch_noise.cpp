/*
 * Learns how the noise of each colour depends on brightness, and tells the variance for a given
 * patch. Measurements are divided by the factor of their place and filed by the patch's mean;
 * settle() makes one table of them, and at() multiplies the factor back in. So settle() belongs
 * after the last learn() and before at(), which would give zeros without it.
 */
#include "raw/patch_noise.h"

#include <algorithm>
#include <cmath>

#include "base/median.h"

namespace nyxe::raw {

void PatchNoise::learn(int x, int y, const PatchStack& patch) {
    for (std::size_t colour = 0; colour < 4; ++colour)
        found_[colour][stop_of(patch.mean(0, colour))].push_back(noise_in(patch.waves(0, colour)) / corner(x, y));
}

void PatchNoise::learn(const PatchNoise& other) {
    for (std::size_t colour = 0; colour < 4; ++colour)
        for (std::size_t stop = 0; stop < kStops; ++stop) {
            const std::vector<float>& more = other.found_[colour][stop];
            found_[colour][stop].insert(found_[colour][stop].end(), more.begin(), more.end());
        }
}

// Texture only adds to what patches show of it. Where the picture has too few patches of a brightness, its noise is
// that of the darkest ones, or grows with the light.
void PatchNoise::settle() {
    constexpr double kCalm = 0.25;
    constexpr float kFromCalm = 1.1f;
    constexpr std::size_t kEnough = 20;
    for (std::size_t colour = 0; colour < 4; ++colour) {
        const auto known = [&](std::size_t stop) { return found_[colour][stop].size() >= kEnough; };
        std::size_t first = 0;
        while (first + 1 < kStops && !known(first)) ++first;
        // If no stop has enough patches, `first` ends at the last one and the whole table becomes
        // 1.
        float last = 1, growth = 0;
        for (std::size_t stop = first; stop < kStops; ++stop) {
            // Light doubles from stop to stop, so a variance linear in it grows by twice the step
            // before: 4 and 6 are followed by 10. The clamp keeps a guess from falling or more
            // than doubling.
            const float own = known(stop) ? std::max(kFromCalm * quantile(found_[colour][stop], kCalm), 1.0f)
                                          : last + std::clamp(2 * growth, 0.0f, last);
            growth = stop > first ? own - last : 0;
            variance_[stop][colour] = last = own;
        }
        for (std::size_t stop = 0; stop < first; ++stop) variance_[stop][colour] = variance_[first][colour];
    }
}

ColourValues PatchNoise::at(int x, int y, const PatchStack& patch) const {
    ColourValues variances;
    for (std::size_t colour = 0; colour < 4; ++colour)
        variances[colour] = corner(x, y) * variance_[stop_of(patch.mean(0, colour))][colour];
    return variances;
}

std::size_t PatchNoise::stop_of(float mean) {
    // A mean of 1000 gives stop 9, since 512 is the power of two below it.
    return std::min<std::size_t>(static_cast<std::size_t>(std::ilogb(std::max(mean, 1.0f))), kStops - 1);
}

// From 1 in the centre to 2 in the corners.
float PatchNoise::corner(int x, int y) const {
    const float dx = 2.0f * static_cast<float>(x + kWaves / 2) / static_cast<float>(width_) - 1;
    const float dy = 2.0f * static_cast<float>(y + kWaves / 2) / static_cast<float>(height_) - 1;
    return 1 + (dx * dx + dy * dy) / 2;
}

} // namespace nyxe::raw
