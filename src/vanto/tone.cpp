// Two exposures are made of the frame's own brightness, one as it is and one much brighter, and fused; a curve over the
// whole picture follows. What it changes in the brightness of a cell becomes a gain for its samples. Brightness has 12
// bits, linear or as the eye sees it.
#include "vanto/tone.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/guided_filter.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "raw/pair_fusion.h"

namespace nyxe::vanto {

namespace {

constexpr int kWhite = 4095;
constexpr float kMostGain = 8;
constexpr float kLeastGain = 0.5f;

// Sets every value of a new image to function(x, y).
template <class T, class Function> cv::Mat make_image(cv::Size size, Function&& function) {
    cv::Mat image(size, cv::DataType<T>::type);
    parallel_rows(image.rows, image.cols, [&](int y) {
        T* row = image.ptr<T>(y);
        for (int x = 0; x < image.cols; ++x) row[x] = static_cast<T>(function(x, y));
    });
    return image;
}

int encode(float linear) {
    const int index = std::clamp(static_cast<int>(linear / 4 + 0.5f), 0, 1023);
    return dro_gamma_lut()[static_cast<std::size_t>(index)] / 4;
}

float decode(int encoded) { return dro_degamma_lut()[static_cast<std::size_t>(std::clamp(encoded, 0, kWhite) / 4)]; }

// The mean of the greens, above black.
cv::Mat brightness(View<const std::uint16_t> frame, const RawLayout& layout) {
    const int first = layout.green;
    const int black = layout.black[static_cast<std::size_t>(first)] + layout.black[static_cast<std::size_t>(3 - first)];
    const float scale = static_cast<float>(1 << layout.shift) / 8;
    return make_image<float>({frame.width() / 2, frame.height() / 2}, [&](int x, int y) {
        const int sum = frame.row(2 * y)[2 * x + first] + frame.row(2 * y + 1)[2 * x + 1 - first];
        return std::clamp(static_cast<float>(sum) * scale - static_cast<float>(black) / 8, 0.0f, float{kWhite});
    });
}

// What a typical lens takes from the light away from the middle.
float lens_falloff(int x, int y, cv::Size size) {
    const float dx = 2 * static_cast<float>(x) / static_cast<float>(size.width) - 1;
    const float dy = 2 * static_cast<float>(y) / static_cast<float>(size.height) - 1;
    const float aspect = static_cast<float>(size.height) / static_cast<float>(size.width);
    const float r = (dx * dx + dy * dy * aspect * aspect) / (1 + aspect * aspect); // 1 in the corners
    return 1 + 1.45f * r + 0.22f * r * r;
}

float opening(float isp_gain) { return isp_gain <= 1.2f ? 8.0f : isp_gain <= 1.8f ? 4.0f : 2.0f; }

// Where the picture is bright as it is, it stays so. In between the share grows just slowly enough that no place comes
// out darker than one that has less light.
cv::Mat share_of_dark(const cv::Mat& dark) {
    cv::Mat share = make_image<std::int16_t>(dark.size(), [&](int x, int y) {
        const float level = static_cast<float>(dark.at<std::int16_t>(y, x)) / kWhite;
        const float rest = std::max(1 - level, 0.01f);
        return kWholeShare * std::min((0.32f - 0.12f * level) / rest, 1.0f) * std::min(level / 0.45f, 1.0f);
    });
    cv::blur(share, share, {11, 11});
    return share;
}

// 1 on the faces and 0 elsewhere, with a soft edge that follows the picture's.
cv::Mat find_faces(const cv::Mat& picture, const std::vector<__tag_rect>& faces) {
    cv::Mat mask = cv::Mat::zeros(picture.size(), CV_32FC1);
    int widest = 0;
    for (const __tag_rect& face : faces) {
        const cv::Rect rect(cv::Point(face.left / 2, face.top / 2), cv::Point(face.right / 2, face.bottom / 2));
        const cv::Rect inside = rect & cv::Rect({0, 0}, mask.size());
        mask(inside).setTo(1);
        widest = std::max(widest, inside.width);
    }
    constexpr int kReduction = 4;
    FastGuidedFilter(picture, mask, mask, std::max(widest / 4, kReduction), 60.0 * 60.0, CV_32F, kReduction);
    return mask;
}

// x and the result are 0..1.
double brighten_middle(double x, int strength) {
    double k = 0.01 * strength;
    if (k < 0) k = 1 / (1 - k) - 1;
    const double exponent = 1 / std::clamp(1 + k, 0.5, 2.0);
    if (std::abs(exponent - 1) < 1e-5) return x;
    // A power would make the deepest shadows, which are noise, steep without end: they get a line.
    constexpr double kSteepest = 4;
    if (exponent > 1) return std::pow(x, exponent);
    const double bend = std::pow(kSteepest / exponent, 1 / (exponent - 1));
    return x >= bend ? std::pow(x, exponent) : x * std::pow(bend, exponent - 1);
}

double darken_lights(double x, int strength) {
    const double s = 0.014 * strength;
    return 1 - std::pow(1 - x, s >= 0 ? 1 / (1 + s) : 1 - s);
}

double add_contrast(double x, int strength) {
    const double s = 0.005 * strength;
    return x < 0.5 ? x - s * (0.25 - std::abs(x - 0.25)) : x + s * (0.25 - std::abs(x - 0.75));
}

std::vector<int> make_curve(const BurstTone& tone) {
    const double black = 4.0 * tone.blackOffset;
    const double white = kWhite * (1 - 0.01 * std::clamp(tone.whiteCut, 0, 50));
    std::vector<int> curve(kWhite + 1);
    for (int i = 0; i <= kWhite; ++i) {
        double x = std::clamp((i - black) / std::max(white - black, 1.0), 0.0, 1.0);
        x = brighten_middle(x, tone.gammaStrength);
        x = darken_lights(x, tone.highlightStrength);
        x = add_contrast(x, tone.contrastStrength);
        curve[static_cast<std::size_t>(i)] = static_cast<int>(std::clamp(x, 0.0, 1.0) * kWhite + 0.5);
    }
    return curve;
}

// Towards white every gain goes back to 1, so that lamps keep their colour and shape.
float spare_lights(float gain, float light) {
    constexpr float kFrom = 1792, kTo = 3840;
    const float way = std::clamp((light - kFrom) / (kTo - kFrom), 0.0f, 1.0f);
    return gain + (1 - gain) * way;
}

void apply(View<std::uint16_t> frame, const RawLayout& layout, const cv::Mat& gains) {
    const auto white = static_cast<float>(16383 >> layout.shift);
    parallel_rows(frame.height(), frame.width(), [&](int y) {
        const float* gain = gains.ptr<float>(y);
        std::uint16_t* row = frame.row(y);
        for (int x = 0; x < frame.width(); ++x) {
            const auto black =
                static_cast<float>(layout.black[static_cast<std::size_t>(y % 2 * 2 + x % 2)] >> layout.shift);
            const float value = black + (static_cast<float>(row[x]) - black) * gain[x];
            row[x] = static_cast<std::uint16_t>(std::clamp(value, 0.0f, white) + 0.5f);
        }
    });
}

} // namespace

void TonemappingBayerResultWithGuided(View<std::uint16_t> frame, const RawLayout& layout, float isp_gain,
                                      const BurstTone& tone) {
    const cv::Mat light = brightness(frame, layout);
    const cv::Size size = light.size();
    const auto exposure = [&](float gain) {
        return make_image<std::int16_t>(
            size, [&](int x, int y) { return encode(gain * light.at<float>(y, x) * lens_falloff(x, y, size)); });
    };
    const cv::Mat dark = exposure(1);
    const cv::Mat bright = exposure(opening(isp_gain));
    cv::Mat fused = fuse_pair(dark, bright, share_of_dark(dark));
    if (!tone.faces.empty()) {
        const cv::Mat faces = find_faces(dark, tone.faces);
        fused = make_image<std::int16_t>(size, [&](int x, int y) {
            const float own = fused.at<std::int16_t>(y, x);
            return own + std::clamp(faces.at<float>(y, x), 0.0f, 1.0f) * (bright.at<std::int16_t>(y, x) - own);
        });
    }
    const std::vector<int> curve = make_curve(tone);
    cv::Mat gains = make_image<float>(size, [&](int x, int y) {
        const float before = light.at<float>(y, x);
        if (before < 1) return 1.0f;
        const int wanted = curve[static_cast<std::size_t>(std::clamp<int>(fused.at<std::int16_t>(y, x), 0, kWhite))];
        return spare_lights(std::clamp(decode(wanted) / before, kLeastGain, kMostGain), before);
    });
    cv::resize(gains, gains, {frame.width(), frame.height()}, 0, 0, cv::INTER_LINEAR);
    apply(frame, layout, gains);
}

} // namespace nyxe::vanto
