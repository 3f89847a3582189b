// The two blends of the pipeline: several exposures of one scene become one picture. Both mix scale by scale
// (pyramid_blend.h) and keep the coarse levels within range; they differ in how they treat faces and dark areas.
//
// Images and weights are CV_16SC1 of one size with `gray_bit` significant bits, the weights of a pixel sum to full
// scale. The face mask is 8-bit, of any size, or empty. The result is CV_16SC1, within 0..2^gray_bit - 1.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/methods.h"

namespace nyxe {

// For virtual exposures that were made from one frame. Of four exposures the third says how bright a face should be;
// `face_strength` (0..0.32) adds to its share. The plain way limits the detail of a transition wholly or not at all, as
// the second blend does without an offset.
cv::Mat Laplacianblending(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights,
                          const cv::Mat& face_mask, int gray_bit, float face_strength, Method method = Method::kBest);

// For real exposures and for the tone-mapping of a linear frame. `centre` is the 8-bit brightness from which on pixels
// take the full compression of their level. Very dark areas keep the picture of the exposure with index 3.
// `base_offset` (CV_16SC1 of the images' size, or empty) is added to the coarsest scale, which then stays fine enough
// to tell the areas of the picture apart.
cv::Mat Laplacianblending_1(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights,
                            const cv::Mat& face_mask, int gray_bit, int centre, const cv::Mat& base_offset = {});

} // namespace nyxe
