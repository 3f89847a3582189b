// The camera's motion between a reference and other images of the same scene.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/shift_search.h"
#include "registration/tile_registration.h"

namespace nyxe {

class Registration {
public:
    // An 8-bit gray image, on a curve like that of displays, which makes noise about the same in the dark and in the
    // light. It is shared, not copied, and must stay as it is.
    explicit Registration(const cv::Mat& reference);

    // The images have the size of the reference and about its brightness. Nothing for one when noise could look like
    // that, or when no hand shakes that far. They tell together what stands still.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images) const;

    // The same for a burst that comes bit by bit: `ways` remembers what earlier images told.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images,
                                                registration::CameraWays& ways) const;

    // Whether the camera made this motion, and not someone who passes before a scene that is too dark in the image.
    bool believes(const cv::Mat& image, const Homography& motion) const;

private:
    std::optional<Homography> refine(const cv::Mat& image, const registration::NoisePyramid& frame,
                                     std::optional<registration::Start> start) const;

    cv::Mat reference_;
    double noise_; // of the gray levels
    registration::TileRegistration tiles_;
    registration::ShiftSearch shifts_;
};

} // namespace nyxe
