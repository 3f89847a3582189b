// The frames of one capture with all that the camera says about them: what the simulator makes, what a capture folder
// holds, and what the library is given.
#pragma once

#include <cstdint>
#include <vector>

#include "base/records.h"
#include "nyxe/nyxe.h"

namespace nyxe::tools {

struct CapturedFrame {
    std::vector<std::uint16_t> samples; // rows of Capture::pitch bytes
    float ev = 0;
    _tag_RAWFrameInfo info = {};
};

struct Capture {
    int width = 0;
    int height = 0;
    int pitch = 0; // bytes from row to row
    int depth = 10;
    int bayer = ZBP_RGGB;
    int camera_mode = 544;
    int scene_mode = 0;
    std::vector<__tag_rect> faces;
    int face_rotation = 0;
    std::vector<CapturedFrame> frames;

    // Records over the samples of the frames, which the pipeline changes: keep a copy of the capture to start again.
    std::vector<_tag_RAWImage> records();

    // The same for the exported functions.
    OvlxImage descriptor(int frame);

    _tag_KEL_LenshadingTable lens_shading() const;
};

} // namespace nyxe::tools
