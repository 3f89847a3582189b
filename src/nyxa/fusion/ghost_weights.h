// Gives the reference exposure back those parts of a ghost area in which nothing has moved.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

// A ghost area is drawn generously, and around a lamp it shows the noisier `darker` exposure. Where both look alike,
// but for their brightness, the reference's weight (128 = full) rises again; elsewhere it becomes all or nothing, since
// a little of a moved lamp already shows. Returns the new weights.
cv::Mat settle_ghost_weights(const cv::Mat& weights, const cv::Mat& ghosts, const AlignedExposure& reference,
                             const AlignedExposure& darker);

} // namespace nyxe
