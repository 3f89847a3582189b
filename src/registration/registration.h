// The camera's motion between a reference and other images of the same scene.
#pragma once

#include <optional>

#include <opencv2/core.hpp>

#include "registration/tile_registration.h"

namespace nyxe {

class Registration {
public:
    // An 8-bit gray image, on a curve like that of displays, which makes noise about the same in the dark and in the
    // light. It is shared, not copied, and must stay as it is.
    explicit Registration(const cv::Mat& reference);

    // `image` has the size of the reference and about its brightness. Nothing when noise could look like that, or when
    // no hand shakes that far. Several images may be registered at once.
    std::optional<Homography> find(const cv::Mat& image) const;

private:
    cv::Mat reference_;
    double noise_; // of the gray levels
    registration::TileRegistration tiles_;
};

} // namespace nyxe
