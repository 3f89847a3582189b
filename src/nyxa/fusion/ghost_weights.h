// Gives the reference exposure back those parts of a ghost area in which nothing has moved.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Thumbnails of one exposure, CV_8UC1.
struct ExposureThumbnail {
    const cv::Mat& gray;
    const cv::Mat& brightest; // of the three channels
};

// A ghost area is drawn generously, and around a lamp it shows the noisier `darker` exposure. Where both look alike, at
// `gain` between them, the reference's weight (128 = full) rises again; elsewhere it becomes all or nothing, since a
// little of a moved lamp already shows. Returns the new weights.
cv::Mat settle_ghost_weights(const cv::Mat& weights, const cv::Mat& ghosts, const ExposureThumbnail& reference,
                             const ExposureThumbnail& darker, float gain);

} // namespace nyxe
