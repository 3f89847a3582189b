/*
 * Sorts the frames of a capture, leaves out or replaces those that don't fit, evens their samples
 * and splits them into the lists that are merged and fused. `preprocess` runs it all, and the
 * order matters: records are corrected and frames left out first, then samples are rewritten at 14
 * bits, and only then is a reference chosen. Positions are counted from a `Bracket`, which holds
 * only for the list it was measured on, so it is measured again once frames are gone. Several
 * lists hold records of the same frame, which are told apart by their `data` pointer.
 */
#include "nyxa/prepare/preprocess.h"

#include <algorithm>
#include <span>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/prepare/lost_rows.h"
#include "nyxa/prepare/middle_exposure.h"
#include "nyxa/prepare/odd_frames.h"
#include "nyxa/prepare/sensor_faults.h"
#include "nyxa/prepare/wrong_reports.h"
#include "raw/black_levels.h"
#include "raw/exposures.h"
#include "raw/frame_selection.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

// One dark frame, one middle one and four long ones give 3, 4 and 1. With a single exposure,
// `burst` and `middle` are both the number of frames.
struct Bracket {
    int exposures;
    int burst;  // frames of the longest exposure
    int middle; // position of the first frame of the middle exposure
};

// The frames must be sorted by exposure: the last group is taken for the burst.
Bracket measure_bracket(const std::vector<_tag_RAWImage>& frames) {
    const std::vector<int> starts = exposure_groups(frames);
    const int count = static_cast<int>(frames.size());
    return {static_cast<int>(starts.size()), count - starts.back(), starts.size() > 1 ? starts[1] : count};
}

bool can_be_fused(const Bracket& bracket) {
    return bracket.burst >= 2 && (bracket.exposures == 2 || bracket.exposures == 3);
}

// Frames that would spoil all that is measured: the others do without them. Where too few are left, the longest of
// these stands in for them. Returns how many are spoilt.
int leave_out(std::vector<_tag_RAWImage>& frames, std::vector<bool> spoilt) {
    // Reads `spoilt` anew at each call, so a frame whose mark was cleared counts as good again.
    const auto others = [&] {
        std::vector<_tag_RAWImage> good;
        for (std::size_t i = 0; i < frames.size(); ++i)
            if (!spoilt[i]) good.push_back(frames[i]);
        return good;
    };
    std::vector<_tag_RAWImage> good = others();
    const auto count = static_cast<int>(frames.size() - good.size());
    // At least one frame must be good. This is a copy, as `good` is built again in the loop.
    const _tag_RAWImage longest = good.back();
    // Goes from the longest exposure down and stops as soon as the rest is a bracket. If one of
    // two burst frames is spoilt, the burst would be down to 1, so the spoilt one is made from the
    // other and stays. It still counts in the number returned, which was taken before.
    for (std::size_t i = frames.size(); i-- > 0 && !can_be_fused(measure_bracket(good));) {
        if (!spoilt[i]) continue;
        make_from_whole(frames[i], longest);
        spoilt[i] = false;
        good = others();
    }
    frames = std::move(good);
    return count;
}

void leave_out_torn_frames(std::vector<_tag_RAWImage>& frames) {
    std::vector<bool> torn;
    for (const _tag_RAWImage& frame : frames) torn.push_back(has_lost_rows(frame));
    // The distance from the end is the number of torn frames after the last whole one. If it
    // reaches the size of the burst, no whole frame of the longest exposure is left to stand in,
    // so rows are filled instead and no frame is left out.
    const auto whole = std::find(torn.rbegin(), torn.rend(), false);
    const bool none_of_burst = whole == torn.rend() || whole - torn.rbegin() >= measure_bracket(frames).burst;
    if (none_of_burst)
        for (const _tag_RAWImage& frame : frames) fill_lost_rows(frame, frames);
    else if (const int count = leave_out(frames, torn))
        logPrint(PRAX_qv::kInfo, "%d frames have lost rows, and are left out", count);
}

void leave_out_odd_frames(std::vector<_tag_RAWImage>& frames) {
    if (const int count = leave_out(frames, find_odd_frames(frames)))
        PRAX_qv::notice("%d frames show something else than the others, and are left out", count);
}

