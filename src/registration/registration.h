// The camera's motion between a reference and other images of the same scene.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/placed_frame.h"
#include "registration/shift_search.h"

namespace nyxe {

class Registration {
public:
    // An 8-bit gray image, on a curve like that of displays, which makes noise about the same in the dark and in the
    // light. It is shared, not copied, and must stay as it is.
    explicit Registration(const cv::Mat& reference);

    // The images have the size of the reference and about its brightness. Nothing for one when noise could look like
    // that, or when no hand shakes that far. They tell together what stands still.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images) const;

private:
    friend class BurstRegistration;
    std::vector<std::optional<registration::PlacedFrame>> place(const std::vector<cv::Mat>& images,
                                                                registration::CameraWays& ways) const;
    std::optional<registration::PlacedFrame> refine(const cv::Mat& image, const registration::NoisePyramid& frame,
                                                    std::optional<registration::Start> start) const;

    cv::Mat reference_;
    double noise_; // of the gray levels
    registration::TileRegistration tiles_;
    registration::ShiftSearch shifts_;
};

// The same for images that show the scene with the reference's noise: in the dark, each helps to find the others.
class BurstRegistration {
public:
    explicit BurstRegistration(const cv::Mat& reference) : registration_(reference) {}

    // Those of earlier calls help too.
    std::vector<std::optional<Homography>> find(const std::vector<cv::Mat>& images);

private:
    Registration registration_;
    registration::CameraWays ways_;
    std::vector<registration::PlacedFrame> found_;
};

} // namespace nyxe
