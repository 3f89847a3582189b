// Where something bright has moved, the picture shows a darker exposure alone: this rids it of its flaws there.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// Takes the purple fringes and the uneven greens out of such places. `darker` are the aligned 14-bit frames below the
// reference, `bright_ghosts` is a thumbnail, `work` a frame of scratch.
void mend_bright_ghosts(std::vector<cv::Mat>& darker, const cv::Mat& bright_ghosts, int bayer,
                        const effect_param& tuning, cv::Mat& work);

} // namespace nyxe
