// People who pass take parts of the picture along, sometimes most of what it shows clearly. Then several motions are in
// it, and only one is the camera's.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"

namespace nyxe::registration {

// Where a frame lies, as far as it is known before anything is measured exactly.
struct Start {
    Homography camera = kIdentity; // between images of level 0, exact to about a pixel of the overview
    cv::Mat others; // CV_32FC1, of the overview: how little remains of each pixel's difference when it goes
                    // another way than the camera; empty when there is none
};

// What speaks for a way to be the camera's, as logarithms.
struct Signs {
    cv::Mat places;   // CV_32FC1: how much of what each part of the picture tells goes this way and no other
    double still = 0; // that this is much, and what seldom moves
    double hand = 0;  // that a hand moves the picture so far
};

// One of the motions that a frame shows.
struct Way {
    Homography map;     // from the reference, as that of a start
    cv::Mat difference; // CV_32FC1, of the overview: what remains around each pixel when all goes this way
    Signs signs;
};
using Ways = std::vector<Way>;

// `reference` and `frame` are of the overview, on which the maps lead from one to the other. Leaves out those
// that explain next to nothing beside the others, and keeps the order.
Ways compare_ways(const cv::Mat& reference, const cv::Mat& frame, const std::vector<Homography>& maps);

// Tells which way the camera went. The frames of one reference do so together: in all of them the same things stand
// still, and those who pass soon go further than a hand.
class CameraWays {
public:
    // Nothing for frames without a way. Those of earlier calls have their say, too.
    std::vector<std::optional<Start>> choose(const std::vector<Ways>& frames);

private:
    std::vector<std::vector<Signs>> known_;
};

// Whether the camera rather stayed where it was than went this way. Where a frame shows little more than who passes,
// that is all that seems to move. Few hands go far: the whole picture has to tell it. All are of the overview.
bool rather_stays(const cv::Mat& reference, const cv::Mat& frame, const Homography& way);

// The pixels of the reference that clearly go another way than the camera: CV_8UC1, or empty when there are no others.
cv::Mat passing(const cv::Mat& reference, const cv::Mat& frame, const Homography& camera, const cv::Mat& others);

} // namespace nyxe::registration
