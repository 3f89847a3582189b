// Judges frames of one exposure by sharpness and brightness before they are merged. The records change places; their
// samples stay where they are.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// For the middle exposures. Moves the frame that shall lead their merge to the front: the sharpest of the first
// `candidates`, unless the face is lit differently there. Returns how many frames, from the front, are as bright as
// it; the others follow them.
int select_frames_in(std::vector<_tag_RAWImage>& frames, int candidates, const DSKMG_Param& param);

// For the frames of the brightest exposure. Moves the sharpest of the first `candidates` to the front and returns where
// it was. Then up to size - `keep` frames whose face is lit differently get the samples of the sharpest of the others.
// Blurred frames are reported and stay as they are: the merges take from them what they still show.
int select_frames_1(std::vector<_tag_RAWImage>& frames, int candidates, int keep, const faceInfo& faces);

} // namespace nyxe
