// Judges frames of one exposure by sharpness and brightness before they are merged. The records change places; their
// samples stay where they are.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

enum class FrameChoice {
    kByWaves,    // frames are laid on each other, and their waves compared with their noise
    kByGradients // the one with the most contrast from pixel to pixel leads, and blurred ones become copies of a sharp
                 // one: quick, and merges need not know about blur
};

// For the middle exposures. Moves the frame that shall lead their merge to the front: the sharpest of the first
// `candidates`, unless the face is lit differently there. Returns how many frames, from the front, are as bright as
// it; the others follow them.
int select_frames_in(std::vector<_tag_RAWImage>& frames, int candidates, const DSKMG_Param& param,
                     FrameChoice method = FrameChoice::kByWaves);

// For the frames of the brightest exposure. Moves the sharpest of the first `candidates` to the front and returns where
// it was. Then up to size - `keep` frames whose face is lit differently get the samples of the sharpest of the others.
// So do blurred ones when frames are chosen by gradients. Else they are reported and stay as they are: the merges take
// from them what they still show.
int select_frames_1(std::vector<_tag_RAWImage>& frames, int candidates, int keep, const faceInfo& faces,
                    FrameChoice method = FrameChoice::kByWaves);

} // namespace nyxe
