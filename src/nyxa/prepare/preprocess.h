// Turns the frames of a capture into what the later stages work on: a burst to be merged, and one frame of each
// exposure to be fused. All end at 14 bits.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/tuning/tuning.h"

namespace nyxe {

constexpr int kWorkingBits = 14;

struct FrameSet {
    // Darkest exposure first. Entry j leads exposure j, then come frames that nobody needs, then the burst.
    std::vector<_tag_RAWImage> frames;
    std::vector<_tag_RAWImage> mf_frames;  // the burst of the longest exposure; the reference leads it
    std::vector<_tag_RAWImage> hdr_frames; // one of each exposure, the reference last
    // The samples that the reference's picture came from: its own, or those of a middle exposure that joined the burst.
    const std::uint16_t* reference_source = nullptr;
    cv::Mat reference_copy; // the samples of the last of `hdr_frames`: the merge rewrites the frame that it came from
    CaptureTuning tuning;
    float black_doubt = 0; // how far off the black of the burst may typically be, once all gains are applied
    bool at_work = false;  // on the samples; before, `frames` can still be put back as they came
};

// `set.frames` holds the capture. Sets the reference index, the valid rectangle and the lens-shading tables of `param`.
// Returns 2 for a capture that is no bracket: two or three exposures, with two frames or more of the longest. Its
// frames are at 14 bits then too, but the other lists stay empty.
int preprocess(FrameSet& set, DSKMG_Param& param);

// Copies the frame's samples, which somebody else will rewrite, and has the record point at the copy.
void detach(_tag_RAWImage& frame, const cv::Mat& copy);

// The first steps alone, for a burst of one exposure.
void batchConvertRawBits(std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
