// Finds where the frames of a burst lie by corners of small pictures.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include <opencv2/core.hpp>

#include "registration/corner_motion.h"
#include "vanto/alignment.h"
#include "vanto/raw_downscale.h"

namespace nyxe::vanto::plain {

class CornerAlignment {
public:
    // Looks at the reference alone.
    CornerAlignment(const Burst& burst, const RawLight& light);

    // A frame that isn't found lies where the reference does.
    Motions align(std::size_t first, std::size_t count) const;

private:
    cv::Mat small_picture(std::size_t frame) const;

    const Burst& burst_;
    RawLight light_;
    int scale_; // of the small pictures
    cv::Mat reference_;
    CornerMotion corners_;
};

using Histogram = std::array<int, 256>;

// Brings a picture to the brightness of the reference, by how many pixels are darker. Both have `pixels`.
std::array<std::uint8_t, 256> BuildHistogramMatchLut(const Histogram& picture, const Histogram& reference, int pixels);

} // namespace nyxe::vanto::plain
