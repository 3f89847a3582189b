#include "nyxa/tone/still_scene.h"

#include <algorithm>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

// Where little counts, means of what counts around it, over ever larger areas, until there is something everywhere.
cv::Mat fill_gaps(const cv::Mat& picture, const cv::Mat& share) {
    constexpr float kNothing = 1e-4f;
    std::vector<cv::Mat> sums = {picture.mul(share)}, counts = {share};
    while (std::min(sums.back().cols, sums.back().rows) > 1) {
        cv::Mat sum, count;
        cv::pyrDown(sums.back(), sum);
        cv::pyrDown(counts.back(), count);
        sums.push_back(sum);
        counts.push_back(count);
    }
    cv::Mat filled = (sums.back() + kNothing * cv::mean(picture)[0]) / (counts.back() + kNothing);
    for (std::size_t level = sums.size() - 1; level-- > 0;) {
        cv::Mat around;
        cv::pyrUp(filled, around, sums[level].size());
        cv::Mat missing = 1 - counts[level];
        filled = sums[level] + missing.mul(around);
    }
    return filled;
}

} // namespace

cv::Mat weigh_still(const cv::Mat& moved, int rim) {
    constexpr float kHardly = 0.05f;
    cv::Mat still, weights;
    cv::erode(moved == 0, still, cv::Mat::ones(2 * rim + 1, 2 * rim + 1, CV_8U));
    still.convertTo(weights, CV_32F, 1.0 / 255);
    return cv::max(weights, std::max(1 - share_set(still) / kHardly, 0.0f));
}

cv::Mat without_moved(const cv::Mat& picture, const cv::Mat& weights, float lamp) {
    // In the middle of a crowd there may be more light than at its rim: who hides it counts a little, but not as a
    // lamp.
    constexpr float kLeast = 0.05f, kMost = 6;
    if (cv::countNonZero(weights < 1) == 0) return picture;
    cv::Mat share;
    cv::resize(weights, share, picture.size(), 0, 0, cv::INTER_LINEAR);
    const cv::Mat lamps = picture > lamp;
    share.setTo(0, lamps);
    const cv::Mat dimmed = cv::min(picture, kMost * fill_gaps(picture, share));
    share = cv::max(share, kLeast);
    share.setTo(0, lamps);
    cv::Mat filled = fill_gaps(dimmed, share);
    picture.copyTo(filled, lamps);
    return filled;
}

} // namespace nyxe
