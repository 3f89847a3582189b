/*
 * Settles how a capture is processed, largely by its camera mode number. Choices of merge,
 * denoiser model and purple amounts are returned, with a default for modes that no rule covers.
 * The other functions write into the record or tuning they are given. Of these, correct_gains and
 * adjust_merged_frame build on the values they find, so a second call for the same capture would
 * apply their changes twice.
 */
#include "nyxa/tuning/mode_choices.h"

#include <algorithm>

#include "nyxa/tuning/tuning.h"

namespace nyxe {

namespace {

// Half the distance, beginning with 2.
constexpr int half_step(int distance) { return distance <= 3 ? 2 : distance / 2 + 1; }

// Holds from `least_gain` upwards. The base, found from the lux index, is the green amount itself.
struct PurpleRule {
    int cameramode;
    float least_gain;
    int (*base)(int lux);
    double red; // factors on the base
    double blue;
};

// Falls as the lux index rises, unlike the other bases: 15 up to 472, 11 at 480, 5 from 492 on.
constexpr auto kAlways = [](int lux) { return std::clamp((500 - lux) / 2 + 1, 5, 15); };
constexpr PurpleRule kPurpleRules[] = {
    {2306, 96, [](int lux) { return std::clamp((lux - 450) / 2, -3, 20) + 5; }, 1.5, 1},
    {4352, 128, [](int lux) { return std::min(half_step(lux - 460), 15); }, 1.3, 1},
    {1548, 128, [](int lux) { return std::min(half_step(lux - 460), 25); }, 1.4, 1},
    {4099, 96, [](int lux) { return std::min(half_step(lux - 460), 15); }, 1.5, 1},
    {1825, 96, [](int lux) { return std::min(half_step(lux - 480), 15); }, 1.3, 1},
    {1844, 128, [](int lux) { return std::min(half_step(lux - 480), 5); }, 1.3, 1},
    {1851, 128, [](int lux) { return std::min(half_step(lux - 460), 25); }, 1.5, 1.3},
    {5383, 0, kAlways, 1.6, 1.4},
    {5384, 0, kAlways, 1.6, 1.4},
    {5386, 0, kAlways, 1.6, 1.4},
    {5387, 0, kAlways, 1.6, 1.4},
};

// The subtractions apply only where at least 1 is left: in mode 2344 a share of 6 becomes 1 and 5
// stays 5.
int merged_share(int cameramode, int share) {
    switch (cameramode) {
    case 2342: return std::max(share, 92);
    case 517: return std::max(share, 95);
    case 2344: return share >= 6 ? share - 5 : share;
    case 2345: return share >= 16 ? share - 15 : share;
    default: return share;
    }
}

} // namespace

bool is_one_of(int cameramode, const std::vector<int>& modes) { return std::ranges::count(modes, cameramode) > 0; }

MergeMode merge_on_processor(const DSKMG_Param& param) {
    const int mode = param.cameramode;
    const bool by_mf = is_one_of(mode, {513, 514, 2315, 2317, 2322, 2323, 2326, 2327, 2331, 2332, 2333, 2334}) ||
                       (mode == 2330 && param.camerastate == 2);
    // Mode 2330 is the one case where the camera state decides, too.
    return by_mf ? MergeMode::kMf : MergeMode::kVanto;
}

std::uint32_t denoiser_model(const DSKMG_Param& param) {
    // 0 is a valid index, so a negative one leaves the choice to the mode.
    if (param.ai_model_index >= 0) return static_cast<std::uint32_t>(param.ai_model_index);
    switch (param.cameramode) {
    case 1551: return 1;
    case 1554:
    case 1809: return 7;
    case 1828:
    case 1829: return 24;
    case 4097: return 18;
    default: return 11;
    }
}

PurpleAmounts purple_amounts(int cameramode, float total_gain, int lux_index) {
    for (const PurpleRule& rule : kPurpleRules) {
        if (rule.cameramode != cameramode || total_gain < rule.least_gain) continue;
        const int base = rule.base(lux_index);
        // Fractions are cut off: mode 2306 at gain 100 and lux index 470 has a base of 15, which
        // gives 22, 15 and 15.
        return {static_cast<int>(rule.red * base), base, static_cast<int>(rule.blue * base)};
    }
    return {};
}

void correct_gains(md& record) {
    if (record.luxindex < 100) return;
    float factor = 1.0f;
    // Modes 0x1000 to 0x10FF. At a lux index of 500 the ISP gain doubles, at 600 it triples.
    if ((record.cameramode & ~0xFF) == 0x1000) {
        if (record.luxindex > 480) factor = (record.luxindex - 400) / 100 + 1;
        if (record.cameramode == 0x1080) record.sensorgain /= 100;
    } else if (record.cameramode == 0x48C && record.luxindex > 400) {
        factor = (record.luxindex - 400) / 100 + 1;
    }
    record.ispgain *= factor;
}

void settle_black_level(int cameramode, CaptureTuning& tuning) {
    tuning.black_level_rule = cameramode == 514 ? 1 : is_one_of(cameramode, {1625, 1633, 1634}) ? 2 : 0;
    // Here the offsets keep what the caller put in them; for other modes they are overwritten,
    // mostly with 0.
    if (tuning.black_level_rule == 2) return;
    tuning.red_blue_bl_offset = cameramode == 514 ? 6 : 0;
    tuning.green_bl_offset = cameramode == 514 ? 2 : 0;
}

void adjust_merged_frame(int cameramode, bool faces, CaptureTuning& tuning) {
    if (faces && is_one_of(cameramode, {5393, 5394})) {
        tuning.ai_intensity -= 5;
        tuning.sharpness += 40;
    }
    tuning.ai_intensity = merged_share(cameramode, tuning.ai_intensity);
    // The result stays below 100: 74 becomes 99, and anything above that is set to 95.
    if (cameramode == 512) tuning.ai_intensity_low = tuning.ai_intensity_low > 74 ? 95 : tuning.ai_intensity_low + 25;
}

} // namespace nyxe
