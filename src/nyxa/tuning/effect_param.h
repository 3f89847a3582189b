// The tuning of one run, derived from the camera mode and the light of the scene.
#pragma once

#include <cstdint>
#include <optional>

namespace nyxe {

// What to subtract from the samples, in their own unit.
struct PurpleAmounts {
    int red = 0;
    int green = 0;
    int blue = 0;

    bool operator==(const PurpleAmounts&) const = default;
};

// What the LUMFA merge takes for noise.
struct LumfaTuning {
    float csvar;
    std::int32_t tilesize;
    float gain = 1; // on the sensor gain
};

// A scene that is darker than this in spite of so much gain is truly dark.
struct DarkLimits {
    int dim_range = 30; // the level that 90 % of the pixels stay at or below
    float dim_gain = 128;
    float black_gain = 172;
    std::uint32_t lux_index = 520;
    int black_range = 28;
};

} // namespace nyxe

struct effect_param {
    std::int32_t bright_ness = 0;  // hundredths; twice this is added to the exposure offset, in stops
    std::int32_t curve_shadow = 0; // callers may set the curves, but only the log shows them
    std::int32_t curve_gamma = 0;
    std::int32_t curve_highlight = 0; // protection centre of the fusion's level compression
    std::int32_t curve_contrast = 0;
    std::int32_t tone_contrast = 0; // contrast of the shadow lift
    std::int32_t tone_length_max = 15;
    std::int32_t tone_length = 0;      // strength of the shadow lift
    std::int32_t ai_intensity = 0;     // 0..100: share of the denoised frame in the merged frame
    std::int32_t ai_intensity_low = 0; // the same for the exposure below the reference
    std::int32_t vanto_strength = 0;
    std::int32_t vanto_level = 0;
    float csvar = 0; // noise factor of the CPU merge
    std::int32_t sharpness = 0;
    std::int32_t down_scale = 2;     // reduction of the thumbnails that the ghost search works on
    std::int32_t ghost_base_thr = 0; // 12..25
    float lowlow_level = 0;          // above its limit, the darkest of three exposures is left out
    float lowlow_level2 = 0;         // so it is above this one's
    std::uint8_t raw_blend = 0;      // warms what is blue in the darkest exposure
    std::int32_t hl_blue_enable = 0; // calms glaring blue lights in the darker exposures

    float face_gamma = 0;
    float face_lum_ref = 128;
    std::int32_t use_portrait = 0;      // people come from the reference in camera states other than 3 and 6
    std::int32_t hl_ghost_portrait = 0; // the same in those two
    float plexo_gain_div = 0; // the larger, the less the GPU merge takes for noise; up to 1 it changes nothing
    float face_gamma_exp = 0.6f;
    std::int32_t purple_reduce_low = 0;  // for the exposure just below the reference
    std::int32_t purple_reduce_low2 = 0; // for the one below that
    std::int32_t face_gamma_on = 0;      // 1: dark faces are lifted in the camera states 3 and 6, too
    std::int32_t demosaic_mode = 0;      // 1 but in the camera states 3 and 6, or when all exposures are fused at once
    std::int32_t one_exposure = 0;       // 1: the merged reference alone is brightened
    float lowlow_limit = 0.08f;
    float lowlow_limit2 = 0.015f;
    float wavelet_threshold = 1;            // how much more than usual counts as noise in the darkest exposure
    std::int32_t portrait_mode = 0;         // the exposure below the reference shows people better; bright ones stay so
    std::int32_t even_noisy_greens = 0;     // before the merged frame gets some of its noise back
    std::optional<nyxe::LumfaTuning> lumfa; // in place of what suits the light
    nyxe::PurpleAmounts purple;             // for the merged frame
    nyxe::DarkLimits dark_limits;
};
