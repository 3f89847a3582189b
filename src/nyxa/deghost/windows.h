// Large lights that stand still, such as windows: the longest exposure clips them, a darker one knows how they look.
// But who walks past them hides another part of them in every frame.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

// Where the reference shows a window and a darker exposure something in front of it, the frame of that exposure
// (`darker`, moved onto the reference) and its thumbnails get the light of the window around it. `ghosts` (a thumbnail)
// forgets the windows then.
void uncover_windows(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures,
                     const _tag_RAWImage& reference, cv::Mat& ghosts);

} // namespace nyxe
