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

// Where large lights, such as windows, stand still (CV_8UC1): clipped in the brighter exposure, and as bright at least
// in the darker one, which knows more about them.
cv::Mat find_still_windows(const AlignedExposure& darker, const AlignedExposure& brighter);

} // namespace nyxe
