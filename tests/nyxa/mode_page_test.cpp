// The page on camera modes, beside what the modes really do.
#include <algorithm>
#include <cctype>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <tuple>

#include <gtest/gtest.h>

#include "nyxa/tune.h"

namespace nyxe {

namespace {

constexpr int kUntuned = 530;

CaptureTuning tune(test::Scene scene, int mode) {
    scene.mode = mode;
    user_param user;
    user.present = 1;
    std::fill(std::begin(user.words), std::end(user.words), user_param::kNoOverride);
    user.words[10] = 1; // the black level of the greens, which few modes leave to the caller
    return test::tune(scene, user);
}

// What modes change.
auto choices(const CaptureTuning& t) {
    return std::tuple(t.bright_ness, t.curve_highlight, t.tone_contrast, t.tone_length, t.ai_intensity,
                      t.ai_intensity_low, t.vanto_strength, t.vanto_level, t.sharpness, t.ghost_base_thr, t.csvar,
                      t.lowlow_level, t.plexo_gain_div, t.use_portrait, t.purple_reduce_low, t.purple.green,
                      t.lsc_strength, t.merge_mode, t.lumfa.has_value(), t.dark_limits.dim_range, t.green_bl_offset,
                      t.max_mf_frames, t.ignore_digital_gain, t.portrait_mode, t.even_noisy_greens);
}

// Whether a mode differs from others in any light.
bool is_tuned(int mode) {
    for (const float gain : {7.0f, 300.0f})
        for (const std::uint32_t lux : {390u, 490u})
            for (const bool faces : {false, true})
                for (const int state : {2, 3}) {
                    const test::Scene light = {.state = state, .gain = gain, .lux = lux, .faces = faces};
                    if (choices(tune(light, mode)) != choices(tune(light, kUntuned))) return true;
                }
    return false;
}

// The codes that the page names, alone or as "5377 to 5379".
std::set<int> documented_modes() {
    std::ifstream file(NYXE_CAMERA_MODES);
    std::string page(std::istreambuf_iterator<char>(file), {});
    std::replace_if(
        page.begin(), page.end(), [](unsigned char c) { return !std::isalnum(c); }, ' ');
    std::istringstream words(page);
    std::set<int> modes;
    int last = 0;
    bool range = false;
    for (std::string word; words >> word; range = word == "to") {
        if (!std::all_of(word.begin(), word.end(), [](unsigned char c) { return std::isdigit(c); })) continue;
        const int number = std::stoi(word);
        if (number > 100) // less is a share
            for (int mode = range ? last : number; mode <= number; ++mode) modes.insert(mode);
        last = number;
    }
    return modes;
}

} // namespace

TEST(Tuning, ThePageOnCameraModesNamesThoseThatAreTuned) {
    const std::set<int> documented = documented_modes();
    for (int mode = 1; mode < 10000; ++mode)
        EXPECT_EQ(documented.contains(mode), is_tuned(mode)) << "mode " << mode << " in docs/camera-modes.md";
}

} // namespace nyxe
