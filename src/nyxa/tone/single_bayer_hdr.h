// Gives one ordinary RAW frame the look of fused exposures: what is dark comes out brighter, the rest stays.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// In place, on a 16-bit Bayer frame of `bits` significant bits. `hdr_bit` says how far to go, in stops. The portrait
// mask is 8-bit, of any size, or empty; `face_strength` (0..0.32) keeps more of a face's own light.
void Single_Bayer_HDR(cv::Mat& frame, int bayer, int bits, const cv::Mat& portrait_mask, float hdr_bit,
                      float face_strength);

} // namespace nyxe
