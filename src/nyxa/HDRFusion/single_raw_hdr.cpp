#include "nyxa/HDRFusion/single_raw_hdr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "imgext/imgext.h"
#include "nyxa/HDRFusion/enlarged_rows.h"
#include "nyxa/HDRFusion/equalise.h"
#include "nyxa/HDRFusion/even_tone.h"
#include "nyxa/HDRFusion/exposure_weights.h"
#include "nyxa/HDRFusion/laplacian_blending.h"
#include "nyxa/HDRFusion/local_tone.h"
#include "nyxa/HDRFusion/spline_curve.h"
#include "nyxa/HDRFusion/synthetic_exposures.h"

namespace nyxe {

namespace {

constexpr int kSourceBits = 18;
constexpr int kExposureBits = 12;
constexpr std::size_t kLargeFrame = 25000000; // pixels at half size

// log2(i + 1) for every 16-bit value.
const std::array<float, 65536>& log2_table() {
    static const auto table = [] {
        std::array<float, 65536> values;
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::log2(static_cast<float>(i + 1));
        return values;
    }();
    return table;
}

// log2 of the luminance that comes out white: that of the brightest spot, and at least what the reference shows white.
double brightest_level(const cv::Mat& luminance, float range) {
    cv::Mat spots;
    cv::resize(luminance, spots, {}, 0.125, 0.125, cv::INTER_AREA);
    double most = 0;
    cv::minMaxLoc(spots, nullptr, &most);
    return std::clamp(std::log2(most + 1), 16.0 - std::max(range, 0.0f), 16.0);
}

// The scene as a print would show it: 12 bits, encoded.
cv::Mat blend_exposures(const SyntheticExposures& scene, const std::array<float, 5>& gains,
                        const cv::Mat& portrait_mask, int protection_centre) {
    const std::vector<std::int16_t> offset_of =
        even_tone_offsets(gains, brightest_level(scene.luminance, std::log2(gains.back())));
    cv::Mat offsets(scene.luminance.size(), CV_16SC1);
    parallel_rows(offsets.rows, offsets.cols, [&](int y) {
        const auto* luminance = scene.luminance.ptr<std::uint16_t>(y);
        auto* row = offsets.ptr<std::int16_t>(y);
        for (int x = 0; x < offsets.cols; ++x) row[x] = offset_of[luminance[x]];
    });
    return Laplacianblending_1(scene.planes, calc_weight_mask(scene.planes, kExposureBits), portrait_mask,
                               kExposureBits, protection_centre, offsets);
}

void reduce_to_10_bits(cv::Mat& picture) {
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) row[x] = static_cast<std::int16_t>(row[x] >> 2);
    });
}

void lift_faces(cv::Mat& picture, const cv::Mat& portrait_mask, float face_gamma) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "face_gamma=%f", face_gamma);
    SplineCurve curve(1023);
    curve.addPoint(512, static_cast<int>(face_gamma * 512));
    std::array<std::uint16_t, 1024> table;
    curve.buildLut(table.data());

    cv::Mat mask;
    cv::boxFilter(portrait_mask, mask, -1, {5, 5}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    const EnlargedPlane<std::uint8_t> shares(mask, picture.cols, picture.rows);
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        std::vector<float> scratch;
        std::vector<float> share(static_cast<std::size_t>(picture.cols));
        shares.row(y, scratch, share.data());
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) {
            const int lifted = table[static_cast<std::size_t>(row[x])];
            row[x] = static_cast<std::int16_t>(static_cast<float>(row[x]) + share[static_cast<std::size_t>(x)] / 255 *
                                                                                static_cast<float>(lifted - row[x]));
        }
    });
}

// The gain, 1 or more, that turns the frame's luminance into that of the picture, smooth but for the edges that the
// frame itself has.
cv::Mat gain_map(const cv::Mat& luminance, const cv::Mat& picture, float most) {
    const std::array<float, 65536>& log2_of = log2_table();
    const ToneTable& linear = dro_degamma_lut();
    cv::Mat guide(luminance.size(), CV_32FC1);
    cv::Mat gain(luminance.size(), CV_32FC1);
    parallel_rows(luminance.rows, luminance.cols, [&](int y) {
        const auto* from = luminance.ptr<std::uint16_t>(y);
        const auto* to = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < luminance.cols; ++x) {
            const float before = log2_of[from[x]];
            guide.at<float>(y, x) = before;
            gain.at<float>(y, x) =
                std::max(log2_of[std::size_t{16} * linear[static_cast<std::size_t>(to[x])]] - before, 0.0f);
        }
    });
    FastGuidedFilter(guide, gain, gain, 5, 0.05, CV_32F, 2);
    parallel_rows(gain.rows, gain.cols, [&](int y) {
        auto* row = gain.ptr<float>(y);
        for (int x = 0; x < gain.cols; ++x) row[x] = 1 / std::clamp(std::exp2(row[x]), 1.0f, most);
    });
    return gain;
}

void apply_scale_map(const cv::Mat& source, cv::Mat& output, const cv::Mat& gain, int output_bits) {
    const auto white = static_cast<float>((1 << output_bits) - 1);
    const float scale = std::ldexp(1.0f, output_bits - kSourceBits);
    const EnlargedPlane<float> gains(gain, source.cols, source.rows);
    parallel_ranges(source.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch;
        std::vector<float> factor(static_cast<std::size_t>(source.cols));
        for (int y = begin; y < end; ++y) {
            gains.row(y, scratch, factor.data());
            const auto* in = source.ptr<std::int32_t>(y);
            auto* out = output.ptr<std::uint16_t>(y);
            for (int x = 0; x < source.cols; ++x)
                out[x] = static_cast<std::uint16_t>(static_cast<int>(
                    std::min(static_cast<float>(in[x]) * scale / factor[static_cast<std::size_t>(x)], white)));
        }
    });
}

} // namespace

void Single_Raw_HDR(const cv::Mat& source, cv::Mat& output, int bayer, const cv::Mat& portrait_mask,
                    const ToneSettings& settings, int output_bits) {
    QV_ASSERT(source.type() == CV_32SC1 && output.size() == source.size() && output.elemSize() == 2);
    const float range = std::min(settings.range, 7.5f);
    const std::array<float, 5> gains = {1, std::exp2(0.3f * range), std::exp2(0.65f * range), std::exp2(0.85f * range),
                                        std::exp2(range + 0.2f)};
    SyntheticExposures scene = hdr_frames_downsample(source, bayer, gains);
    cv::Mat picture = blend_exposures(scene, gains, portrait_mask, settings.protection_centre);
    scene.planes.clear();
    equalise(picture, portrait_mask.empty() ? 1.0f : 0.5f, picture.total() < kLargeFrame ? 2 : 4);
    reduce_to_10_bits(picture);
    if (settings.strength >= 1) dro_core_process(picture, {settings.strength, settings.contrast});
    if (std::abs(settings.face_gamma - 1) > 0.01f && !portrait_mask.empty())
        lift_faces(picture, portrait_mask, settings.face_gamma);

    constexpr float kMostGain = 148;
    const float most = std::clamp(std::exp2(range + 0.5f), 1.0f, kMostGain);
    apply_scale_map(source, output, gain_map(scene.luminance, picture, most), output_bits);
}

} // namespace nyxe
