// One run of the library on a capture.
#pragma once

#include <cstdint>
#include <vector>

#include "capture/capture.h"
#include "night_shot/options.h"
#include "nyxa/run_record.h"

namespace nyxe::tools {

struct Shot {
    int result = 0;
    __tag_rect rect = {};
    std::vector<std::uint16_t> samples; // tight rows
    RunRecord record;
    double milliseconds = 0; // what the camera waits for the picture
};

// Both use up the capture's samples.
Shot shoot_exported(Capture& capture, int camera_state = 3);
Shot shoot_with_engine(Capture& capture, const Options& options);

// The output frame: the format of the capture's frames, with tight rows over `samples`.
OvlxImage output_image(Capture& capture, std::vector<std::uint16_t>& samples);

} // namespace nyxe::tools