// The burst stands in for a darker exposure of something else, where the others don't do without it.
void leave_out_odd_exposures(std::vector<_tag_RAWImage>& frames) {
    const _tag_RAWImage longest = frames.back();
    // Starts right before the burst, at 1 for six frames with a burst of four. Going down, an
    // erased frame shifts only those that were looked at already.
    for (int i = static_cast<int>(frames.size()) - measure_bracket(frames).burst - 1; i >= 0; --i) {
        const _tag_RAWImage& darker = frames[static_cast<std::size_t>(i)];
        if (!has_other_lights(darker, longest)) continue;
        PRAX_qv::notice("an exposure of %.1f stops shows something else", darker.ev);
        std::vector<_tag_RAWImage> others = frames;
        others.erase(others.begin() + i);
        // Of three exposures one may go; of two, both are needed, so the darker one is made from
        // the burst. `darker` refers into `frames` and must not be used once the list is replaced.
        if (can_be_fused(measure_bracket(others)))
            frames = std::move(others);
        else
            make_from_whole(darker, longest);
    }
}

// Darkest first. Frames that are no bracket as reported may be one as they are.
void sort_frames(std::vector<_tag_RAWImage>& frames) {
    // Shutters come first, because the black levels are then judged by the share of light that
    // follows from them.
    correct_shutters(frames);
    correct_black_levels(frames);
    // Keeps the order of capture with the corrections made so far. It replaces the sorted list
    // only if a report was wrong, and is sorted anew then, since exposures have changed.
    std::vector<_tag_RAWImage> captured = frames;
    sort_by_exposure(frames);
    if (can_be_fused(measure_bracket(frames)) || !correct_reports(captured, frames)) return;
    frames = std::move(captured);
    sort_by_exposure(frames);
}

// Only tells whether the capture is a bracket. `preprocess` goes on after a bad one until its
// samples and black levels are at 14 bits, and returns the error then.
int check_input_exposure_setting(const Bracket& bracket) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    logPrint(PRAX_qv::kInfo, "mf_denoise frames=%d,raw_hdr_fusion frames=%d", bracket.burst, bracket.exposures);
    const bool good = can_be_fused(bracket);
    if (!good)
        QV_REPORT_ERROR(
            "Bad argument",
            "incorrect input array setting! %d exposures, %d frames of the brightest: it takes 2 or 3 exposures "
            "and at least 2 frames of the brightest",
            bracket.exposures, bracket.burst);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return good ? KEL_NYXE_OK : KEL_NYXE_ERR_INVALID_PARAM;
}

// Faces outside the frame cannot be measured.
void check_faces(faceInfo& faces, const _tag_RAWImage& frame) {
    for (int i = 0; i < faces.face_cnt; ++i) {
        const __tag_rect& face = faces.rects[i];
        // One face that sticks out drops all of them, and the zero ends the loop too. A face may
        // touch the right or lower edge.
        if (face.left < 0 || face.top < 0 || face.right > frame.width || face.bottom > frame.height) faces.face_cnt = 0;
    }
}

// Without a lens-shading grid the camera has applied the digital gain already: all gain counts as the sensor's.
void take_over_gains(std::vector<_tag_RAWImage>& frames) {
    for (_tag_RAWImage& frame : frames) {
        frame.sensorGain = frame.totalGain;
        frame.ispGain = 1;
    }
}

void adjust_lsc_table(_tag_KEL_LenshadingTable& grid, float strength) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const int all = grid.enable_lsc ? grid.lsc_w * grid.lsc_h : 0;
    // The size comes with the grid, so it is held to what the table has room for. A grid that is
    // switched off has no points to change.
    const int points = std::clamp(all, 0, _tag_KEL_LenshadingTable::kMaxPoints);
    // Draws each gain towards 1: at strength 0.5 a gain of 2 becomes 1.5, at 1 it stays, at 0 no
    // correction is left.
    for (auto& table : grid.table)
        std::for_each_n(table, points, [=](float& gain) { gain = 1 - strength + strength * gain; });
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

