/*
 * Works out the complete tuning of one capture from the request and its frames. The light and the
 * faces are measured first, then each step overwrites or adjusts what the earlier ones left in a
 * single CaptureTuning: base values, the table of camera modes, the camera state, the matching of
 * grain, the caller's own values and the last corrections. The order of these steps therefore
 * decides which value wins. The helpers keep no state of their own.
 */
#include "nyxa/tuning/tuning.h"

#include <algorithm>
#include <cmath>

#include "base/convert.h"
#include "base/log.h"
#include "nyxa/tuning/mode_choices.h"
#include "nyxa/tuning/mode_table.h"
#include "raw/exposures.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

// Scene modes.
constexpr int kOneExposure = 5; // wants the merged burst alone, brightened
constexpr int kNightScene = 6;  // wants calm shadows

tuning::Scene measure(const DSKMG_Param& param, const std::vector<_tag_RAWImage>& frames) {
    const _tag_RAWImage& last = frames.back();
    return {.gain = truncate<std::int32_t>(last.totalGain),
            .lux = static_cast<std::int32_t>(last.luxIndex),
            .sensor_gain = last.sensorGain,
            .total_gain = last.totalGain,
            .digital_gain = last.ispGain,
            .faces = param.faceInfo.face_cnt != 0,
            .gpu = param.use_plexo != 0};
}

bool calm_shadows(const DSKMG_Param& param) { return param.scene_mode == kNightScene || param.camerastate == 1; }

void apply_base(const DSKMG_Param& param, const tuning::Scene& scene, const std::vector<_tag_RAWImage>& frames,
                CaptureTuning& tuning) {
    tune_for_light(scene, tuning);
    const auto total = static_cast<float>(scene.gain);
    // From a gain of 65 on, the level of tune_for_light is replaced by one that also grows with
    // the ratio of the longest shutter to that of the second frame, counted up to 3. A gain of 150
    // and a ratio of 2 give 0.01 * 2 + 0.01 = 0.03. Reading frames[1] is why two frames are
    // required.
    if (total >= 65) {
        const float longer = frames.back().shutter / frames[1].shutter;
        tuning.lowlow_level = std::min(total / 15000.0f, 0.015f) * std::min(longer, 3.0f) + 0.01f;
    }
    if (calm_shadows(param)) {
        // Replaces the base threshold: a gain of 60 and a lux index of 400 give 6 + 4 + 12 = 22.
        // The modes that set their own threshold still override it, because the table comes later.
        tuning.ghost_base_thr = static_cast<int>(std::min<std::int64_t>(scene.gain / 10 + scene.lux / 100 + 12, 25));
    }
}

void apply_mode(int cameramode, const tuning::Scene& scene, CaptureTuning& tuning) {
    // Does not stop at the first match: every entry that lists the mode runs, in table order. A
    // mode without an entry keeps the base values.
    for (const tuning::ModeTuning& mode : tuning::mode_table())
        if (is_one_of(cameramode, mode.modes)) mode.tune(scene, tuning);
}

// The cameras of these modes get darker the more gain they need, up to a point.
int brightness_by_gain(double gain) {
    // A gain of 16 gives about -20.7 and so -20, a gain of 32 gives -32. Small gains, where the
    // curve is near zero or above, are held at -10.
    const double curve = 0.03196 * gain * gain - 0.0001402 * gain * gain * gain - 2.03 * gain + 4.212;
    return static_cast<int>(std::clamp(curve, -50.0, -10.0));
}

void apply_capture_state(int cameramode, const tuning::Scene& scene, CaptureTuning& tuning) {
    // Limited before the 8 is added, so that the sum stays within 0 to 100. The unraised share is
    // kept because the special cases below start from it, not from the raised value.
    const int share = std::clamp(tuning.ai_intensity, -8, 92);
    tuning.ai_intensity = share + 8;
    tuning.ai_intensity_low = std::clamp(tuning.ai_intensity_low, -5, 95) + 5;
    const double gain = scene.sensor_gain;
    if (is_one_of(cameramode, {5400, 5404, 5410})) {
        tuning.bright_ness = brightness_by_gain(gain);
        tuning.ai_intensity = share - 2;
    }
    // Replaces both earlier results for this mode. A share of 85 becomes 73 for sensor gains of 48
    // to 90 and 78 up to 128; outside that range it stays at 83.
    if (cameramode == 5400 && gain >= 48 && gain <= 128) tuning.ai_intensity = share - (gain <= 90 ? 12 : 7);
    if (is_one_of(cameramode, {5380, 5383, 5386})) tuning.bright_ness += 10;
    if (cameramode == 2330) tuning.ai_intensity = static_cast<int>(std::min<std::int64_t>(2 * scene.gain + 40, 70));
}

void apply_state(const DSKMG_Param& param, const tuning::Scene& scene, CaptureTuning& tuning) {
    if (param.camerastate == 3) apply_capture_state(param.cameramode, scene, tuning);
    if (param.camerastate == 2 && param.cameramode == 2330) {
        tuning.sharpness = 50;
        tuning.bright_ness = -30;
    }
    // Comes last because a night scene can coincide with either state above, and its brightness
    // then wins: 0 up to a lux index of 490, -5 at 495, -10 from 500 on.
    if (calm_shadows(param)) {
        tuning.bright_ness = static_cast<int>(std::clamp<std::int64_t>(490 - scene.lux, -10, 0));
        tuning.tone_length = 8;
    }
}

