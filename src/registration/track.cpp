#include "registration/track.h"

#include <algorithm>
#include <utility>

#include "base/parallel.h"

namespace nyxe::registration {

namespace {

constexpr int kMaxDistance = 44; // differing bits of 256 that noise explains

// Enough levels for the coarsest to be about 100 pixels long.
int level_count(cv::Size size) {
    int levels = 1;
    while (levels < 8 && (std::max(size.width, size.height) >> levels) > 100) ++levels;
    return levels;
}

CornerGrid corner_grid(cv::Size size) {
    const bool wide = size.width >= size.height;
    const int longer = std::max(size.width, size.height);
    return {wide ? 5 : 4, wide ? 4 : 5, 16, 256, longer / 50};
}

} // namespace

ReferenceFeatures track_features(const cv::Mat& image) {
    ReferenceFeatures features;
    for (const cv::Mat& level : gray_pyramid(image, level_count(image.size())))
        features.levels.push_back({level, calcGradientXY(level)});
    features.points = calcHarrisMinEigenValue3x3(features.levels[0].gradients, corner_grid(image.size()));
    for (const cv::Point& point : features.points)
        features.descriptors.push_back(compute_binary_descriptor(image, point));
    return features;
}

std::vector<PointPair> track_frame(const ReferenceFeatures& reference, const cv::Mat& image, const Homography& guess) {
    CV_Assert(image.size() == reference.levels[0].image.size());
    const std::vector<cv::Mat> pyramid = gray_pyramid(image, static_cast<int>(reference.levels.size()));
    std::vector<std::optional<cv::Point2f>> found(reference.points.size());
    parallel_ranges(static_cast<int>(found.size()), 8, [&](int begin, int end) {
        for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i) {
            const cv::Point point = reference.points[i];
            const auto where =
                calcOnePointOffsetXY(reference.levels, pyramid, point, map_point(guess, point) - cv::Point2d(point));
            if (!where) continue;
            const Descriptor look = compute_binary_descriptor(image, {cvRound(where->x), cvRound(where->y)});
            if (hamming256(look, reference.descriptors[i]) <= kMaxDistance) found[i] = where;
        }
    });
    std::vector<PointPair> pairs;
    for (std::size_t i = 0; i < found.size(); ++i)
        if (found[i]) pairs.push_back({reference.points[i], *found[i]});
    return pairs;
}

} // namespace nyxe::registration
