// Moves the frames of the darker exposures onto the reference.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

// `frames` begins with one frame of each exposure below the reference; their samples are rewritten. `spares` are
// buffers of a frame's size that nobody needs: the moved exposures may take some of them and leave others. Returns the
// moved ones (CV_16UC1). The plain method moves blocks by whole Bayer cells.
std::vector<cv::Mat> raw_warp(const std::vector<_tag_RAWImage>& frames, const std::vector<AlignedExposure>& exposures,
                              std::vector<cv::Mat>& spares, Method method = Method::kBest);

// The part of `area`, in samples of the reference, that all exposures show.
__tag_rect covered_by_all(const std::vector<AlignedExposure>& exposures, __tag_rect area);

} // namespace nyxe
