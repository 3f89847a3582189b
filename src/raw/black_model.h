// Where black truly lies: black(x, y) = a level for each position of the Bayer cell, which drifts as a sensor gets warm
// + a smooth glow of the electronics beside it + an offset of each column. At high gain a level that is wrong by two
// steps of 1023 turns what is dark in the picture purple or green, and columns show as upright lines.
#pragma once

#include <span>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "raw/block_means.h"

namespace nyxe {

// How much higher black lies than the camera says. What isn't surely there is 0 or empty.
struct BlackModel {
    int moved = 0;   // the most by which a level of the longest exposure is wrong
    float drift = 0; // by how much black typically differs between its frames: no level is known better
    cv::Mat glow;    // by block
    cv::Mat columns; // one row
};

// Finds black where the darker exposures show it, and takes it out of all frames: the levels change what the frames
// report, the others their samples. An even sensor stays as it is. The frames are in the order of their exposure;
// `burst` counts the last ones, which are of the longest. `blocks` are those of the frames, and change with level
// and glow. Where the noise is `cut` off at black, only the columns can be told.
BlackModel mend_black(std::span<_tag_RAWImage> frames, std::span<BlockMeans> blocks, int burst, bool cut = false);

} // namespace nyxe