// What is known of a sensor's black holds, whatever the level: only the tuned offsets lower it, and that for the whole
// burst, since merges take one level for all of their frames.
void adjust_blacklevel(std::span<_tag_RAWImage> burst, const CaptureTuning& tuning) {
    if (tuning.black_level_rule == 0) return;
    logPrint(PRAX_qv::kInfo, "function adjust_blacklevel_%d in", tuning.black_level_rule);
    // The pattern of the first frame is used for the whole burst.
    const std::array<int, 4> channels = bayer_channels(burst[0].bayer);
    for (_tag_RAWImage& frame : burst)
        for (std::size_t position = 0; position < 4; ++position) {
            const bool is_green = channels[position] == kGreenOnRed || channels[position] == kGreenOnBlue;
            // Signed, since an offset may be larger than the level: 5 less 8 would wrap around as
            // unsigned, but ends at 0 here.
            const int level = static_cast<int>(frame.black_level[position]) -
                              (is_green ? tuning.green_bl_offset : tuning.red_blue_bl_offset);
            frame.black_level[position] = static_cast<std::uint32_t>(std::max(level, 0));
        }
    logPrint(PRAX_qv::kInfo, "function adjust_blacklevel_%d out", tuning.black_level_rule);
}

FrameChoice frame_choice(const DSKMG_Param& param) {
    return param.methods.frame_choice == Method::kPlain ? FrameChoice::kByGradients : FrameChoice::kByWaves;
}

// Moves the leader of the middle exposure to position 1 and lets a brightened copy of it join the burst. Returns
// whether it did.
bool arrange_middle_exposure(std::vector<_tag_RAWImage>& frames, const Bracket& bracket, DSKMG_Param& param) {
    if (bracket.exposures != 3) return false;
    const auto first = frames.begin() + bracket.middle;
    const auto burst = frames.end() - bracket.burst;
    bool joined = false;
    // A single middle frame has nothing to be merged with. Otherwise the merge works on a list of
    // its own, which is put back in the same places; a copy that joins takes the last of them,
    // right before the burst.
    if (burst - first >= 2) {
        std::vector<_tag_RAWImage> middle(first, burst);
        joined = merge_middle_exposure(middle, *burst, frames.back(), param, frame_choice(param));
        std::copy(middle.begin(), middle.end(), first);
    }
    // With two dark frames, D D M M B B becomes D M D M B B, so that entry 1 leads the middle
    // exposure. Nothing from the second middle frame on is moved.
    std::rotate(frames.begin() + 1, first, first + 1);
    return joined;
}

// Puts the sharpest frame of the burst first.
void choose_reference(std::vector<_tag_RAWImage>& burst, const CaptureTuning& tuning, const DSKMG_Param& param) {
    constexpr int kLeastKept = 3;
    const int count = static_cast<int>(burst.size());
    const int candidates = std::min(count, tuning.max_mf_frames);
    // Eight frames with a margin of 2 keep six, four keep three rather than two, and a burst of
    // two keeps both.
    const int keep = std::min(count, std::max(count - tuning.frame_margin, kLeastKept));
    select_frames_1(burst, candidates, keep, param.faceInfo, frame_choice(param));
    logPrint(PRAX_qv::kDebug, "valid_mf_frames=%d", count);
}

} // namespace

void detach(_tag_RAWImage& frame, const cv::Mat& copy) {
    // The samples must be copied before the record is changed, while its view still shows the old
    // ones.
    copy_plane(frame.view(), view_of<std::uint16_t>(copy));
    frame = with_samples(frame, copy);
}

void batchConvertRawBits(std::vector<_tag_RAWImage>& frames) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    for (_tag_RAWImage& frame : frames) {
        cv::Mat samples = as_mat(frame);
        ConvertRawToCertainBit(samples, samples, frame.depth, kWorkingBits);
        const int shift = kWorkingBits - frame.depth;
        // From 10 bits the shift is 4, and a level of 64 becomes 1024; from 16 bits it is -2, and
        // the level is divided by 4. The depth is set last, as both the samples and the shift
        // depend on the old one.
        for (std::uint32_t& level : frame.black_level) level = shift >= 0 ? level << shift : level >> -shift;
        frame.depth = kWorkingBits;
    }
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

