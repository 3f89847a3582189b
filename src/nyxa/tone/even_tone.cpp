#include "nyxa/tone/even_tone.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/fast_log.h"
#include "base/monotone_curve.h"
#include "base/parallel.h"
#include "nyxa/blend/exposure_weights.h"
#include "nyxa/blend/synthetic_exposures.h"

namespace nyxe {

namespace {

constexpr int kBits = 12;

constexpr int kStops = 18;
constexpr int kStepsPerStop = 32;

// How a gray ramp comes out, by log2 of its luminance.
struct Ramp {
    std::vector<CurvePoint> blended;
    std::vector<CurvePoint> brightest; // in the brightest exposure alone
};

Ramp expose_ramp(const std::array<float, 5>& gains) {
    constexpr int kSteps = kStops * kStepsPerStop;
    cv::Mat luminance(1, kSteps + 1, CV_32FC1);
    for (int x = 0; x <= kSteps; ++x)
        luminance.at<float>(x) = std::exp2(static_cast<float>(x - kSteps) / kStepsPerStop);
    const std::vector<cv::Mat> planes = hdr_frames_downsample(luminance, gains);
    const std::vector<cv::Mat> weights = calc_weight_mask(planes, kBits);
    Ramp ramp;
    for (int x = 0; x <= kSteps; ++x) {
        const double level = static_cast<double>(x - kSteps) / kStepsPerStop;
        double sum = 0;
        for (std::size_t k = 0; k < weights.size(); ++k)
            sum += planes[k].at<std::int16_t>(x) * weights[k].at<std::int16_t>(x);
        ramp.blended.push_back({level, sum / ((1 << kBits) - 1)});
        ramp.brightest.push_back({level, static_cast<double>(planes.back().at<std::int16_t>(x))});
    }
    return ramp;
}

// Shadows look as in the brightest exposure. From the knee on the tone rises to white ever more gently, as a print's
// does.
MonotoneCurve rising_tone(const std::vector<CurvePoint>& brightest, double white) {
    constexpr double kKnee = 1400;
    const auto above =
        std::find_if(brightest.begin() + 1, brightest.end(), [](const CurvePoint& p) { return p.y > kKnee; });
    const CurvePoint& below = above[-1];
    const double slope = (above->y - below.y) / (above->x - below.x);
    const double knee = below.x + (kKnee - below.y) / slope;
    const double width = std::max(white - knee, 1.0);
    const double rise = brightest.back().y - kKnee;
    const double bend = std::max(slope * width / rise, 1.0);

    std::vector<CurvePoint> points;
    for (const CurvePoint& point : brightest)
        if (point.x < knee - 0.25) points.push_back(point);
    constexpr int kSteps = 16;
    for (int i = 0; i <= kSteps; ++i) {
        const double u = static_cast<double>(i) / kSteps;
        points.push_back({knee + u * width, kKnee + rise * (1 - std::pow(1 - u, bend))});
    }
    return MonotoneCurve(points);
}

// log2 of the luminance that comes out white: the brighter the lights and the larger, the higher. With a higher power a
// lamp that passes would darken all the rest.
double white_of_scene(const cv::Mat& luminance, double range) {
    constexpr double kPower = 1.25, kAbove = 2.13; // stops
    cv::Mat power;
    cv::pow(luminance, kPower, power);
    return std::clamp(std::log2(cv::mean(power)[0] + 1e-20) / kPower + kAbove, -range, 0.0);
}

} // namespace

cv::Mat even_tone_offsets(const cv::Mat& luminance, const std::array<float, 5>& gains) {
    const double white = white_of_scene(luminance, std::max<double>(std::log2(gains.back()), 0));
    const Ramp ramp = expose_ramp(gains);
    const MonotoneCurve wanted = rising_tone(ramp.brightest, white);
    std::vector<std::int16_t> offset_of;
    for (const CurvePoint& point : ramp.blended)
        offset_of.push_back(static_cast<std::int16_t>(std::lround(wanted(point.x) - point.y)));

    cv::Mat offsets(luminance.size(), CV_16SC1);
    parallel_rows(offsets.rows, offsets.cols, [&](int y) {
        const auto* in = luminance.ptr<float>(y);
        auto* out = offsets.ptr<std::int16_t>(y);
        for (int x = 0; x < offsets.cols; ++x) {
            const float step = (fast_log2(std::max(in[x], 0x1p-18f)) + kStops) * kStepsPerStop;
            out[x] =
                offset_of[static_cast<std::size_t>(std::clamp(step, 0.0f, static_cast<float>(kStops * kStepsPerStop)))];
        }
    });
    return offsets;
}

} // namespace nyxe
