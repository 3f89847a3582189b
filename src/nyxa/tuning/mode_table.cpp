// What each camera mode changes. The codes are the camera software's own.
#include "nyxa/tuning/mode_table.h"

#include <algorithm>

namespace nyxe::tuning {

namespace {

using T = CaptureTuning;

// Whole numbers stay whole: their quotients drop the fraction.
template <class Number> std::int32_t within(Number value, std::int32_t low, std::int32_t high) {
    // The limit applies in the value's own type, before the cast, so that a huge gain cannot
    // overflow the 32-bit field. With within(480 - lux, -40, -10), a lux index of 500 gives -20
    // and one of 450 gives -10.
    return static_cast<std::int32_t>(std::clamp(value, static_cast<Number>(low), static_cast<Number>(high)));
}
// A term added outside the call is not limited by it: at_most(gain / 30, 8) + 12 gives 15 at a
// gain of 100 and 20 from 240 on. A double loses its fraction in the cast, so 82.5 becomes 82.
template <class Number> std::int32_t at_most(Number value, std::int32_t high) {
    return static_cast<std::int32_t>(std::min(value, static_cast<Number>(high)));
}
template <class Number> std::int32_t at_least(Number value, std::int32_t low) {
    return static_cast<std::int32_t>(std::max(value, static_cast<Number>(low)));
}

float noise_factor(double factor) { return static_cast<float>(factor); }

// Has MF keep faces smooth: it takes more for noise the further the gain is beyond `first`, 1 more every `step`.
void calm_faces(const Scene& scene, T& t, int first, int step) {
    // Without faces the value from tune_for_light stays. The division is done in double, so the
    // rise is smooth: with 64 and 250, a gain of 64 or less gives 1, 189 gives 1.5 and 314 gives
    // 2.
    if (scene.faces) t.csvar = noise_factor(std::max(static_cast<double>(scene.gain - first) / step, 0.0) + 1);
}

// The 0.01 is added after the limit. With 15000 and 0.015, a gain of 150 gives 0.02, and from 225
// on the result stays at 0.025.
float dark_level(const Scene& scene, double step, double most) {
    return static_cast<float>(std::min(static_cast<double>(scene.gain) / step, most) + 0.01);
}

void fuse_people(T& t) { t.use_portrait = t.hl_ghost_portrait = 1; }

// From 441 on a share that rises with the gain.
void tune_dark_faces(const Scene& scene, T& t) {
    calm_faces(scene, t, 64, 250);
    // Overwrites ai_intensity for faces alone, so a mode's other value must be set before this
    // call if it is to serve scenes without them. In the dark a gain of 180 gives 18 + 70 = 88,
    // within 80 to 95; in better light the result is 80 at most.
    if (scene.faces) t.ai_intensity = scene.lux >= 441 ? within(scene.gain / 10, 10, 25) + 70 : scene.denoised() - 5;
}

} // namespace

// Rises by 2 for each step of gain and meets its limit early: 60 at a gain of 10, 84 at 22, 85
// from 23 on. Modes add to or subtract from the limited value, so denoised() - 10 ends at 75.
int Scene::denoised() const { return at_most(2 * gain + 40, 85); }
// The subtraction is whole but the division is not: a gain of 114 gives 0.5, and 64 or less gives
// 0.
double Scene::excess() const { return std::max(static_cast<double>(gain - 64) / 100, 0.0); }

// Has to run before the table, whose entries overwrite these values or, as with ai_intensity_low
// += 3, add to them. Fields that are not set here, such as sharpness and lsc_strength, keep what
// CaptureTuning starts with unless a later step writes them.
void tune_for_light(const Scene& scene, T& t) {
    t.face_gamma = scene.faces ? 1.01f : 1;
    t.ai_intensity = scene.denoised();
    t.ai_intensity_low = at_most(2 * scene.gain, 20) + 70;
    t.ghost_base_thr = at_most(scene.gain / 30, 8) + 12;
    t.lowlow_level = dark_level(scene, 15000, 0.015);
    t.tone_contrast = 10;
    // Whole division makes this fall by 1 for every 20 of gain, from 15 down to 8 at a gain of
    // 140.
    t.tone_length = at_least(15 - scene.gain / 20, 8);
    // This has no upper limit: 2.25 up to a gain of 64, 4.25 at 264. Entries that treat faces
    // replace it with a smaller start of 1.
    t.csvar = noise_factor(scene.excess() + 2.25);
    t.vanto_strength = at_most(scene.gain / 2 + 25, 100);
    t.vanto_level = at_most(scene.gain / 20, 20);
    // A group in the table puts this back to 6 for its modes, faces or not.
    t.max_mf_frames = scene.faces ? 3 : 6;
}

// Built once, at the first call. A mode may stand in several entries, and the later one wins where
// both write a field, so the shared entries have to stay ahead of the modes' own. The lambdas
// capture nothing, which is what lets them convert to the plain function pointer in ModeTuning.
const std::vector<ModeTuning>& mode_table() {
    static const std::vector<ModeTuning> table = {
        // What several modes share.
        {{513, 517, 521, 522, 529, 544, 545, 2315, 2322, 2323, 2326, 2327, 2332, 2333, 2334, 2335, 2342, 2344, 2345},
         [](const Scene&, T& t) { t.curve_highlight = 128; }},
        {{513, 544, 2315, 2322, 2327, 2332, 2334},
         [](const Scene& scene, T& t) { t.sharpness = scene.faces ? 75 : 50; }},
        {{514, 2323, 2331, 2335}, [](const Scene& scene, T& t) { t.sharpness = scene.faces ? 65 : 50; }},
        {{517, 521, 522, 2326, 2344, 2345}, [](const Scene&, T& t) { t.ai_intensity_low += 3; }},
        {{512, 528, 1625, 1634, 2341},
         [](const Scene& scene, T& t) {
             t.tone_length = 25;
             t.sharpness = 90;
             fuse_people(t);
             // Replaces the base value instead of adding to it, and is lower at small gains: a
             // gain of 40 gives 10 + 45 = 55, where tune_for_light gave 90. It reaches 95 at a
             // gain of 200.
             t.ai_intensity_low = at_most(scene.gain / 4, 50) + 45;
             t.bright_ness = 20;
         }},
        {{544, 2315, 2322, 2326, 2334},
         [](const Scene& scene, T& t) {
             // Scenes without faces keep the noise values of tune_for_light.
             if (!scene.faces) return;
             // The value jumps at 441: just below it the most is 85 - 15 = 70, from there on it is
             // 95 whatever the gain.
             t.ai_intensity = scene.lux >= 441 ? 95 : scene.denoised() - 15;
             t.csvar = noise_factor(scene.excess() + 1);
             if (scene.lux >= 461) t.bright_ness = 20;
         }},
        {{514, 2331},
         [](const Scene& scene, T& t) {
             t.ai_intensity = scene.denoised() - 8;
             // Starts at a gain of 0 and rises fast: a gain of 100 already gives 3, where the
             // usual 64 and 250 would give about 1.14.
             calm_faces(scene, t, 0, 50);
             t.dark_limits = {35, 70, 80, 480, 28};
         }},
        {{513, 2315, 2322, 2323, 2326, 2327, 2334, 2335, 2342}, [](const Scene&, T& t) { t.max_mf_frames = 6; }},
        {{2330, 5377, 5378, 5379, 5389, 5390}, [](const Scene&, T& t) { t.ignore_digital_gain = 1; }},
        {{513, 2344},
         [](const Scene&, T& t) {
             t.dark_limits = {30, 128, 172, 520, 21};
         }},
        {{1170, 1171, 1172, 1173, 1174, 1175, 1176, 1177, 1178, 1179, 1180},
         [](const Scene&, T& t) {
             t.lumfa = {1.5f, 64};
         }},
        {{2334, 2335}, [](const Scene&, T& t) { t.wavelet_threshold = 1.75f; }},
        {{5376, 5397}, [](const Scene&, T& t) { t.portrait_mode = 1; }},
        {{5385, 5388}, [](const Scene&, T& t) { t.even_noisy_greens = 1; }},

        // What is their own.
        {{512}, [](const Scene& scene, T& t) { t.ai_intensity = scene.denoised() - 5; }},
        {{513},
         [](const Scene& scene, T& t) {
             t.bright_ness = scene.faces ? 20 : -10;
             t.ai_intensity = scene.denoised() + (scene.faces ? -5 : 5);
             // Must follow the line above, which it replaces for faces in the dark: 87 instead of
             // at most 80.
             if (scene.faces && scene.lux >= 461) t.ai_intensity = 87;
             calm_faces(scene, t, 64, 250);
         }},
        {{514}, [](const Scene& scene, T& t) { t.bright_ness = scene.faces ? 10 : 0; }},
        {{517},
         [](const Scene&, T& t) {
             t.sharpness = 98;
             t.bright_ness = 5;
         }},
        {{521},
         [](const Scene&, T& t) {
             t.sharpness = 70;
             fuse_people(t);
         }},
        {{522},
         [](const Scene&, T& t) {
             t.tone_length = 25;
             t.sharpness = 95;
             t.bright_ness = 5;
         }},
        {{528, 2341},
         [](const Scene& scene, T& t) {
             // Correcting lens shading amplifies the corners and their noise with them, so a high
             // sensor gain gets only half of it, and a tenth once the total gain passes 300. Below
             // 15.5 the full share of 1 stays.
             if (scene.sensor_gain >= 15.5) t.lsc_strength = scene.total_gain > 300 ? 0.1f : 0.5f;
             t.ai_intensity = scene.denoised() - 10;
         }},
        {{529},
         [](const Scene& scene, T& t) {
             t.tone_length = 35;
             // This branch leaves early: beyond 500 the face values, the portrait switches and the
             // weaker shading correction below are not applied, and the share of noise removal
             // stays as tune_for_light set it.
             if (scene.lux > 500) {
                 t.sharpness = 80;
                 t.tone_contrast = 20;
                 t.bright_ness = 10;
                 return;
             }
             if (scene.sensor_gain >= 15.5) t.lsc_strength = 0.5f;
             tune_dark_faces(scene, t);
             t.sharpness = 70;
             fuse_people(t);
             t.bright_ness = 40;
         }},
        {{545}, [](const Scene&, T& t) { t.sharpness = 75; }},
        {{1548},
         [](const Scene& scene, T& t) {
             // Replaces the level that was worked out before the table ran. Up to a gain of 256 it
             // is the only change this entry makes.
             t.lowlow_level = 0.01f;
             if (scene.gain <= 256) return;
             t.lsc_strength = 0.5f;
             t.tone_length = 0;
             // Darkens by 1 for each step of the lux index: -10 up to 490, -20 at 500, -40 from
             // 520 on.
             t.bright_ness = within(480 - scene.lux, -40, -10);
             // The gain is above 256 here, past the 225 at which the limit takes hold, so this
             // comes to 0.025.
             t.lowlow_level = dark_level(scene, 15000, 0.015);
         }},
        {{1625, 1634}, [](const Scene& scene, T& t) { t.ai_intensity = scene.denoised() + 10; }},
        {{1625},
         [](const Scene&, T& t) {
             t.sharpness = 80;
             // Replaces the 20 that this mode got from the shared entry; 1634, which shares that
             // entry, keeps it.
             t.bright_ness = 5;
         }},
        {{1828}, [](const Scene& scene, T& t) { t.ai_intensity = at_most(2 * scene.gain, 25) + 50; }},
        {{1839},
         [](const Scene& scene, T& t) {
             t.ai_intensity = at_most(2 * scene.gain + 40, 80);
             t.tone_contrast = 10;
             t.tone_length = 10;
             t.bright_ness = scene.faces ? 5 : 0;
             // With the GPU merging, the share set above is replaced by a lower one: at most 70
             // with faces and 60 without, against 80. The blur check may also replace one frame
             // more than by default.
             if (scene.gpu) {
                 t.frame_margin = 2;
                 t.ai_intensity = scene.faces ? at_most(scene.gain, 35) + 35 : at_most(scene.gain, 30) + 30;
             }
             if (scene.faces && scene.digital_gain >= 6.5 && scene.lux >= 410) t.lsc_strength = 0.75f;
             // Overrides the brightness and tone length set above. At 480 the brightness is 0 even
             // with faces, at 500 it is -20 and from 520 on -40.
             if (scene.lux >= 480) {
                 t.bright_ness = within(480 - scene.lux, -40, 0);
                 t.tone_length = scene.lux > 489 ? 1 : 8;
             }
             t.sharpness = 30;
         }},
        {{1841},
         [](const Scene& scene, T& t) {
             t.ai_intensity = at_most(2 * scene.gain, 30) + 50;
             // Starts at 0 when the lux index is 460, so there is no jump from an unset brightness
             // of 0, and ends at -70 from 530 on.
             if (scene.lux >= 460) t.bright_ness = within(460 - scene.lux, -70, 0);
         }},
        {{1844},
         [](const Scene& scene, T& t) {
             // Both conditions must hold, otherwise the brightness is left alone. The lowest
             // value, -50, is reached at a lux index of 510.
             if (scene.gain >= 192 && scene.lux >= 460) t.bright_ness = within(460 - scene.lux, -50, 0);
         }},
        {{1847},
         [](const Scene& scene, T& t) {
             t.ai_intensity = at_most(2 * scene.gain, 32) + 50;
             t.bright_ness = -10;
             t.vanto_level = at_most(scene.gain / 15, 20);
         }},
        {{1851},
         [](const Scene& scene, T& t) {
             t.tone_length = 10;
             t.ai_intensity = at_most(2 * scene.gain, 40) + 50;
             t.bright_ness = 20;
         }},
        {{1853},
         [](const Scene& scene, T& t) {
             t.ai_intensity = at_most(2.5 * scene.gain + 50, 87);
             t.ghost_base_thr = at_most(scene.gain / 15, 10) + 13;
             // From 65 on this replaces the level that apply_base scaled by the exposure times. It
             // runs from 0.036 to 0.05, which it reaches at a gain of 100; below 65 the base level
             // stays.
             if (scene.gain >= 65) t.lowlow_level = dark_level(scene, 2500, 0.04);
             // In the dark the lux index decides, from -10 at 410 to -50 at 450. In better light
             // the gain does: 30 gives -20, and 45 or more gives -30.
             t.bright_ness =
                 scene.lux >= 410 ? within(400 - scene.lux, -50, -10) : at_least(-(2 * scene.gain / 3), -30);
             t.sharpness = 50;
             t.vanto_level = at_most(scene.gain / 10 + 2, 20);
             t.tone_length = at_least(5 - scene.gain / 10, 1);
             t.lumfa = {16, 64, 2};
         }},
        {{1854, 1856}, [](const Scene& scene, T& t) { t.ai_intensity = at_most(2 * scene.gain, 38) + 50; }},
        {{1869},
         [](const Scene& scene, T& t) {
             // Above 255 the share drops from 80 to 50 in one step.
             t.ai_intensity = scene.gain > 255 ? 50 : at_most(2 * scene.gain + 40, 80);
             t.vanto_level = at_most(scene.gain / 20, 25);
             t.bright_ness = 0;
         }},
        {{1871},
         [](const Scene& scene, T& t) {
             t.vanto_level = at_most(scene.gain / 15 + 5, 20);
             t.vanto_strength = at_most(scene.gain / 2 + 30, 100);
             t.ai_intensity = at_most(1.5 * scene.gain + 50, 80);
             t.bright_ness = static_cast<std::int32_t>(-(scene.gain / 6));
             // From 420 on the lux index takes over from the gain: -10 at 420, -40 at 450, -70
             // from 480 on.
             if (scene.lux >= 420) {
                 t.bright_ness = within(410 - scene.lux, -70, -10);
                 t.tone_length = 5;
             }
         }},
        {{2306}, [](const Scene& scene, T& t) { t.ai_intensity = at_most(3 * scene.gain, 30) + 60; }},
        {{2311},
         [](const Scene& scene, T& t) {
             t.sharpness = 50;
             t.tone_length = 25;
             t.ai_intensity = scene.denoised() - 10;
         }},
        {{2323},
         [](const Scene& scene, T& t) {
             if (scene.faces) {
                 t.ai_intensity = scene.lux >= 441 ? 95 : scene.denoised() - 10;
                 t.csvar = noise_factor(scene.excess() + 1);
                 // Whole division on purpose: up to 519 nothing is added, from 520 on 1, from 620
                 // on 2. It adds to the line above, so the order matters.
                 if (scene.lux >= 420) t.csvar += static_cast<float>((scene.lux - 420) / 100); // in whole steps
             }
             if (scene.digital_gain >= 4) t.lsc_strength = 0.5f;
         }},
        {{2326},
         [](const Scene& scene, T& t) {
             t.sharpness = scene.faces ? 95 : 50;
             if (scene.gain > 450) t.plexo_gain_div = 6;
         }},
        {{2327},
         [](const Scene& scene, T& t) {
             // Only the share needs the check here, because calm_faces makes its own.
             if (scene.faces) t.ai_intensity = scene.lux >= 461 ? 87 : scene.denoised() - 15;
             calm_faces(scene, t, 64, 250);
         }},
        {{2330}, [](const Scene& scene, T& t) { calm_faces(scene, t, 64, 200); }},
        {{2332},
         [](const Scene& scene, T& t) {
             t.ai_intensity = scene.denoised() - (scene.faces ? 10 : 5);
             calm_faces(scene, t, 0, 100);
         }},
        {{2333},
         [](const Scene& scene, T& t) {
             // More gain means less sharpening: 85 up to a gain of 15, 70 at 30 and 50 from 50 on.
             t.sharpness = within(100 - scene.gain, 50, 85);
             t.ai_intensity = scene.denoised() - (scene.faces ? 15 : 10);
             calm_faces(scene, t, 0, 100);
         }},
        {{2335}, tune_dark_faces},
        {{2342},
         [](const Scene& scene, T& t) {
             t.sharpness = 70;
             if (scene.sensor_gain >= 15.5) t.lsc_strength = 0.5f;
             tune_dark_faces(scene, t);
             t.bright_ness = 20;
         }},
        {{2344},
         [](const Scene&, T& t) {
             t.tone_length = 25;
             t.sharpness = 90;
             t.plexo_gain_div = 8;
             t.tone_contrast = 30;
         }},
        {{2345},
         [](const Scene&, T& t) {
             t.bright_ness = 15;
             t.sharpness = 95;
         }},
        {{4099},
         [](const Scene& scene, T& t) {
             t.sharpness = 50;
             t.ai_intensity = at_most(2.5 * scene.gain + 50, 87);
             t.ghost_base_thr = at_most(scene.gain / 20, 11) + 12;
             t.vanto_level = at_most(scene.gain / 10 + 2, 20);
             // In the dark the value starts at -20 for 460 and reaches -40 at 480. Otherwise the
             // gain decides, -10 at 114; the limit of 0 keeps gains below 64 from brightening the
             // picture.
             t.bright_ness =
                 scene.lux >= 460 ? within(440 - scene.lux, -40, -10) : at_most(-((scene.gain - 64) / 5), 0);
             t.tone_length = at_least(10 - scene.gain / 20, 2);
         }},
        {{4352},
         [](const Scene& scene, T& t) {
             t.ai_intensity = at_most(2.5 * scene.gain + 45, 87);
             t.bright_ness = -10;
         }},
        {{5377, 5378, 5379}, [](const Scene&, T& t) { t.bright_ness = 60; }},
        {{5380},
         [](const Scene& scene, T& t) {
             // Both shares follow a third of the gain but stop at different points: at a gain of
             // 90 they are 78 and 76, at most 85 and 90.
             t.ai_intensity = within(scene.gain / 3, 12, 37) + 48;
             t.ai_intensity_low = within(scene.gain / 3, 4, 44) + 46;
         }},
        {{5381, 5382},
         [](const Scene& scene, T& t) {
             t.ai_intensity = 90;
             // Both amounts grow with the lux index at different rates: 350 gives 15 here and 5 in
             // the next line.
             t.purple_reduce_low = static_cast<std::int32_t>((scene.lux - 200) / 10);
             t.purple_reduce_low2 = static_cast<std::int32_t>((scene.lux - 200) / 30);
         }},
        {{5383, 5386},
         [](const Scene& scene, T& t) {
             t.ai_intensity = t.ai_intensity_low = 90;
             t.purple_reduce_low = static_cast<std::int32_t>((scene.lux - 300) / 20);
             t.purple_reduce_low2 = static_cast<std::int32_t>((scene.lux - 300) / 30);
             t.sharpness = 0;
         }},
        {{5384, 5387},
         [](const Scene& scene, T& t) {
             t.ai_intensity = t.ai_intensity_low = 100;
             t.purple_reduce_low = static_cast<std::int32_t>((scene.lux - 200) / 15);
             t.purple_reduce_low2 = static_cast<std::int32_t>((scene.lux - 200) / 20);
         }},
        {{5389, 5390}, [](const Scene&, T& t) { t.bright_ness = 80; }},
        {{5393, 5394},
         [](const Scene& scene, T& t) {
             t.sharpness = 15;
             t.ai_intensity = at_most(2 * scene.gain + 40, 90);
             // Tests the gain with its fraction, so 10.4 is already outside although the whole
             // gain is 10.
             if (scene.total_gain >= 6 && scene.total_gain <= 10) t.bright_ness = 30;
             t.tone_length = at_least(20 - scene.gain / 20, 8);
         }},
        {{5395, 5396}, [](const Scene& scene, T& t) { t.ai_intensity = at_most(4 * scene.gain, 45) + 40; }},
        {{5399, 5403, 5406, 5409},
         [](const Scene& scene, T& t) {
             // Gives 4 up to 399 and 2 from 400 to 449. From 450 on the field keeps its earlier
             // value.
             if (scene.lux <= 449) t.plexo_gain_div = scene.lux <= 399 ? 4 : 2;
         }},
    };
    return table;
}

} // namespace nyxe::tuning
