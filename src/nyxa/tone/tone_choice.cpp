#include "nyxa/tone/tone_choice.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/levels.h"
#include "base/log.h"

namespace nyxe {

namespace {

constexpr float kHighGain = 100;
constexpr float kUsualOffset = 0.5f; // on top of what the scene asks for
constexpr float kDarkest = -1;       // plain pictures: less would leave nothing but black

// Shares of the reference thumbnail by brightness.
struct Brightness {
    float low;      // dark, around 70 and below
    float mid;      // well exposed, up to around 192
    float over;     // close to white, from around 224 on
    int dark_range; // the level that 90 % of the pixels stay at or below
    float usual;    // level
};

// The mean around the middle: people who pass hardly change it, however bright.
float usual_level(const std::array<int, 256>& count, float total) {
    constexpr float kFrom = 0.45f, kTo = 0.57f;
    float sum = 0, below = 0;
    for (std::size_t i = 0; i < 256; ++i) {
        const float first = std::clamp(below / total, kFrom, kTo);
        below += static_cast<float>(count[i]);
        sum += static_cast<float>(i) * (std::clamp(below / total, kFrom, kTo) - first);
    }
    return sum / (kTo - kFrom);
}

// A level at which one share ends and the next begins, over so many levels to both sides.
struct Border {
    float level;
    float softness;
};

struct Borders {
    Border low, mid, over;
};

// Soft: a wall that fills the picture must not change the tone at once when it gets a little brighter.
constexpr Borders kSoft = {{92.5f, 50}, {192.5f, 30}, {224.5f, 30}};
constexpr Borders kSharp = {{70.5f, 0.5f}, {192.5f, 0.5f}, {224.5f, 0.5f}};

Brightness measure(const cv::Mat& thumbnail, const Borders& borders) {
    const std::array<int, 256> count = count_levels(thumbnail);
    const auto total = static_cast<float>(thumbnail.total());
    const auto share_below = [&](const Border& border) {
        float sum = 0;
        for (std::size_t i = 0; i < 256; ++i)
            sum += static_cast<float>(count[i]) *
                   std::clamp((border.level - static_cast<float>(i)) / (2 * border.softness) + 0.5f, 0.0f, 1.0f);
        return sum / total;
    };
    int dark_range = 0;
    for (int sum = count[0]; static_cast<float>(sum) < 0.9f * total; sum += count[static_cast<std::size_t>(dark_range)])
        ++dark_range;
    const float low = share_below(borders.low);
    return {low, share_below(borders.mid) - low, 1 - share_below(borders.over), dark_range, usual_level(count, total)};
}

// Someone who is photographed decides how bright the picture becomes, faces in the distance don't: they are found in
// one shot and not in the next.
float weigh_faces(const SceneLight& light) {
    constexpr float kFar = 0.06f, kClose = 0.16f; // shares of the picture's side
    return light.faces ? std::clamp((light.face_size - kFar) / (kClose - kFar), 0.0f, 1.0f) : 0.0f;
}

// What the shares of the picture ask for: 1 where all is dark.
float asked_by_scene(const Brightness& scene, float total_gain) {
    return scene.low - (total_gain >= kHighGain ? 3.5f : 3.0f) * scene.mid + 2 * scene.over;
}

// The same around a face that is photographed.
float asked_around_face(const Brightness& scene) { return scene.over + 0.8f * scene.low - 1.5f * scene.mid; }

float asked_by_face(int face_lum) { return std::clamp(static_cast<float>(90 - face_lum) / 100, -0.4f, 0.3f); }

// The shares of the picture decide: a dark scene is opened up, a lit one keeps its contrast. They would take several
// stops from a dark scene before which somebody in white passes, so its usual level keeps it open.
float base_offset(const Brightness& scene, const SceneLight& light) {
    constexpr float kDark = 40, kLit = 56, kLeast = -0.1f, kKept = 0.82f;
    const float most = std::max(light.total_gain / -140 + 0.85f, std::min(light.total_gain / -600 + 0.7f, 0.4f));
    const float lit = std::clamp((scene.usual - kDark) / (kLit - kDark), 0.0f, 1.0f);
    const float kept = (1 - lit) * kKept * most + lit * kLeast;
    const float whole = std::max(std::min(asked_by_scene(scene, light.total_gain), most), kept);
    const float portrait = std::max(asked_around_face(scene), kept) + asked_by_face(light.face_lum);
    const float shown = whole + weigh_faces(light) * (portrait - whole);
    return std::min(std::max(shown, kLeast), std::max(most, -kUsualOffset)); // not darker than the reference
}

// The shares of the picture decide alone, or any face.
float plain_base_offset(const Brightness& scene, const SceneLight& light) {
    const float gain = light.total_gain;
    const float most = gain < kHighGain ? gain / -140 + 0.85f : gain / -600 + 0.7f;
    const float asked =
        light.faces ? asked_by_face(light.face_lum) + asked_around_face(scene) : asked_by_scene(scene, gain);
    return std::min(std::max(asked, -0.1f), std::max(most, kDarkest - kUsualOffset));
}

int raised_tone_length(const Brightness& scene, const SceneLight& light, const effect_param& tuning) {
    if (light.total_gain >= kHighGain) return tuning.tone_length;
    int length =
        std::max(tuning.tone_length, static_cast<int>((scene.low - 2 * scene.mid + light.total_gain / -300) * 20));
    if (light.total_gain < 45) {
        if (light.faces && scene.over >= 0.15f) length += static_cast<int>(scene.over * 25);
        if (!light.faces && scene.low >= 0.65f) length += static_cast<int>(scene.low * 10);
    }
    return std::min(tuning.tone_length_max, length);
}

// 0 up to the limit, 1 from a quarter beyond it on.
float beyond(float value, float limit) { return std::clamp(4 * (value / limit - 1), 0.0f, 1.0f); }

// A truly dark scene is shown as dark as the reference exposure shows it.
float limit_dark_scene(float offset, const Brightness& scene, const SceneLight& light, const DarkLimits& limits) {
    const Darkness dark = judge_darkness(scene.dark_range, light.total_gain, light.lux_index, limits);
    return offset - std::max(dark.black, dark.dim) * std::max(offset, 0.0f);
}

// Once the scene is beyond the limits, a stop below the reference.
float plain_limit(float offset, const Brightness& scene, const SceneLight& light, const DarkLimits& limits) {
    const bool black = light.total_gain > limits.black_gain && scene.dark_range <= limits.black_range;
    const bool dim = light.total_gain > limits.dim_gain && scene.dark_range <= limits.dim_range &&
                     light.lux_index >= limits.lux_index;
    return black || dim ? std::min(offset, kDarkest) : offset;
}

// Lifts faces that are darker than what is around them, less so in dark scenes.
float lift_shaded_face(const SceneLight& light, const effect_param& tuning) {
    constexpr float kMost = 1.45f;
    const float lit = 1 - light.total_gain / tuning.face_lum_ref;
    const float lift = (lit + 3 * light.face_gain) / 4;
    return std::pow(std::clamp(lift, tuning.face_gamma, kMost), tuning.face_gamma_exp);
}

// The darker a face, and the more of the picture is white, the more it is lifted.
float lift_dark_face(const SceneLight& light, const Brightness& scene, float exponent) {
    const float lift = 95 / static_cast<float>(std::max(light.face_lum, 1)) + 2 * scene.over;
    return std::pow(std::clamp(lift, 1.0f, 1.25f), exponent);
}

float choose_face_gamma(const SceneLight& light, const Brightness& scene, const effect_param& tuning) {
    if (light.faces && tuning.demosaic_mode != 0) return lift_shaded_face(light, tuning);
    if (light.faces && tuning.face_gamma_on != 0) return lift_dark_face(light, scene, tuning.face_gamma_exp);
    return tuning.face_gamma;
}

} // namespace

Darkness judge_darkness(int dark_range, float total_gain, std::uint32_t lux_index, const DarkLimits& limits) {
    const auto range = static_cast<float>(std::max(dark_range, 1));
    const float black = beyond(total_gain, limits.black_gain) * beyond(static_cast<float>(limits.black_range), range);
    const float dim = lux_index < limits.lux_index
                          ? 0
                          : beyond(total_gain, limits.dim_gain) * beyond(static_cast<float>(limits.dim_range), range);
    return {black, dim};
}

ToneChoice choose_tone(const SceneLight& light, const effect_param& tuning, Method method) {
    const bool plain = method == Method::kPlain;
    const Brightness scene = measure(light.thumbnail, plain ? kSharp : kSoft);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "hdr low=%f,mid=%f,over=%f", scene.low, scene.mid, scene.over);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "dark_range=%d", scene.dark_range);

    // The camera has already darkened the frame by this gain to keep its highlights.
    const float drc = std::log2(light.adrc_gain);
    ToneChoice choice;
    choice.tone_length = raised_tone_length(scene, light, tuning) + std::min(static_cast<int>(drc * 5), 10);
    choice.tone_contrast = tuning.tone_contrast + std::min(static_cast<int>(drc * 8), 15);
    const float base = plain ? plain_base_offset(scene, light) : base_offset(scene, light);
    choice.hdr_bit_offset =
        base + kUsualOffset + static_cast<float>(2 * tuning.bright_ness) / 100 + std::min(drc * 0.25f, 0.5f);
    choice.hdr_bit_offset =
        (plain ? plain_limit : limit_dark_scene)(choice.hdr_bit_offset, scene, light, tuning.dark_limits);
    choice.face_gamma = choose_face_gamma(light, scene, tuning);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "face_gamma=%f", choice.face_gamma);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "hdr_bit_offset=%f,eparam.tone_length=%d", choice.hdr_bit_offset,
                      choice.tone_length);
    return choice;
}

} // namespace nyxe