int preprocess(FrameSet& set, DSKMG_Param& param) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    std::vector<_tag_RAWImage>& frames = set.frames;
    param.out_rect = {0, 0, frames[0].width, frames[0].height};
    sort_frames(frames);
    // Taken before any frame is left out: the reference index counts places in the whole burst.
    const std::vector<_tag_RAWImage> burst_order(frames.end() - measure_bracket(frames).burst, frames.end());
    leave_out_torn_frames(frames);
    leave_out_odd_frames(frames);
    leave_out_odd_exposures(frames);
    const Bracket bracket = measure_bracket(frames);
    const int result = check_input_exposure_setting(bracket);

    if (!param.lensShading.enable_lsc) take_over_gains(frames);
    check_faces(param.faceInfo, frames[0]);
    set.tuning = config_ny_param(param, frames);
    if (set.tuning.ignore_digital_gain != 0)
        for (_tag_RAWImage& frame : frames) frame.ispGain = 1;
    // Must be worked out before the conversion sets the depth to 14. Samples of 10 bits lie 16
    // apart afterwards.
    const int step = 1 << (kWorkingBits - frames[0].depth);
    set.at_work = true;
    batchConvertRawBits(frames);
    const auto burst = frames.end() - bracket.burst;
    share_black_levels({burst, frames.end()});
    if (bracket.exposures == 3) share_black_levels({frames.begin() + bracket.middle, burst});
    adjust_lsc_table(param.lensShading, set.tuning.lsc_strength);
    if (result == KEL_NYXE_OK) {
        const _tag_RAWImage& last = frames.back();
        // The drift is in samples of the longest exposure, so it grows by the gains of the last
        // frame, with the largest of the white balance.
        const float gain = usable_gain(last.ispGain) * std::max(last.adrc_gain, 1.0f);
        set.black_doubt =
            mend_sensor_faults(frames, bracket.burst, step) * gain * usable_gain(std::ranges::max(last.awb_gain));
    }
    adjust_blacklevel({burst, frames.end()}, set.tuning);
    if (result != KEL_NYXE_OK) return result;

    const bool joined = arrange_middle_exposure(frames, bracket, param);
    // `joined` counts as one: a burst of four then starts one place earlier and has five frames,
    // led by the brightened copy. That one is the reference already, so none is chosen by
    // sharpness.
    set.mf_frames.assign(frames.end() - bracket.burst - joined, frames.end());
    if (!joined) choose_reference(set.mf_frames, set.tuning, param);
    set.reference_source = joined ? frames[1].data : set.mf_frames[0].data;
    const auto is_reference = [&](const _tag_RAWImage& frame) { return frame.data == set.reference_source; };
    const auto place = std::ranges::find_if(burst_order, is_reference);
    // The first frame of the sorted burst has index 2, the third 4. A reference from the middle
    // exposure is not found there and gets 2 as well.
    param.ref_idx = place == burst_order.end() ? 2 : static_cast<int>(place - burst_order.begin()) + 2;
    logPrint(PRAX_qv::kDebug, "pDskaram->ref_idx=%d", param.ref_idx);

    std::vector<_tag_RAWImage> exposures(frames.begin(), frames.begin() + bracket.exposures);
    // With three exposures this place may hold a spare dark or middle frame; the reference takes
    // it in any case.
    exposures.back() = set.mf_frames[0];
    set.hdr_frames = std::move(exposures); // whole or not at all: its last frame is what a failed run shows
    set.reference_copy = spare_mat(frames[0].height, frames[0].width, CV_16UC1);
    // Only the record in `hdr_frames` moves to the copy; `mf_frames` keeps the samples that get
    // rewritten.
    detach(set.hdr_frames.back(), set.reference_copy);
    logPrint(PRAX_qv::kInfo, "%s return error code=%d", __func__, KEL_NYXE_OK);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return KEL_NYXE_OK;
}

} // namespace nyxe
