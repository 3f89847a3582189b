// Moves the frames of the darker exposures onto the reference.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"
#include "registration/raw_warp.h"

namespace nyxe {

// How one frame is moved: resample_rawimage, or warp_rawimage_by_grid.
using FrameWarp = void(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY);

// `frames` begins with one frame of each exposure below the reference; their samples are rewritten. `spares` are
// buffers of a frame's size that nobody needs: the moved exposures may take some of them and leave others. Returns the
// moved ones (CV_16UC1).
std::vector<cv::Mat> raw_warp(const std::vector<_tag_RAWImage>& frames, const std::vector<AlignedExposure>& exposures,
                              std::vector<cv::Mat>& spares, FrameWarp& warp = resample_rawimage);

// The part of `area`, in samples of the reference, that all exposures show.
__tag_rect covered_by_all(const std::vector<AlignedExposure>& exposures, __tag_rect area);

} // namespace nyxe
