/*
 * Corners of the reference are found and described once, at construction; later images are
 * compared with them and leave the tracker unchanged. A search through pyramids looks for each
 * corner in the new image, and a descriptor taken where it ended must resemble that of the
 * reference, or no pair results. Both steps depend on the kind of corner settled at construction.
 * Corners, places and descriptors belong together by index.
 */
#include "registration/track.h"

#include <algorithm>

#include "base/parallel.h"
#include "registration/corner_peaks.h"
#include "registration/harris.h"

namespace nyxe::registration {

namespace {

// Large images get one level more, so that the coarsest sees about as much of any.
int level_count(cv::Size size) { return size.area() > 1280 * 720 ? 4 : 3; }

// The 5 goes with the longer side, so an upright picture gets the grid turned: 1280 x 720 gives 5,
// 4 and 1280 / 5 / 4 = 64.
CornerGrid corner_grid(cv::Size size, int most_corners) {
    const bool wide = size.width >= size.height;
    return {wide ? 5 : 4, wide ? 4 : 5, 5, most_corners, std::max(size.width, size.height) / 5 / 4};
}

} // namespace

// `rules` is kept by reference and must outlive the tracker. Descriptors come last, since too few
// corners change the kind, and frames are described by the final one.
CornerTracker::CornerTracker(const cv::Mat& image, const TrackRules& rules)
    : rules_(rules), kind_(rules.corners), image_(image) {
    find_corners();
    if (std::ssize(corners_) < rules.enough) {
        kind_ = CornerKind::kPeaks;
        find_corners();
    }
    descriptors_ = describe(image, corners_);
}

void CornerTracker::find_corners() {
    if (kind_ == CornerKind::kPeaks) {
        flow_levels_ = flow_pyramid(image_, true);
        corners_ = lumfa_select_corners(image_, rules_.most_corners);
        return;
    }
    for (const cv::Mat& level : gray_pyramid(image_, level_count(size())))
        levels_.push_back({level, calcGradientXY(level)});
    corners_ = calcHarrisMinEigenValue3x3(levels_[0].gradients, corner_grid(size(), rules_.most_corners));
}

std::vector<Descriptor> CornerTracker::describe(const cv::Mat& image, const std::vector<cv::Point2f>& points) const {
    if (kind_ == CornerKind::kPeaks) return lumfa_brief_descriptors(image, points);
    std::vector<Descriptor> descriptors;
    for (const cv::Point2f& point : points)
        descriptors.push_back(compute_binary_descriptor(image, {cvFloor(point.x), cvFloor(point.y)}));
    return descriptors;
}

std::vector<std::optional<cv::Point2f>> CornerTracker::follow(const cv::Mat& image) const {
    const bool peaks = kind_ == CornerKind::kPeaks;
    const std::vector<cv::Mat> pyramid =
        peaks ? flow_pyramid(image, false) : gray_pyramid(image, static_cast<int>(levels_.size()));
    std::vector<std::optional<cv::Point2f>> found(corners_.size());
    // Each index writes only its own slot, so the ranges need no lock.
    parallel_ranges(static_cast<int>(found.size()), 8, [&](int begin, int end) {
        for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i)
            found[i] = peaks ? follow_peak(flow_levels_, pyramid, corners_[i])
                             : calcOnePointOffsetXY(levels_, pyramid, corners_[i]);
    });
    return found;
}

Tracks CornerTracker::track_frame(const cv::Mat& image) const {
    CV_Assert(image.size() == size());
    const std::vector<std::optional<cv::Point2f>> found = follow(image);
    std::vector<cv::Point2f> places;
    // A lost corner keeps its old place merely to hold its index; it is skipped below before
    // descriptors are compared.
    for (std::size_t i = 0; i < found.size(); ++i) places.push_back(found[i].value_or(corners_[i]));
    const std::vector<Descriptor> looks = describe(image, places);
    Tracks tracks;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (!found[i]) continue;
        ++tracks.followed;
        if (hamming256(looks[i], descriptors_[i]) <= rules_.most_different_bits)
            tracks.pairs.push_back({corners_[i], places[i]});
    }
    return tracks;
}

} // namespace nyxe::registration
