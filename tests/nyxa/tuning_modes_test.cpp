// What every camera mode changes, written down once more as plain numbers.
#include <cmath>
#include <sstream>
#include <string>

#include <gtest/gtest.h>

#include "nyxa/tuning/tuning.h"

namespace nyxe {

namespace {

// One row of the table: the light, and what the mode should make of it. The last two fields have
// defaults, so a row names them just where it needs a digital gain other than 1 or use_plexo.
struct Case {
    int mode;
    float gain;
    std::uint32_t lux;
    bool faces;
    // Compared as a whole string, so names, order and spacing must be those that changes() writes.
    // Empty means that the mode gives the same values as the base.
    std::string changes; // what differs from a mode without tuning of its own in the same light
    float digital_gain = 1;
    bool gpu = false;
};

// Takes the mode apart from the scene, so that the same light can be tuned twice, once for
// scene.mode and once for the base. Camera state 2, the shutter of 0.1 and the three frames are
// the same for both.
CaptureTuning tune(const Case& scene, int mode) {
    DSKMG_Param param;
    param.cameramode = mode;
    param.camerastate = 2;
    param.faceInfo.face_cnt = scene.faces;
    param.use_plexo = scene.gpu;
    _tag_RAWImage frame;
    frame.totalGain = scene.gain;
    frame.sensorGain = scene.gain;
    // Kept apart from totalGain and sensorGain, which both get scene.gain: a row can raise the
    // digital gain to 7 and leave the other two at 30.
    frame.ispGain = scene.digital_gain;
    frame.luxIndex = scene.lux;
    frame.shutter = 0.1f;
    std::vector<_tag_RAWImage> frames(3, frame);
    return config_ny_param(param, frames);
}

// Lists the fields in which `tuned` differs from `base`, as names with the value in `tuned`, not
// the difference. "bright -10" means that bright_ness is -10. A zero is listed too if the base has
// another value, as in "tone 0" for mode 1548.
std::string changes(const CaptureTuning& tuned, const CaptureTuning& base) {
    using T = CaptureTuning;
    // Pointers to members let one loop read the same field from both tunings. The order here is
    // the order in the text, so moving or renaming an entry breaks the rows that mention it. A
    // field that is in neither table can change without any row noticing, so a new one needs an
    // entry here or in kReal.
    constexpr std::pair<const char*, std::int32_t T::*> kWhole[] = {
        {"bright", &T::bright_ness},       {"highlight", &T::curve_highlight},
        {"contrast", &T::tone_contrast},   {"tone", &T::tone_length},
        {"denoise", &T::ai_intensity},     {"denoise_low", &T::ai_intensity_low},
        {"strength", &T::vanto_strength},  {"level", &T::vanto_level},
        {"sharp", &T::sharpness},          {"ghost", &T::ghost_base_thr},
        {"portrait", &T::use_portrait},    {"ghost_portrait", &T::hl_ghost_portrait},
        {"purple", &T::purple_reduce_low}, {"purple2", &T::purple_reduce_low2},
        {"margin", &T::frame_margin}};
    // Held apart from kWhole because the type of the member pointer differs, and because floats
    // are compared with a tolerance. These names come after the whole numbers in the text, so
    // "lens" stands at the end of its rows.
    constexpr std::pair<const char*, float T::*> kReal[] = {{"csvar", &T::csvar},
                                                            {"lowlow", &T::lowlow_level},
                                                            {"div", &T::plexo_gain_div},
                                                            {"wavelet", &T::wavelet_threshold},
                                                            {"lens", &T::lsc_strength}};
    std::ostringstream text;
    // Four significant digits keep the rows short: 1.94444 is written as 1.944 and 0.5 stays 0.5.
    // A change in the fifth digit therefore goes unseen. Whole numbers are not affected.
    text.precision(4);
    for (const auto& [name, field] : kWhole)
        if (tuned.*field != base.*field) text << ' ' << name << ' ' << tuned.*field;
    // Float arithmetic can leave two equal settings a last digit apart, which must not show up as
    // a change.
    for (const auto& [name, field] : kReal)
        if (std::fabs(tuned.*field - base.*field) > 1e-6f) text << ' ' << name << ' ' << tuned.*field;
    // A space precedes each entry, so the first character is dropped. Empty text has no such
    // space, and substr(1) would throw std::out_of_range on it, hence the start at 0.
    return text.str().substr(text.str().empty() ? 0 : 1);
}

} // namespace

// Rows with the same mode and other light show what depends on gain, lux index or faces. Mode 513
// at gain 30 has bright 20 with a face and -10 without. Mode 1844 changes nothing at gain 30 and
// lux 455, but gives bright -50 at 300 and 530.
TEST(Tuning, EveryMode) {
    // The base of all the rows. Should this mode get a tuning of its own, rows would fail for
    // modes that did not change.
    constexpr int kUntuned = 530;
    // A name missing from a row does not mean zero, but the same value as the base in that light.
    // Mode 5393 lists tone 19 at gain 30 and no tone at 300, where it agrees with the base.
    // "margin 2" stands in the rows of mode 1839 with a digital gain of 7 and use_plexo, and not
    // in its row without them.
    const Case cases[] = {
        {512, 30, 455, true, "bright 20 tone 25 denoise 80 denoise_low 77 sharp 90 portrait 1 ghost_portrait 1"},
        {512, 300, 455, true, "bright 20 tone 25 denoise 80 denoise_low 95 sharp 90 portrait 1 ghost_portrait 1"},
        {513, 30, 455, true, "bright 20 highlight 128 denoise 80 sharp 75 csvar 1"},
        {513, 300, 530, true, "bright 20 highlight 128 denoise 87 sharp 75 csvar 1.944"},
        {513, 30, 455, false, "bright -10 highlight 128 denoise 90 sharp 50"},
        {514, 30, 455, true, "bright 10 denoise 77 sharp 65 csvar 1.6"},
        {514, 30, 455, false, "denoise 77 sharp 50"},
        {517, 30, 455, true, "bright 5 highlight 128 denoise 95 denoise_low 93 sharp 98"},
        {521, 30, 455, true, "highlight 128 denoise_low 93 sharp 70 portrait 1 ghost_portrait 1"},
        {522, 30, 455, true, "bright 5 highlight 128 tone 25 denoise_low 93 sharp 95"},
        {528, 30, 455, true,
         "bright 20 tone 25 denoise 75 denoise_low 52 sharp 90 portrait 1 ghost_portrait 1 lens 0.5"},
        {528, 320.5f, 455, true,
         "bright 20 tone 25 denoise 75 denoise_low 95 sharp 90 portrait 1 ghost_portrait 1 lens 0.1"},
        {528, 7, 455, true, "bright 20 tone 25 denoise 44 denoise_low 46 sharp 90 portrait 1 ghost_portrait 1"},
        {529, 30, 455, true,
         "bright 40 highlight 128 tone 35 denoise 80 sharp 70 portrait 1 ghost_portrait 1 csvar 1 lens 0.5"},
        {529, 300, 455, true,
         "bright 40 highlight 128 tone 35 denoise 95 sharp 70 portrait 1 ghost_portrait 1 csvar 1.944 lens 0.5"},
        {529, 7, 400, true, "bright 40 highlight 128 tone 35 denoise 49 sharp 70 portrait 1 ghost_portrait 1 csvar 1"},
        {544, 30, 455, true, "highlight 128 denoise 95 sharp 75 csvar 1"},
        {544, 30, 530, true, "bright 20 highlight 128 denoise 95 sharp 75 csvar 1"},
        {544, 30, 400, true, "highlight 128 denoise 70 sharp 75 csvar 1"},
        {545, 30, 455, true, "highlight 128 sharp 75"},
        {1548, 300, 455, true, "bright -10 tone 0 lens 0.5"},
        {1548, 300, 530, true, "bright -40 tone 0 lens 0.5"},
        {1548, 300, 495, true, "bright -15 tone 0 lens 0.5"},
        {1625, 30, 455, true, "bright 5 tone 25 denoise 95 denoise_low 52 sharp 80 portrait 1 ghost_portrait 1"},
        {1625, 300, 455, true, "bright 5 tone 25 denoise 95 denoise_low 95 sharp 80 portrait 1 ghost_portrait 1"},
        {1634, 30, 455, true, "bright 20 tone 25 denoise 95 denoise_low 52 sharp 90 portrait 1 ghost_portrait 1"},
        {1634, 300, 455, true, "bright 20 tone 25 denoise 95 denoise_low 95 sharp 90 portrait 1 ghost_portrait 1"},
        {1828, 30, 455, true, "denoise 75"},
        {1828, 7, 455, true, "denoise 64"},
        {1839, 30, 530, true, "bright -40 tone 1 denoise 65 sharp 30 margin 2 lens 0.75", 7, true},
        {1839, 7, 485, false, "bright -5 tone 8 denoise 37 sharp 30 margin 2", 7, true},
        {1839, 300, 400, true, "bright 5 tone 10 denoise 70 sharp 30 margin 2", 7, true},
        {1839, 30, 455, true, "bright 5 tone 10 denoise 80 sharp 30"},
        {1841, 30, 530, true, "bright -70 denoise 80"},
        {1841, 7, 455, true, "denoise 64"},
        {1844, 300, 530, true, "bright -50"},
        {1844, 300, 485, true, "bright -25"},
        {1844, 30, 455, true, ""},
        {1847, 30, 455, true, "bright -10 denoise 82 level 2"},
        {1847, 300, 455, true, "bright -10 denoise 82 level 20"},
        {1847, 7, 455, true, "bright -10 denoise 64"},
        {1851, 30, 455, true, "bright 20 tone 10 denoise 90"},
        {1851, 7, 455, true, "bright 20 tone 10 denoise 64"},
        {1853, 300, 455, true, "bright -50 tone 1 denoise 87 level 20 sharp 50 ghost 23 lowlow 0.05"},
        {1853, 7, 400, true, "bright -4 tone 5 denoise 67 level 2 sharp 50 ghost 13"},
        {1853, 300, 425, true, "bright -25 tone 1 denoise 87 level 20 sharp 50 ghost 23 lowlow 0.05"},
        {1854, 30, 455, true, "denoise 88"},
        {1854, 7, 455, true, "denoise 64"},
        {1869, 460, 455, true, "denoise 50 level 23"},
        {1869, 30, 455, true, "denoise 80"},
        {1871, 30, 455, true, "bright -45 tone 5 denoise 80 strength 45 level 7"},
        {1871, 300, 530, true, "bright -70 tone 5 denoise 80 level 20"},
        {1871, 7, 400, true, "bright -1 denoise 60 strength 33 level 5"},
        {2306, 30, 455, true, "denoise 90"},
        {2306, 7, 455, true, "denoise 81"},
        {2311, 30, 455, true, "tone 25 denoise 75 sharp 50"},
        {2323, 30, 455, true, "highlight 128 denoise 95 sharp 65 csvar 1 lens 0.5", 7},
        {2323, 30, 400, true, "highlight 128 denoise 75 sharp 65 csvar 1"},
        {2323, 30, 455, false, "highlight 128 sharp 50 lens 0.5", 7},
        {2326, 460, 455, true, "highlight 128 denoise 95 denoise_low 93 sharp 95 csvar 4.96 div 6"},
        {2326, 30, 530, true, "bright 20 highlight 128 denoise 95 denoise_low 93 sharp 95 csvar 1"},
        {2326, 460, 400, true, "highlight 128 denoise 70 denoise_low 93 sharp 95 csvar 4.96 div 6"},
        {2327, 30, 455, true, "highlight 128 denoise 70 sharp 75 csvar 1"},
        {2327, 300, 530, true, "highlight 128 denoise 87 sharp 75 csvar 1.944"},
        {2327, 30, 455, false, "highlight 128 sharp 50"},
        {2330, 30, 455, true, "bright -30 sharp 50 csvar 1"},
        {2330, 300, 455, true, "bright -30 sharp 50 csvar 2.18"},
        {2330, 30, 455, false, "bright -30 sharp 50"},
        {2331, 30, 455, true, "denoise 77 sharp 65 csvar 1.6"},
        {2331, 30, 455, false, "denoise 77 sharp 50"},
        {2332, 30, 455, true, "highlight 128 denoise 75 sharp 75 csvar 1.3"},
        {2332, 30, 455, false, "highlight 128 denoise 80 sharp 50"},
        {2333, 30, 455, true, "highlight 128 denoise 70 sharp 70 csvar 1.3"},
        {2333, 300, 455, false, "highlight 128 denoise 75 sharp 50"},
        {2333, 7, 455, true, "highlight 128 denoise 39 sharp 85 csvar 1.07"},
        {2334, 30, 455, true, "highlight 128 denoise 95 sharp 75 csvar 1 wavelet 1.75"},
        {2334, 7, 530, true, "bright 20 highlight 128 denoise 95 sharp 75 csvar 1 wavelet 1.75"},
        {2334, 30, 400, true, "highlight 128 denoise 70 sharp 75 csvar 1 wavelet 1.75"},
        {2335, 30, 455, true, "highlight 128 denoise 80 sharp 65 csvar 1 wavelet 1.75"},
        {2335, 300, 455, true, "highlight 128 denoise 95 sharp 65 csvar 1.944 wavelet 1.75"},
        {2335, 7, 400, true, "highlight 128 denoise 49 sharp 65 csvar 1 wavelet 1.75"},
        {2342, 30, 455, true, "bright 20 highlight 128 denoise 92 sharp 70 csvar 1 lens 0.5"},
        {2342, 300, 455, true, "bright 20 highlight 128 denoise 95 sharp 70 csvar 1.944 lens 0.5"},
        {2342, 7, 400, true, "bright 20 highlight 128 denoise 92 sharp 70 csvar 1"},
        {2344, 30, 455, true, "highlight 128 contrast 30 tone 25 denoise 80 denoise_low 93 sharp 90 div 8"},
        {2345, 30, 455, true, "bright 15 highlight 128 denoise 70 denoise_low 93 sharp 95"},
        {4099, 300, 530, true, "bright -40 tone 2 denoise 87 level 20 sharp 50 ghost 23"},
        {4099, 7, 465, true, "bright -25 tone 10 denoise 67 level 2 sharp 50"},
        {4099, 300, 455, true, "bright -47 tone 2 denoise 87 level 20 sharp 50 ghost 23"},
        {4352, 30, 455, true, "bright -10 denoise 87"},
        {4352, 7, 455, true, "bright -10 denoise 62"},
        {5377, 30, 455, true, "bright 60"},
        {5380, 30, 455, true, "denoise 60 denoise_low 56"},
        {5380, 300, 455, true, ""},
        {5380, 7, 455, true, "denoise 60 denoise_low 50"},
        {5381, 30, 455, true, "denoise 90 purple 25 purple2 8"},
        {5383, 7, 455, true, "denoise 90 denoise_low 90 purple 7 purple2 5"},
        {5384, 30, 455, true, "denoise 100 denoise_low 100 purple 17 purple2 12"},
        {5389, 30, 455, true, "bright 80"},
        {5393, 30, 455, true, "tone 19 sharp 55"},
        {5393, 7, 455, true, "bright 30 tone 20 denoise 49 sharp 55"},
        {5393, 300, 455, true, "sharp 55"},
        {5395, 7, 455, true, "denoise 68"},
        {5395, 30, 455, true, ""},
    };
    // Both calls get the same row, so what the light alone changes drops out and the effect of the
    // mode remains. EXPECT_EQ lets the loop go on after a mismatch, so one run reports all the
    // rows that differ.
    for (const Case& c : cases)
        EXPECT_EQ(changes(tune(c, c.mode), tune(c, kUntuned)), c.changes)
            << "mode " << c.mode << " gain " << c.gain << " lux " << c.lux << " faces " << c.faces;
}

} // namespace nyxe
