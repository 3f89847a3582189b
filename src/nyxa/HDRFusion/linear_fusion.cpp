// Fuses the exposures as linear RAW frames, without demosaicing. The darkest sets the scale; each brighter one, with
// less noise, takes over where its weight map allows.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "base/bayer.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "mf/raw_scale.h"
#include "mf/wavelet_denoise.h"
#include "nyxa/HDRFusion/enlarged_rows.h"
#include "nyxa/HDRFusion/single_raw_hdr.h"
#include "nyxa/HDRFusion/tone_choice.h"
#include "nyxa/raw_hdr.h"

namespace nyxe {

namespace {

constexpr int kPreFusedBits = 15;
constexpr int kFusedBits = 18;

struct Layer {
    const cv::Mat& samples;
    float gain; // to the common scale
    float white;
};

// Mixes the brighter frame into the darker one by its weights (0..128, at thumbnail size). A clipped sample only says
// how bright the spot is at least, so there the darker frame counts, unless it shows less: then something has moved.
template <class T> void blend(const Layer& darker, const Layer& brighter, const cv::Mat& weights, cv::Mat& out) {
    const float clipped = 0.99f * brighter.white;
    const float unclipped = 0.94f * brighter.white;
    const int width = out.cols;
    const EnlargedPlane<std::uint8_t> shares(weights, width, out.rows);
    parallel_ranges(out.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch;
        std::vector<float> share(static_cast<std::size_t>(width));
        for (int y = begin; y < end; ++y) {
            shares.row(y, scratch, share.data());
            const auto* dark = darker.samples.ptr<std::uint16_t>(y);
            const auto* bright = brighter.samples.ptr<std::uint16_t>(y);
            T* row = out.ptr<T>(y);
            for (int x = 0; x < width; ++x) {
                const float p = static_cast<float>(dark[x]) * darker.gain;
                const float r = static_cast<float>(bright[x]) * brighter.gain;
                const float mixed = p + share[static_cast<std::size_t>(x)] / 128 * (r - p);
                const float unsure =
                    std::clamp((static_cast<float>(bright[x]) - unclipped) / (clipped - unclipped), 0.0f, 1.0f);
                row[x] = static_cast<T>(static_cast<int>(mixed + unsure * (std::max(p, r) - mixed) + 0.5f));
            }
        }
    });
}

// A lamp that is clipped in green has lost its colour in the other channels too: it comes out white.
void whiten_lamps(cv::Mat& fused, int bayer) {
    constexpr float kWhite = (1 << kFusedBits) - 1;
    constexpr float kColourful = 0.75f * kWhite;
    const int green = bayer_positions(bayer)[kGreenOnRed];
    parallel_rows(fused.rows / 2, 2 * fused.cols, [&](int cell_row) {
        std::int32_t* rows[2] = {fused.ptr<std::int32_t>(2 * cell_row), fused.ptr<std::int32_t>(2 * cell_row + 1)};
        const std::int32_t* greens = rows[green / 2] + green % 2;
        for (int x = 0; x + 1 < fused.cols; x += 2) {
            const float excess = (static_cast<float>(greens[x]) - kColourful) / (kWhite - kColourful);
            if (excess <= 0) continue;
            for (std::int32_t* row : rows)
                for (std::int32_t* sample : {row + x, row + x + 1})
                    *sample += static_cast<std::int32_t>(excess * excess *
                                                         static_cast<float>(std::max(greens[x] - *sample, 0)));
        }
    });
}

float white_of(int bits) { return static_cast<float>(white_level(bits)); }

} // namespace

void RAW_HDR::pre_linear_fusion() {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const float to_15_bits = std::exp2(static_cast<float>(kPreFusedBits - bits));
    scaleRaw(raws[0], raws[0], kPreFusedBits, to_15_bits);
    // Of three exposures the denoiser has had only the middle one.
    const bool noisy = ai_workmode == 0 || (ai_workmode == 1 && fusion_num == 3);
    if (fusion_num != 3) {
        if (noisy) wavelet_denoise_raw(raws[0], eparam.wavelet_threshold, kPreFusedBits);
        return;
    }

    // Lamps would come out double if the darkest exposure, which no ghost search looks at, were not in place.
    const bool too_dark = eparam.lowlow_level > eparam.lowlow_limit || eparam.lowlow_level2 > eparam.lowlow_limit2;
    const bool unaligned = homo_matrix[0][8] == 0;
    if (too_dark || unaligned) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "lowlow frame not fusion");
        ev[0] = ev[1];
        scaleRaw(raws[1], raws[1], kPreFusedBits, to_15_bits);
        return;
    }
    if (noisy) wavelet_denoise_raw(raws[0], eparam.wavelet_threshold, kPreFusedBits);
    const float gain = to_15_bits * std::exp2(ev[0] - ev[1]);
    blend<std::uint16_t>({raws[0], 1, white_of(kPreFusedBits)}, {raws[1], gain, white_of(bits)}, scaled_grays[1],
                         raws[1]);
}

int RAW_HDR::linearfusion_vantoplus(const _tag_RAWImage& merged, cv::Mat& output, int& fusion_failed) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    QV_ASSERT(fusion_num == 2 || fusion_num == 3);
    const auto last = static_cast<std::size_t>(ref_id);
    const cv::Mat reference = as_mat(merged);

    const int ghosts = cv::countNonZero(ghost_mask);
    const double area = static_cast<double>(thumb_w) * thumb_h;
    if (ghosts > 0.2 * area || std::abs(avg_lum[last] - avg_lum[last - 1]) >= 16) {
        reference.copyTo(output);
        if (ghosts > 0.5 * area) fusion_failed = 1;
        return KEL_NYXE_MERGED_NOT_FUSED;
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id]:%d", avg_lum_gray[last]);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "avg_lum_gray[ref_id - 1]:%d", avg_lum_gray[last - 1]);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_area:%d", ghosts);

    const float range = ev[last] - ev[0];
    const float drc = std::max(ref_adrc_gain, 1.0f); // the merge has applied it to the reference alone
    cv::Mat fused(height, width, CV_32SC1);
    blend<std::int32_t>({raws[last - 1], 1 << (kFusedBits - kPreFusedBits), white_of(kPreFusedBits)},
                        {reference, std::exp2(static_cast<float>(kFusedBits - bits) - range) / drc, white_of(bits)},
                        scaled_grays[last], fused);

    whiten_lamps(fused, bayer);

    const ToneChoice tone = choose_tone(
        {thumb_grays[last], ref_total_gain, ref_adrc_gain, ref_lux_index, face_info.face_cnt > 0, face_lum}, eparam);
    Single_Raw_HDR(
        fused, output, bayer, portrait_mask,
        {tone.hdr_bit_offset + range, tone.tone_length, tone.tone_contrast, eparam.curve_highlight, tone.face_gamma},
        bits);
    return KEL_NYXE_OK;
}

} // namespace nyxe
