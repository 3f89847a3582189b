/*
 * Compresses the range of an 18-bit linear Bayer frame into the bits of the output. A half-size
 * gray copy is brightened by five gains, and the results are blended into a 12-bit picture, which
 * is equalised, cut to 10 bits and toned. That picture isn't output itself: compared with the
 * linear luminance of the same pixels, it tells how much each area has to be brightened. The
 * answer is a map of divisors, enlarged and applied to the full-size samples, so the output is
 * still a Bayer frame. The cut has to come before the faces are lifted, since their curve has 1024
 * entries.
 */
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
    // Built once, on the first call. The 1 added keeps black finite: index 0 gives 0 and index
    // 65535 gives 16.
    static const auto table = [] {
        std::array<float, 65536> values;
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::log2(static_cast<float>(i + 1));
        return values;
    }();
    return table;
}

// log2 of the luminance that comes out white: the brighter the lights and the larger, the higher. It is at least what
// the reference shows white.
double white_level(const cv::Mat& luminance, float range) {
    // The fourth power lets small bright spots outweigh a large dark rest. Full white on 1/16 of a
    // black frame gives -4 / 4 + 1 = 0, so 16 is returned; on 1/256 of it, -8 / 4 + 1 = -1, so 15.
    // The 1e-20 keeps the logarithm of an all-black frame finite.
    constexpr double kPower = 4;
    cv::Mat spots;
    cv::resize(luminance, spots, {}, 0.125, 0.125, cv::INTER_AREA);
    spots.convertTo(spots, CV_32F, 0x1p-16);
    cv::pow(spots, kPower, spots);
    const double lights = std::log2(cv::mean(spots)[0] + 1e-20) / kPower + 1;
    return 16 + std::clamp(lights, -std::max<double>(range, 0), 0.0);
}

// The scene as a print would show it: 12 bits, encoded.
cv::Mat blend_exposures(const SyntheticExposures& scene, const std::array<float, 5>& gains,
                        const cv::Mat& portrait_mask, int protection_centre) {
    // The table is indexed directly by luminance, so it needs an entry for each 16-bit value. The
    // last gain is the largest, and its logarithm limits how far white may drop below 16.
    const std::vector<std::int16_t> offset_of =
        even_tone_offsets(gains, white_level(scene.luminance, std::log2(gains.back())));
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

// Bends the 10-bit picture through a curve that takes 512 to face_gamma * 512, for instance to 614
// at 1.2, and mixes the result in by the mask: 255 takes the curve fully, 0 leaves the pixel.
// Values must lie in 0..1023, as they index the table.
void lift_faces(cv::Mat& picture, const cv::Mat& portrait_mask, float face_gamma) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "face_gamma=%f", face_gamma);
    SplineCurve curve(1023);
    curve.addPoint(512, static_cast<int>(face_gamma * 512));
    std::array<std::uint16_t, 1024> table;
    curve.buildLut(table.data());

    // Blurring into a separate image gives the faces soft edges and leaves the caller's mask as it
    // is.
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

// What is brighter than this approaches white, but hardly reaches it: so highlights keep shape and colour.
float below_white(float value) {
    // Up to 0.7 the value passes unchanged, and the curve goes on from there with the same slope,
    // so no edge shows. 1 becomes about 0.89 and 2 about 0.996.
    constexpr float kShoulder = 0.7f;
    const float excess = (value - kShoulder) / (1 - kShoulder);
    return excess > 0 ? kShoulder + (1 - kShoulder) * (1 - std::exp(-excess)) : value;
}

