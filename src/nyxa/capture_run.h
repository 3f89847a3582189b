// One run of the pipeline: from the frames of a capture to the picture.
//
// The burst of the longest exposure is merged into its sharpest frame, the reference. The darker exposures are aligned
// to it and, where they can show, fused with it, so that lamps and windows keep their shape; a tone curve makes the
// picture. The denoiser takes longest, so it always has work. It has frames that the stages beside it leave alone:
//
//   hdr_frames                           copies of the reference and of the next darker exposure, of which thumbnails,
//                                        homographies and ghost masks are made
//   frames of the next darker exposure   receives what the denoiser makes of that copy, from before the merge until it
//                                        is warped; then fused
//   output plane                         holds that copy, and receives the picture in the end
//   last of mf_frames                    receives the merge and keeps it with its noise for the back-fill;
//                                        then the sharpened picture, which is fused
//   mf_frames[0]                         receives what the denoiser makes of the merge
//   others of mf_frames                  scratch after the merge
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/mat.h"
#include "base/records.h"
#include "nyxa/engine_state.h"
#include "nyxa/fusion/linear_fusion.h"
#include "nyxa/merge/merge.h"
#include "nyxa/prepare/preprocess.h"
#include "nyxa/run_record.h"

namespace nyxe {

struct Progress {
    KEL_NYXE_ProgressCallback callback; // never null
    void* parameter;
};

class CaptureRun {
public:
    // `frames` are in capture order.
    CaptureRun(Engine& engine, std::vector<_tag_RAWImage> frames, DSKMG_Param& param, OvlxImage& output,
               Progress progress);
    ~CaptureRun();
    CaptureRun(const CaptureRun&) = delete;
    CaptureRun& operator=(const CaptureRun&) = delete;

    // Returns 0; 14 for a picture without the darker exposures; 6 when cancelled; or the code of the stage that failed.
    // Then the picture is the corrected reference, wherever one could be made. It is white-balanced and has 14 bits.
    int run();

    // Merges the frames, which are of one exposure, and does nothing more.
    int merge_alone();

    bool wrote_output() const { return wrote_output_; }
    const _tag_RAWImage& reference() const { return set_.hdr_frames.back(); }

private:
    int run_stages();
    bool has_single_frame();

    // The stages, in their order.
    int preprocess_frames();
    void correct_exposures();
    int merge(std::function<void()> ready = {}); // calls it as soon as the merged frame is there
    void align();                                // may run beside the merge
    void move_darker();
    // All exposures are fused demosaiced and show everywhere: the fusion then does the work of some stages before it.
    bool fuses_at_once() const { return param_.methods.demosaiced && set_.tuning.one_exposure == 0; }
    bool has_faces() const { return param_.faceInfo.face_cnt > 0; }
    void find_people_and_prepare();
    void prepare_darker();
    void take_back_merged();
    void sharpen();
    int fuse();
    FusionResult fuse_into_output(const _tag_RAWImage& shown);
    void denoise_picture();

    // The denoiser beside them makes `frame` of `noisy`, which is there already, and then gets some of its noise back.
    void lend(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, View<const std::uint8_t> shown = {},
              float gain = 1);
    void take_back(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, int denoise_intensity);
    void lend_darker(); // the exposure next to the reference, where it can show
    void take_back_darker();
    void wait_for_denoiser(const _tag_RAWImage& frame);

    // Takes away the clouds and colour noise that it has left, and gives back the patterns that it took.
    void correct_denoised(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) const;

    void make_gain_map();
    bool gpu_merges() const { return choose_merges(engine_, param_, set_.tuning)[0] == MergeMode::kPlexo; }

    // Asks the caller, and remembers when the run shall end.
    std::int64_t ask(std::int64_t done, std::int64_t all);
    bool stopped() { return ask(0, 0) == KEL_NYXE_ERR_CANCELLED; }
    bool ask_caller(int point);    // true when it shall
    static void passed(int point); // a marker in the log
    int end_with(const _tag_RAWImage& frame, Ending ending, int result);
    int end_with_single_frame(Ending ending, int result);
    int fall_back(int result);
    _tag_RAWImage& merged() { return set_.mf_frames[0]; }
    cv::Mat output_samples() const;
    _tag_RAWImage output_frame() const { return with_samples(reference(), output_samples()); }
    _tag_RAWImage noisy_merged() const {
        return with_black(with_samples(reference(), as_mat(set_.mf_frames.back())), kMergedBlack);
    }

    template <class Stage> auto timed(const char* name, Stage&& stage);

    Engine& engine_;
    DSKMG_Param& param_;
    OvlxImage& output_;
    Progress progress_;
    const std::vector<_tag_RAWImage> captured_; // the frames in capture order, as they came
    FrameSet set_;
    cv::Mat gain_map_;
    // Where the darker exposures can show; empty when they hardly can. The denoiser may still look at them when a stage
    // has failed.
    cv::Mat highlights_;
    std::optional<AlignedBracket> bracket_; // nothing in a run that was cancelled
    std::vector<cv::Mat> moved_;            // the darker exposures, in place; empty while nothing needs them
    DarkerExposures darker_;                // likewise, and when all exposures are fused at once
    bool corrected_ = false;                // the exposures have no black level and lens shading any more
    int prepared_ = KEL_NYXE_OK;            // how preprocess_frames() ended
    const char* at_risk_ = "preprocess";    // the stage that the log names when a single frame has to do; or none
    int aligned_ = KEL_NYXE_OK;             // how align() ended
    std::atomic<bool> cancelled_ = false;
    bool wrote_output_ = false;
    RunRecord record_;
};

} // namespace nyxe
