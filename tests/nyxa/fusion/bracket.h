// One exposure bracket of a scene, aligned and ready to be fused, without the burst around it.
#pragma once

#include <vector>

#include "base/mat.h"
#include "nyxa/align/warp_exposures.h"
#include "nyxa/deghost/bright_ghosts.h"
#include "nyxa/fusion/linear_fusion.h"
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

// A capture between the stages of the pipeline.
struct Exposures {
    AlignedBracket bracket;
    std::vector<cv::Mat> darker; // the frames below the reference
};

// The constructor simulates the capture, brings its frames to 14 bits, corrects the lens shading
// and derives the tuning from the result. After that, align is called once, and its result goes to
// prepare or fuse. Exposures must be listed with the darkest first and the reference last, since
// frames are picked by position.
class Bracket {
public:
    Bracket(const sim::Scene& scene, const sim::CaptureSettings& settings, int camera_mode = 544)
        : capture_(scene, settings), frames_(capture_.records()),
          noisy_(settings.noise > 0 && settings.exposures.size() > 2) {
        cv::Mat gain_map(capture_.height, capture_.width, CV_16UC1);
        lsc_resize(capture_.lens_shading(), gain_map, capture_.bayer, frames_[0].awb_gain);
        for (_tag_RAWImage& frame : frames_) {
            cv::Mat samples = as_mat(frame);
            ConvertRawToCertainBit(samples, samples, frame.depth, kBits);
            // Black levels must grow with the samples: 64 in 10 bits becomes 64 << 4 = 1024. This
            // has to happen before depth is overwritten, or the shift would be zero.
            for (std::uint32_t& black : frame.black_level) black <<= kBits - frame.depth;
            frame.depth = kBits;
            apply_lsc_digitalgain(frame, gain_map);
        }
        DSKMG_Param param;
        param.camerastate = 3;
        param.cameramode = camera_mode;
        tuning_ = config_ny_param(param, frames_);
    }

    // Valid once, since it changes the samples.
    Exposures align() {
        Exposures aligned;
        aligned.bracket.exposures = get_warp_matrix(frames_, tuning_);
        aligned.bracket.masks = calc_ghost_area(aligned.bracket.exposures, tuning_, reference().totalGain);
        std::vector<cv::Mat> spares;
        // Calming comes after the matrices and masks have been computed, but before raw_warp, so
        // that the warped frames are made from the calmed samples. The default bracket takes this
        // step, having noise of 0.1 and three exposures.
        if (noisy_) calm_darkest(frames_[0], tuning_);
        aligned.darker = raw_warp(frames_, aligned.bracket.exposures, spares);
        // Needs raw_warp to have run, which fills spares.
        mend_bright_ghosts(aligned.darker, aligned.bracket.masks.bright_ghosts, capture_.bayer, tuning_, spares[0]);
        return aligned;
    }

    // The finished picture: 14 bits, white-balanced.
    cv::Mat fuse() { return fuse(align(), reference()); }

    // Taking the merged frame separately lets a test fuse against something other than the
    // reference. Each call overwrites result, and the picture is returned whatever the outcome, so
    // check result before judging it.
    cv::Mat fuse(const Exposures& aligned, const _tag_RAWImage& merged) {
        cv::Mat picture(capture_.height, capture_.width, CV_16UC1);
        const DarkerExposures darker = prepare(aligned);
        cv::Mat fused;
        result = linearfusion_vantoplus(aligned.bracket, darker, merged, tuning_, methods, fused, picture);
        return picture;
    }

    // The const on aligned protects the cv::Mat headers, not the pixels they point to.
    DarkerExposures prepare(const Exposures& aligned) const {
        prepare_darkest(aligned.bracket, aligned.darker, reference().depth, tuning_);
        return pre_linear_fusion(aligned.bracket, aligned.darker, reference(), tuning_, methods.fusion);
    }

    const _tag_RAWImage& reference() const { return frames_.back(); }
    const effect_param& tuning() const { return tuning_; }

    static constexpr int kBits = 14;
    Methods methods;
    FusionResult result = FusionResult::kNotFused;

private:
    // Must stay declared before frames_, which is initialised from its records.
    sim::SimulatedCapture capture_;
    std::vector<_tag_RAWImage> frames_;
    bool noisy_; // the darkest exposure, which no denoiser has seen
    effect_param tuning_;
};

} // namespace nyxe::test