// What the frame has to be divided by, 1 or less, to look like the picture. Over an area an eighth of the picture wide
// the gain in stops is a straight function of the frame's own brightness. Therefore no halo surrounds bright things,
// and fine detail keeps its contrast.
cv::Mat attenuation_map(const cv::Mat& luminance, const cv::Mat& picture, float most_gain) {
    constexpr double kFlat = 1; // squared stops: areas with less variance get one gain
    const std::array<float, 65536>& log2_of = log2_table();
    const ToneTable& linear = dro_degamma_lut();
    cv::Mat guide(luminance.size(), CV_32FC1);
    cv::Mat map(luminance.size(), CV_32FC1);
    parallel_rows(luminance.rows, luminance.cols, [&](int y) {
        const auto* from = luminance.ptr<std::uint16_t>(y);
        const auto* to = picture.ptr<std::int16_t>(y);
        auto* level = guide.ptr<float>(y);
        auto* gain = map.ptr<float>(y);
        for (int x = 0; x < luminance.cols; ++x) {
            level[x] = log2_of[from[x]];
            // The factor 16 brings the decoded picture to the scale of the luminance. A luminance
            // of 1023 is level 10; a decoded 256 becomes 4096, level 12, so the gain is 2 stops.
            // Negative gains become 0: nothing is to be darkened.
            gain[x] = std::max(log2_of[std::size_t{16} * linear[static_cast<std::size_t>(to[x])]] - level[x], 0.0f);
        }
    });
    // At 2048 columns the reduction is 32 and the radius 256. The minimum of 1 serves pictures
    // narrower than 64 pixels.
    const int reduction = std::max(luminance.cols / 64, 1);
    FastGuidedFilter(guide, map, map, 8 * reduction, kFlat, CV_32F, reduction);
    parallel_rows(map.rows, map.cols, [&](int y) {
        const auto* from = luminance.ptr<std::uint16_t>(y);
        auto* row = map.ptr<float>(y);
        for (int x = 0; x < map.cols; ++x) {
            // The 1 added keeps this above zero, so that black doesn't lead to a division of 0 by
            // 0.
            const float before = static_cast<float>(from[x] + 1) * 0x1p-16f;
            // Limited again here, because the straight function fitted by the filter can leave the
            // range of the gains it was fitted to.
            const float gain = std::clamp(std::exp2(row[x]), 1.0f, most_gain);
            // 0.1 with a gain of 4 stays below the shoulder and gives a divisor of 0.25. 0.9 with
            // a gain of 1 would give 1.06, as the shoulder lowers it; the limit of 1 keeps such
            // highlights from getting darker than in the frame.
            row[x] = std::min(before / below_white(before * gain), 1.0f);
        }
    });
    return map;
}

void apply_scale_map(const cv::Mat& source, cv::Mat& output, const cv::Mat& attenuation, int output_bits) {
    const auto white = static_cast<float>((1 << output_bits) - 1);
    // For 10 bits this is 1/256: a sample of 65536 becomes 256, and a divisor of 0.25 makes it
    // 1024, which is cut to 1023.
    const float scale = std::ldexp(1.0f, output_bits - kSourceBits);
    const EnlargedPlane<float> divisors(attenuation, source.cols, source.rows);
    parallel_ranges(source.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch;
        std::vector<float> divisor(static_cast<std::size_t>(source.cols));
        for (int y = begin; y < end; ++y) {
            divisors.row(y, scratch, divisor.data());
            const auto* in = source.ptr<std::int32_t>(y);
            auto* out = output.ptr<std::uint16_t>(y);
            for (int x = 0; x < source.cols; ++x)
                out[x] = static_cast<std::uint16_t>(static_cast<int>(
                    std::min(static_cast<float>(in[x]) * scale / divisor[static_cast<std::size_t>(x)], white)));
        }
    });
}

} // namespace

void Single_Raw_HDR(const cv::Mat& source, cv::Mat& output, int bayer, const cv::Mat& portrait_mask,
                    const ToneSettings& settings, int output_bits) {
    QV_ASSERT(source.type() == CV_32SC1 && output.size() == source.size() && output.elemSize() == 2);
    const float range = std::min(settings.range, 7.5f);
    // The planes must go from dark to bright. A range of 4 gives gains of about 1, 2.3, 6.1, 10.6
    // and 18.4.
    const std::array<float, 5> gains = {1, std::exp2(0.3f * range), std::exp2(0.65f * range), std::exp2(0.85f * range),
                                        std::exp2(range + 0.2f)};
    SyntheticExposures scene = hdr_frames_downsample(source, bayer, gains);
    cv::Mat picture = blend_exposures(scene, gains, portrait_mask, settings.protection_centre);
    // From here on just the luminance is needed, so the planes are let go before the memory-hungry
    // steps.
    scene.planes.clear();
    equalise(picture, portrait_mask.empty() ? 1.0f : 0.5f, picture.total() < kLargeFrame ? 2 : 4);
    reduce_to_10_bits(picture);
    if (settings.strength >= 1) dro_core_process(picture, {settings.strength, settings.contrast});
    // A gamma this close to 1 would hardly change anything, and without a mask there is no face to
    // lift.
    if (std::abs(settings.face_gamma - 1) > 0.01f && !portrait_mask.empty())
        lift_faces(picture, portrait_mask, settings.face_gamma);

    constexpr float kMostGain = 148;
    // The limit of 148 takes effect from a range of about 6.7 stops; the lower bound keeps the
    // clamp in attenuation_map valid when the range is negative.
    const float most_gain = std::clamp(std::exp2(range + 0.5f), 1.0f, kMostGain);
    apply_scale_map(source, output, attenuation_map(scene.luminance, picture, most_gain), output_bits);
}

} // namespace nyxe
