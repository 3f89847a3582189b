/*
 * Fills in the numbers by which the plain weighing tells noise from movement, one set for each of
 * two merges.
 */
#include "burst/plain_rules.h"

namespace nyxe::burst {

PlainRules mf_rules(const NoiseModel& noise, std::uint32_t lux_index) {
    constexpr std::uint32_t kDark = 420; // from here on more of the picture counts as dark
    constexpr int kWhite = 1023;
    // The comparison keeps the unsigned subtraction from wrapping below 420. An index of 620 gives
    // 0.05 + 0.2 = 0.25, which makes patches up to a luminance of 255.75 count as dark.
    const float dark = 0.05f + (lux_index >= kDark ? static_cast<float>(lux_index - kDark) / 1000 : 0);
    return {.corners = CornerUser::kMf,
            .luminance_white = kWhite,
            .luminance = noise,
            .least = 1,
            .corner_trust = 1,
            .dark = dark * kWhite,
            .slack = dark + 1.3f,
            .slack_slope = dark / kWhite};
}

PlainRules lumfa_rules(const NoiseModel& noise, int luminance_white, float corner_noise) {
    const float scale = static_cast<float>(luminance_white) / 1023, square = scale * scale;
    // Fields left out keep their defaults, so the slack is 1.5 at every dark luminance and corners
    // gain no trust.
    return {.corners = CornerUser::kLumfa,
            .luminance_white = luminance_white,
            .luminance = {noise.slope * square, noise.offset * square},
            .least = 0,
            .corner_noise = corner_noise,
            .dark = static_cast<float>(luminance_white) * 0.02f,
            .slack = 1.5f};
}

} // namespace nyxe::burst
