// Where the people of the scene are.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Fills `mask` with 0..255, soft at the edges, for BGR thumbnails of the scene, all of one size and developed in
// different ways: in each the network may miss people whom it finds in another. After a failure, whose code it returns,
// the mask is as before.
int get_portrait_mask(const std::vector<cv::Mat>& thumbs, const faceInfo& faces, cv::Mat& mask);

} // namespace nyxe