// Windows and lamps show the exposure below the reference, beside the merged frame. It is a single frame with less
// light, so that less of its noise may come back: the grain has to look alike.
void match_grain(const std::vector<_tag_RAWImage>& frames, CaptureTuning& tuning) {
    const std::vector<int> exposures = exposure_groups(frames);
    // With a single exposure there is no darker frame to match, and reference - 1 below would
    // point before the first frame.
    if (exposures.size() < 2) return;
    const auto reference = frames.begin() + exposures.back();
    const float light = std::exp2((reference - 1)->ev - reference->ev);
    // Merging n frames lowers noise by the root of n, and less light raises it likewise. Four
    // reference frames beside one with a quarter of the light give sqrt(4 / 0.25) = 4, so a share
    // of 80 leaves 20 / 4 = 5 of the noise and the low share becomes at least 95.
    const float noisier = std::sqrt(static_cast<float>(frames.end() - reference) / light);
    const float calm = 100 - static_cast<float>(100 - tuning.ai_intensity) / noisier;
    tuning.ai_intensity_low = std::max(tuning.ai_intensity_low, static_cast<int>(calm));
}

// The caller's own values, in the order in which he hands them over.
void apply_overrides(const user_param& user, CaptureTuning& tuning) {
    constexpr int kNoLimit = std::numeric_limits<int>::max();
    constexpr int kMost = 1 << 20; // beyond any effect, and safe to reckon with
    constexpr struct {
        std::int32_t CaptureTuning::*field;
        int low, high;
    } kFields[] = {{&CaptureTuning::bright_ness, -100, 100},         {&CaptureTuning::curve_shadow, -100, kNoLimit},
                   {&CaptureTuning::curve_gamma, -100, kNoLimit},    {&CaptureTuning::curve_highlight, -100, kNoLimit},
                   {&CaptureTuning::curve_contrast, -100, kNoLimit}, {&CaptureTuning::tone_contrast, -100, kNoLimit},
                   {&CaptureTuning::tone_length, -100, kNoLimit},    {&CaptureTuning::ai_intensity, 0, 100},
                   {&CaptureTuning::ai_intensity_low, 0, 100},       {&CaptureTuning::sharpness, 0, 99},
                   {&CaptureTuning::green_bl_offset, 0, 16}};
    if (user.present == 0) return;
    for (std::size_t i = 0; i < std::size(kFields); ++i) {
        const int word = user.words[i];
        // The position in kFields is the index into user.words, so the two must keep the same
        // order. A word out of range is skipped, not limited, and the derived value stays; 0 is
        // within every range and does replace it.
        if (word >= kFields[i].low && word <= kFields[i].high) tuning.*kFields[i].field = std::min(word, kMost);
    }
}

void log_tuning(const CaptureTuning& t, int cameramode, int lux) {
    logPrint(PRAX_qv::kInfo, "eparam->tone_length=%d,eparam->ai_intensity=%d,eparam->sharpness=%d", t.tone_length,
             t.ai_intensity, t.sharpness);
    logPrint(PRAX_qv::kInfo, "eparam->bright_ness=%d,eparam->curve_shadow=%d,eparam->curve_highlight=%d", t.bright_ness,
             t.curve_shadow, t.curve_highlight);
    logPrint(PRAX_qv::kInfo, "eparam->curve_contrast=%d,eparam->tone_contrast=%d,eparam->ai_intensity_low=%d",
             t.curve_contrast, t.tone_contrast, t.ai_intensity_low);
    logPrint(PRAX_qv::kInfo, "luxindex=%d", lux);
    if (is_one_of(cameramode, {5381, 5382}))
        logPrint(PRAX_qv::kDebug, "luxindex=%d,purple_reduce_low=%d", lux, t.purple_reduce_low);
    logPrint(PRAX_qv::kInfo, "sharpness=%d", t.sharpness);
}

} // namespace

CaptureTuning config_ny_param(const DSKMG_Param& param, const std::vector<_tag_RAWImage>& frames) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const tuning::Scene scene = measure(param, frames);
    const int mode = param.cameramode;
    const int lux = static_cast<int>(scene.lux);
    CaptureTuning tuning;
    tuning.demosaic_mode = param.methods.demosaiced || (param.camerastate != 3 && param.camerastate != 6);
    // Reads demosaic_mode, so it has to follow the line above.
    tuning.one_exposure = tuning.demosaic_mode != 0 && param.scene_mode == kOneExposure;
    tuning.merge_mode = merge_on_processor(param);
    tuning.purple = purple_amounts(mode, frames.back().totalGain, lux);
    apply_base(param, scene, frames, tuning);
    apply_mode(mode, scene, tuning);
    apply_state(param, scene, tuning);
    // Needs the final ai_intensity of the mode and state steps, and comes before the overrides so
    // that the caller can still replace the result.
    if (param.methods.calming != Method::kPlain) match_grain(frames, tuning);
    apply_overrides(param.user_param, tuning);
    // Follows the overrides because they may have written green_bl_offset.
    settle_black_level(mode, tuning);
    adjust_merged_frame(mode, param.faceInfo.face_cnt > 0, tuning);
    log_tuning(tuning, mode, lux);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return tuning;
}

} // namespace nyxe
