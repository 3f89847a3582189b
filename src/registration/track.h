// The feature tracker: corner points of one reference image, followed into other images of the same size.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/corner_rules.h"
#include "registration/descriptor.h"
#include "registration/optical_flow.h"

namespace nyxe::registration {

// One point of the scene in both images.
struct PointPair {
    cv::Point2f reference;
    cv::Point2f frame;
};

struct Tracks {
    std::vector<PointPair> pairs;
    int followed = 0; // corners, among them those that look different where they ended
};

class CornerTracker {
public:
    // `image` is an 8-bit gray image; it is shared, not copied, and must stay as it is.
    CornerTracker(const cv::Mat& image, const TrackRules& rules);

    // Finds the corners again in `image`, which has the size of the reference and about its brightness. A corner counts
    // only when its surroundings look alike in both. Several images may be tracked at once.
    Tracks track_frame(const cv::Mat& image) const;

    const std::vector<cv::Point2f>& corners() const { return corners_; }
    cv::Size size() const { return image_.size(); }

private:
    void find_corners();
    std::vector<std::optional<cv::Point2f>> follow(const cv::Mat& image) const;
    std::vector<Descriptor> describe(const cv::Mat& image, const std::vector<cv::Point2f>& points) const;

    const TrackRules& rules_;
    CornerKind kind_;
    cv::Mat image_;
    std::vector<ReferenceLevel> levels_; // of corners by cells
    std::vector<cv::Mat> flow_levels_;   // of peaks
    std::vector<cv::Point2f> corners_;
    std::vector<Descriptor> descriptors_;
};

} // namespace nyxe::registration
