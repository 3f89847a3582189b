// One exposure bracket of a scene, aligned and ready to be fused, without the burst around it.
#pragma once

#include <vector>

#include "base/mat.h"
#include "nyxa/raw_hdr.h"
#include "nyxa/tuning/tuning.h"
#include "raw/lens_shading.h"
#include "raw/raw_scale.h"
#include "simulator/capture.h"

namespace nyxe::test {

// A steady hand, and as little noise as after the merge.
inline sim::CaptureSettings steady_bracket(std::vector<sim::Exposure> exposures = {{-4}, {-2}, {}}) {
    sim::CaptureSettings settings;
    settings.exposures = std::move(exposures);
    settings.shake = 0;
    settings.turn = 0;
    settings.noise = 0.1f;
    return settings;
}

class Bracket {
public:
    Bracket(const sim::Scene& scene, const sim::CaptureSettings& settings)
        : capture_(scene, settings), frames_(capture_.records()) {
        cv::Mat gain_map(capture_.height, capture_.width, CV_16UC1);
        lsc_resize(capture_.lens_shading(), gain_map, capture_.bayer, frames_[0].awb_gain);
        for (_tag_RAWImage& frame : frames_) {
            cv::Mat samples = as_mat(frame);
            ConvertRawToCertainBit(samples, samples, frame.depth, kBits);
            for (std::uint32_t& black : frame.black_level) black <<= kBits - frame.depth;
            frame.depth = kBits;
            apply_lsc_digitalgain(frame, gain_map);
        }
        DSKMG_Param param;
        param.camerastate = 3;
        param.cameramode = 544;
        tuning_ = config_ny_param(param, frames_);
    }

    // Leaves the exposures ready for pre_linear_fusion. Valid once, since the operations change the samples.
    RAW_HDR align() {
        RAW_HDR hdr(frames_, static_cast<int>(frames_.size()), 1, 0, {}, tuning_);
        int skip_fusion = 0;
        __tag_rect rect = {0, 0, capture_.width, capture_.height};
        hdr.get_warp_matrix(skip_fusion);
        hdr.deghost_hardmask(tuning_);
        hdr.raw_warp(frames_, {reference()}, rect, tuning_);
        return hdr;
    }

    // The finished picture: 14 bits, white-balanced.
    cv::Mat fuse() {
        RAW_HDR hdr = align();
        cv::Mat picture(capture_.height, capture_.width, CV_16UC1);
        int fusion_failed = 0;
        hdr.pre_linear_fusion();
        result = hdr.linearfusion_vantoplus(reference(), picture, fusion_failed);
        return picture;
    }

    const _tag_RAWImage& reference() const { return frames_.back(); }

    static constexpr int kBits = 14;
    int result = -1;

private:
    sim::SimulatedCapture capture_;
    std::vector<_tag_RAWImage> frames_;
    effect_param tuning_;
};

} // namespace nyxe::test
