// The frames of the middle exposure of a capture that has several of them.
#pragma once

#include <vector>

#include "base/records.h"
#include "raw/frame_selection.h"

namespace nyxe {

// Merges them (two or more) into the one that leads from now on. When the sensor saw nearly as much light as for
// `burst_first`, the first frame of the brightest exposure, the last one also becomes a further frame of the burst:
// a brightened copy of the leader. Returns whether it did.
bool merge_middle_exposure(std::vector<_tag_RAWImage>& middle, const _tag_RAWImage& burst_first,
                           const _tag_RAWImage& burst_last, DSKMG_Param& param, FrameChoice choice);

} // namespace nyxe
