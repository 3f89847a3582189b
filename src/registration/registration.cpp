#include "registration/registration.h"

#include <algorithm>
#include <utility>

#include "registration/ransac.h"

namespace nyxe {

using namespace registration;

namespace {

constexpr double kMostUncertain = 0.4; // pixels

} // namespace

Registration::Registration(const cv::Mat& reference) : Registration(track_features(reference)) {}

Registration::Registration(ReferenceFeatures features)
    : Registration(smooth_pyramid(features.levels[0].image, static_cast<int>(features.levels.size())), features) {}

Registration::Registration(const std::vector<cv::Mat>& pyramid, ReferenceFeatures& features)
    : plane_(pyramid[0].size()), features_(std::move(features)), edges_(pyramid, plane_), shifts_(pyramid.back()) {}

std::optional<Homography> Registration::find(const cv::Mat& image) const {
    const std::vector<cv::Mat> frame = smooth_pyramid(image, coarsest() + 1);
    Motion start = kNoMotion;
    const cv::Point2d shift = shifts_.find(frame.back()) * ((1 << coarsest()) / plane_.unit());
    start[2] = shift.x;
    start[5] = shift.y;
    PictureFit best = fit(frame, start, coarsest());
    if (!(best.uncertainty <= kMostUncertain)) {
        // A strong turn hides the shift, but not the points.
        const auto points = ransac_homography(track_frame(features_, image), image.size());
        if (points) best = fit(frame, plane_.from_pixels(*points), std::min(coarsest(), 1));
    }
    if (!(best.uncertainty <= kMostUncertain)) return std::nullopt;
    const Homography homography = plane_.to_pixels(best.motion);
    return ransac_check_model(homography, image.size()) ? std::optional(homography) : std::nullopt;
}

// In the dark, noise would bend a picture that is free to stretch and tilt. It does so only where that is beyond doubt.
PictureFit Registration::fit(const std::vector<cv::Mat>& frame, const Motion& start, int from) const {
    constexpr double kBeyondDoubt = 5; // times the uncertainty
    const PictureFit rigid = edges_.fit(frame, start, from, 0, Freedom::kRigid);
    const PictureFit full = edges_.fit(frame, rigid.motion, std::min(from, 1), 0, Freedom::kFull);
    return edges_.distance(rigid.motion, full.motion) > kBeyondDoubt * full.uncertainty ? full : rigid;
}

} // namespace nyxe
