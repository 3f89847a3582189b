// Large lights that stand still, such as windows: the longest exposure clips them, a darker one knows how they look.
// But who walks past them hides another part of them in every frame.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

// Where the thumbnail of an exposure that lies so many stops below another one shows at least this share of its white.
cv::Mat as_bright_as_white(const cv::Mat& thumbnail, float stops_below, float share);

// Where they are (CV_8UC1): clipped in the brighter exposure, and as bright at least in the darker one.
cv::Mat find_still_windows(const AlignedExposure& darker, const AlignedExposure& brighter);

// Where the reference shows a window and a darker exposure something in front of it, the frame of that exposure
// (`darker`, moved onto the reference) and its thumbnails get the light of the window around it.
void uncover_windows(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures,
                     const _tag_RAWImage& reference);

} // namespace nyxe
