// Gives one ordinary RAW frame the look of fused exposures: what is dark comes out brighter, the rest stays.
#pragma once

#include <opencv2/core.hpp>

#include "base/methods.h"

namespace nyxe {

// In place, on a 16-bit Bayer frame of `bits` significant bits. `hdr_bit` says how far to go, in stops. The portrait
// mask is 8-bit, of any size, or empty; `face_strength` (0..0.32) keeps more of a face's own light. The plain way takes
// the frame's white for what it is on a 15-bit scale: frames of fewer bits come out brighter throughout.
void Single_Bayer_HDR(cv::Mat& frame, int bayer, int bits, const cv::Mat& portrait_mask, float hdr_bit,
                      float face_strength, Method method = Method::kBest);

} // namespace nyxe
