// Runs any of the merges as the pipeline does, and judges the picture against the truth.
#pragma once

#include <string>

#include "base/bayer.h"
#include "base/mat.h"
#include "nyxa/engine_state.h"
#include "nyxa/merge/merge.h"
#include "raw/lens_shading.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

namespace nyxe {

// Keeps one engine alive across calls, so that a test can run several modes with the same object.
// A call merges a copy of the capture, reads the result from the last frame record and scores it
// against the truth if the merge succeeded.
class EveryMerge {
public:
    struct Merged {
        int result = -1;
        cv::Mat samples; // CV_16UC1, black at 0
        double mean = 0; // above black, with the noise below it
        __tag_rect area = {};
        sim::PictureScore score;
    };

    Method method = Method::kBest;

    EveryMerge() { engine_.use_plexo = plexo_initialize(&engine_.plexo, 0) == KEL_NYXE_OK; }
    // The destructor uninitializes plexo; a copy would do so a second time.
    EveryMerge(const EveryMerge&) = delete;
    EveryMerge& operator=(const EveryMerge&) = delete;
    ~EveryMerge() { plexo_uninitialize(&engine_.plexo); }

    Merged operator()(MergeMode mode, const sim::SimulatedCapture& capture, int reference = 0) {
        const auto first = static_cast<std::size_t>(reference);
        tools::Capture work = capture;
        std::vector<_tag_RAWImage> frames = work.records();
        // The reference goes first, so the gains below take its Bayer order and white balance.
        std::swap(frames[0], frames[first]);
        cv::Mat gains(capture.height, capture.width, CV_16UC1);
        lsc_resize(work.lens_shading(), gains, frames[0].bayer, frames[0].awb_gain);
        DSKMG_Param param;
        param.methods.merge = method;
        param.lensShading = work.lens_shading();
        param.out_rect = {0, 0, capture.width, capture.height};
        effect_param tuning;
        tuning.csvar = 2.25f;
        tuning.vanto_strength = 33;
        Merged merged;
        MergeJob job = {engine_, frames, gains, param, tuning};
        merged.result = multi_frames_denoise(job, mode);
        merged.samples = as_mat(frames.back()) - kMergedBlack;
        // Taken before black is subtracted: the unsigned subtraction above stops at 0, which would
        // cut off the noise below black and lift the mean of a dark picture.
        merged.mean = cv::mean(as_mat(frames.back()))[0] - kMergedBlack;
        merged.area = param.out_rect;
        if (merged.result != KEL_NYXE_OK) return merged;
        // The merge was given the records of `work`, which are also swapped. A fresh copy yields
        // the reference as it was taken, at its own index.
        tools::Capture untouched = capture;
        const _tag_RAWImage single = untouched.records()[first];
        merged.score =
            sim::score({view_of<std::uint16_t>(merged.samples), 0, bayer_spread(single.awb_gain, single.bayer)},
                       sim::picture(single), capture.truth(reference), &merged.area);
        return merged;
    }

private:
    Engine engine_;
};

} // namespace nyxe
