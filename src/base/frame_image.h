// One RAW frame in the two records that describe it: the pipeline's own, and that of the camera and the modules.
#pragma once

#include "base/raw_format.h"
#include "base/records.h"

namespace nyxe {

inline OvlxImage as_image(const _tag_RAWImage& frame) {
    OvlxImage image = {combine_format(frame.depth, frame.bayer), frame.width, frame.height, {}, {frame.step}};
    image.planes[0] = reinterpret_cast<std::uint8_t*>(frame.data);
    return image;
}

// Describes the samples; all else stays as it is by default.
inline _tag_RAWImage as_frame(const OvlxImage& image) {
    _tag_RAWImage frame;
    frame.data = reinterpret_cast<std::uint16_t*>(image.planes[0]);
    frame.width = image.width;
    frame.height = image.height;
    frame.step = image.pitches[0];
    parse_raw_format(image.pixelFormat, frame.depth, frame.bayer);
    return frame;
}

inline View<std::uint16_t> raw_view(const OvlxImage& image) {
    return {reinterpret_cast<std::uint16_t*>(image.planes[0]), image.width, image.height, image.pitches[0]};
}

} // namespace nyxe
