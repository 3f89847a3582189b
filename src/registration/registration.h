// The camera's motion between a reference and other images of the same scene, from points and edges together.
#pragma once

#include <optional>

#include <opencv2/core.hpp>

#include "registration/shift_search.h"
#include "registration/track.h"
#include "registration/whole_picture.h"

namespace nyxe {

class Registration {
public:
    // An 8-bit gray image. It is shared, not copied, and must stay as it is.
    explicit Registration(const cv::Mat& reference);

    // `image` has the size of the reference and about its brightness. Nothing when the two do not settle the motion to
    // about a pixel, or when no hand shakes that far. Several images may be registered at once.
    std::optional<Homography> find(const cv::Mat& image) const;

private:
    explicit Registration(registration::ReferenceFeatures features);
    Registration(const std::vector<cv::Mat>& pyramid, registration::ReferenceFeatures& features);
    registration::PictureFit fit(const std::vector<cv::Mat>& frame, const registration::Motion& start, int from) const;
    int coarsest() const { return static_cast<int>(features_.levels.size()) - 1; }

    registration::UnitPlane plane_;
    registration::ReferenceFeatures features_;
    registration::PictureEdges edges_;
    registration::ShiftSearch shifts_;
};

} // namespace nyxe
