#include "registration/registration.h"

#include <algorithm>

#include "registration/RANSAC.h"

namespace nyxe {

namespace {

constexpr double kMostUncertain = 0.4; // pixels

} // namespace

Registration::Registration(const cv::Mat& reference)
    : plane_(reference.size()), features_(track_features(reference)),
      edges_(smooth_pyramid(reference, coarsest() + 1), plane_) {}

std::optional<Homography> Registration::find(const cv::Mat& image) const {
    const std::vector<cv::Mat> frame = smooth_pyramid(image, coarsest() + 1);
    const int middle = std::min(coarsest(), 1);

    // Points follow a strong shake. But where the only clear points are on something that moves, a search that starts
    // from no motion does better; the picture as a whole decides.
    PictureFit best = edges_.fit(frame, kNoMotion, coarsest(), middle);
    if (const auto points = ransac_homography(track_frame(features_, image), image.size())) {
        const PictureFit fit = edges_.fit(frame, plane_.from_pixels(*points), middle, middle);
        if (fit.difference < best.difference) best = fit;
    }
    best = edges_.fit(frame, best.motion, 0, 0);
    if (!(best.uncertainty <= kMostUncertain)) return std::nullopt;
    const Homography homography = plane_.to_pixels(best.motion);
    return ransac_check_model(homography, image.size()) ? std::optional(homography) : std::nullopt;
}

} // namespace nyxe
