#include "nyxa/HDRFusion/even_tone.h"

#include <algorithm>
#include <cmath>

#include <opencv2/core.hpp>

#include "nyxe/nyxe.h"

#include "base/monotone_curve.h"
#include "nyxa/HDRFusion/exposure_weights.h"
#include "nyxa/HDRFusion/synthetic_exposures.h"

namespace nyxe {

namespace {

constexpr int kBits = 12;
constexpr int kStepsPerStop = 16;
constexpr int kRampSteps = 16 * kStepsPerStop;

// The blend of a gray ramp, by log2 of its 16-bit luminance.
std::vector<CurvePoint> blend_ramp(const std::array<float, 5>& gains) {
    cv::Mat ramp(2, 2 * kRampSteps, CV_32SC1);
    for (int x = 0; x < ramp.cols; ++x)
        ramp.col(x) = static_cast<int>(std::exp2(18 - static_cast<double>(kRampSteps - x / 2) / kStepsPerStop));
    const SyntheticExposures scene = hdr_frames_downsample(ramp, ZBP_RGGB, gains);
    const std::vector<cv::Mat> weights = calc_weight_mask(scene.planes, kBits);
    std::vector<CurvePoint> blended;
    for (int x = 0; x < kRampSteps; ++x) {
        const double level = std::log2(scene.luminance.at<std::uint16_t>(x) + 1.0);
        double sum = 0;
        for (std::size_t k = 0; k < weights.size(); ++k)
            sum += scene.planes[k].at<std::int16_t>(x) * weights[k].at<std::int16_t>(x);
        if (blended.empty() || level > blended.back().x + 0.01) blended.push_back({level, sum / ((1 << kBits) - 1)});
    }
    return blended;
}

// Shadows keep the blend's tone up to the knee. From there on the tone rises to white, ever more gently, as a print's
// does.
MonotoneCurve rising_tone(const std::vector<CurvePoint>& blended, double white) {
    constexpr double kKnee = 1400;
    const auto above =
        std::find_if(blended.begin() + 1, blended.end(), [](const CurvePoint& p) { return p.y > kKnee; });
    const CurvePoint& below = above[-1];
    const double slope = (above->y - below.y) / (above->x - below.x);
    const double knee = below.x + (kKnee - below.y) / slope;
    const double width = std::max(white - knee, 1.0);
    const double rise = blended.back().y - kKnee;
    const double bend = std::max(slope * width / rise, 1.0);

    std::vector<CurvePoint> points;
    for (const CurvePoint& point : blended)
        if (point.x < knee - 0.25) points.push_back(point);
    constexpr int kSteps = 16;
    for (int i = 0; i <= kSteps; ++i) {
        const double u = static_cast<double>(i) / kSteps;
        points.push_back({knee + u * width, kKnee + rise * (1 - std::pow(1 - u, bend))});
    }
    return MonotoneCurve(points);
}

} // namespace

std::vector<std::int16_t> even_tone_offsets(const std::array<float, 5>& gains, double white) {
    const std::vector<CurvePoint> blended = blend_ramp(gains);
    const MonotoneCurve from(blended);
    const MonotoneCurve to = rising_tone(blended, white);
    std::vector<std::int16_t> offsets(65536);
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        const double level = std::log2(static_cast<double>(i + 1));
        offsets[i] = static_cast<std::int16_t>(std::lround(to(level) - from(level)));
    }
    return offsets;
}

} // namespace nyxe
