// Shows faces in the tone stage of merged bursts as bright as shadows get.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "nyxe/nyxe.h"
#include "vanto/frame_noise.h"

namespace nyxe::vanto {

// How much of a face each 2 x 2 cell of the frame is, 0..255 (CV_8UC1), softly along the edges of the picture. `faces`
// are in frame coordinates.
cv::Mat find_faces(View<const std::uint16_t> frame, const RawLayout& layout, const std::vector<__tag_rect>& faces);

// Takes `fused` toward `bright` there. Both are CV_16SC1 and have a pixel for each cell.
void emphasise_faces(cv::Mat& fused, const cv::Mat& bright, const cv::Mat& faces);

} // namespace nyxe::vanto
