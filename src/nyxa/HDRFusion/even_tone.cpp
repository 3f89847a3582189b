/*
 * Builds a table of corrections that make the tone of blended exposures rise evenly. A synthetic
 * gray ramp goes through the same exposure and weighting functions, which shows the tone the blend
 * gives; the table holds the distance from there to a wanted curve, indexed by 16-bit luminance.
 */
#include "nyxa/HDRFusion/even_tone.h"

#include <algorithm>
#include <cmath>

#include <opencv2/core.hpp>

#include "base/monotone_curve.h"
#include "nyxa/HDRFusion/exposure_weights.h"
#include "nyxa/HDRFusion/synthetic_exposures.h"
#include "nyxe/nyxe.h"

namespace nyxe {

namespace {

constexpr int kBits = 12;

// How a gray ramp comes out, by log2 of its 16-bit luminance.
struct Ramp {
    std::vector<CurvePoint> blended;
    std::vector<CurvePoint> brightest; // in the brightest exposure alone
};

Ramp expose_ramp(const std::array<float, 5>& gains) {
    constexpr int kStepsPerStop = 16;
    constexpr int kSteps = 16 * kStepsPerStop;
    // One Bayer cell per step, 256 in all, with both columns of a cell equal. Values run from 4 to
    // just under 2^18 in sixteenths of a stop.
    cv::Mat frame(2, 2 * kSteps, CV_32SC1);
    for (int x = 0; x < frame.cols; ++x)
        frame.col(x) = static_cast<int>(std::exp2(18 - static_cast<double>(kSteps - x / 2) / kStepsPerStop));
    const SyntheticExposures scene = hdr_frames_downsample(frame, ZBP_RGGB, gains);
    const std::vector<cv::Mat> weights = calc_weight_mask(scene.planes, kBits);
    Ramp ramp;
    for (int x = 0; x < kSteps; ++x) {
        const double level = std::log2(scene.luminance.at<std::uint16_t>(x) + 1.0);
        // Whole numbers make dark steps repeat (4 and 4.18 are both 4); skipping them keeps the
        // levels strictly rising.
        if (!ramp.blended.empty() && level < ramp.blended.back().x + 0.01) continue;
        double sum = 0;
        for (std::size_t k = 0; k < weights.size(); ++k)
            sum += scene.planes[k].at<std::int16_t>(x) * weights[k].at<std::int16_t>(x);
        ramp.blended.push_back({level, sum / ((1 << kBits) - 1)});
        ramp.brightest.push_back({level, static_cast<double>(scene.planes.back().at<std::int16_t>(x))});
    }
    return ramp;
}

// Shadows look as in the brightest exposure. From the knee on the tone rises to white ever more gently, as a print's
// does.
MonotoneCurve rising_tone(const std::vector<CurvePoint>& brightest, double white) {
    constexpr double kKnee = 1400;
    // Starts at the second point so that one below exists; some point must exceed the knee.
    const auto above =
        std::find_if(brightest.begin() + 1, brightest.end(), [](const CurvePoint& p) { return p.y > kKnee; });
    const CurvePoint& below = above[-1];
    const double slope = (above->y - below.y) / (above->x - below.x);
    const double knee = below.x + (kKnee - below.y) / slope;
    const double width = std::max(white - knee, 1.0);
    const double rise = brightest.back().y - kKnee;
    // The rise starts with a slope of rise * bend / width, so this bend continues the slope at the
    // knee. A slope of 400, width 6 and rise 1200 give 2.
    const double bend = std::max(slope * width / rise, 1.0);

    std::vector<CurvePoint> points;
    // Points close to the knee are left out, as the knee itself is added next.
    for (const CurvePoint& point : brightest)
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
    const Ramp ramp = expose_ramp(gains);
    const MonotoneCurve from(ramp.blended);
    const MonotoneCurve to = rising_tone(ramp.brightest, white);
    std::vector<std::int16_t> offsets(65536);
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        // Adds 1 as the ramp does, so both use the same levels and 0 has a logarithm.
        const double level = std::log2(static_cast<double>(i + 1));
        offsets[i] = static_cast<std::int16_t>(std::lround(to(level) - from(level)));
    }
    return offsets;
}

} // namespace nyxe
