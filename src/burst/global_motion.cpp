/*
 * Finds how the camera moved from the first luminance image to each of the others, as one
 * homography per image. Both searches make small 8-bit pictures in parallel, match them to the
 * first one, and enlarge the maps found to the scale of luminance cells. Entry i of a result
 * belongs to image i + 1, and stays empty where no map was found. The list must hold at least the
 * first image. The patch functions turn such a map into the shift of a single patch.
 */
#include "burst/global_motion.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "burst/normalise.h"
#include "registration/align.h"
#include "registration/registration.h"

namespace nyxe::burst {

namespace {

// How many times smaller a picture is that tells the motion well enough.
int reduction(cv::Size luminance) {
    // The division rounds up, so that the longer side never exceeds this: 1280 gives 1, 1281 gives
    // 2.
    constexpr int kMost = 1280; // pixels
    return (std::max(luminance.width, luminance.height) + kMost - 1) / kMost;
}

// 8-bit, with shadows lifted as the eye sees them.
cv::Mat thumbnail(const cv::Mat& luminance) {
    constexpr double kWhite = 1023;
    cv::Mat gray;
    cv::resize(luminance, gray, luminance.size() / reduction(luminance.size()), 0, 0, cv::INTER_AREA);
    gray.convertTo(gray, CV_32F);
    // The root spreads the dark values: 256 of 1023 becomes 16 * 255 / sqrt(1023), about 128,
    // where a straight scale would give 64.
    cv::sqrt(gray, gray);
    gray.convertTo(gray, CV_8U, 255 / std::sqrt(kWhite));
    return gray;
}

// 8-bit and half the size.
cv::Mat corner_image(const cv::Mat& luminance, int white, CornerUser user) {
    cv::Mat half;
    // Here the display curve comes before the reduction, below it comes after. The two orders give
    // different pixels unless the curve is a straight line, so they cannot be swapped.
    if (user == CornerUser::kMf) {
        cv::pyrDown(displayed(luminance, white), half, luminance.size() / 2);
        return half;
    }
    cv::resize(luminance, half, luminance.size() / 2, 0, 0, cv::INTER_AREA);
    return displayed(half, white);
}

} // namespace

std::vector<std::optional<Homography>> corner_motion(const std::vector<cv::Mat>& luminance, int white,
                                                     CornerUser user) {
    std::vector<cv::Mat> images(luminance.size());
    parallel_each(static_cast<int>(images.size()), [&](int i) {
        const auto image = static_cast<std::size_t>(i);
        images[image] = corner_image(luminance[image], white, user);
    });
    // This copy of the header shares the pixels and keeps them alive when the first element is
    // erased.
    const cv::Mat reference = images[0];
    images.erase(images.begin());
    if (user == CornerUser::kMf)
        for (cv::Mat& image : images) calcHistMatchLut(image, reference);
    std::vector<std::optional<Homography>> motion = CornerMotion(reference, user).find(images);
    // The corners were found at half size.
    for (std::optional<Homography>& map : motion)
        if (map) map = registration::enlarged(*map, 2);
    return motion;
}

cv::Point2d exact_motion(const Homography& map, int x, int y) {
    const double cx = x + kPatch / 2.0;
    const double cy = y + kPatch / 2.0;
    // The divisor of the perspective; it is 1 for a map that only shifts, turns or scales. The
    // motion is that of the patch's centre, not of its corner.
    const double w = map[6] * cx + map[7] * cy + map[8];
    return {(map[0] * cx + map[1] * cy + map[2]) / w - cx, (map[3] * cx + map[4] * cy + map[5]) / w - cy};
}

// A map that shifts by (3.4, -1.6) gives (3, -2). Halves go to the even neighbour in the default
// rounding mode.
Offset patch_motion(const Homography& map, int x, int y) {
    const cv::Point2d exact = exact_motion(map, x, y);
    return {static_cast<int>(std::lrint(exact.x)), static_cast<int>(std::lrint(exact.y))};
}

std::vector<std::optional<Homography>> camera_motion(const std::vector<cv::Mat>& luminance) {
    std::vector<cv::Mat> small(luminance.size());
    parallel_each(static_cast<int>(small.size()), [&](int i) {
        const auto image = static_cast<std::size_t>(i);
        small[image] = thumbnail(luminance[image]);
    });
    std::vector<std::optional<Homography>> motion = Registration(small[0]).find({small.begin() + 1, small.end()});
    // Must be the same reduction as in thumbnail(). It is taken from the first image, so all
    // images need the same size.
    for (std::optional<Homography>& map : motion)
        if (map) map = registration::enlarged(*map, reduction(luminance[0].size()));
    return motion;
}

} // namespace nyxe::burst
