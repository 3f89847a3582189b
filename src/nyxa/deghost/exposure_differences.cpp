#include "nyxa/deghost/exposure_differences.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

namespace nyxe {

namespace {

// The part that the exposure shows, without its border.
cv::Rect covered_part(const AlignedExposure& exposure) {
    const __tag_rect& covered = exposure.covered;
    return cv::Rect(cv::Point(covered.left + 1, covered.top + 1), cv::Point(covered.right - 1, covered.bottom - 1)) &
           cv::Rect({0, 0}, exposure.matched.size());
}

// Reference less exposure (CV_16SC1), 0 where the exposure holds nothing.
cv::Mat masked_difference(const AlignedExposure& exposure, const cv::Mat& reference) {
    cv::Mat difference = cv::Mat::zeros(reference.size(), CV_16SC1);
    const cv::Rect inner = covered_part(exposure);
    for (int y = inner.y; y < inner.br().y; ++y) {
        const auto* dark = exposure.matched.ptr<std::uint8_t>(y);
        const auto* light = reference.ptr<std::uint8_t>(y);
        auto* out = difference.ptr<std::int16_t>(y);
        for (int x = inner.x; x < inner.br().x; ++x)
            out[x] = static_cast<std::int16_t>(dark[x] != 0 ? light[x] - dark[x] : 0);
    }
    return difference;
}

// Half of the differences are at most this large, in either direction.
int median_amount(const cv::Mat& difference) {
    int counts[256] = {};
    for (int y = 0; y < difference.rows; ++y) {
        const auto* row = difference.ptr<std::int16_t>(y);
        for (int x = 0; x < difference.cols; ++x) ++counts[std::min(std::abs(row[x]), 255)];
    }
    int median = 0;
    for (int below = counts[0]; 2 * below < difference.rows * difference.cols; below += counts[median]) ++median;
    return median;
}

// The deviation of a difference's noise, part by part (CV_8UC1). What moved has too few edges to count.
cv::Mat measure_noise(const cv::Mat& difference) {
    constexpr int kPart = 16;
    cv::Mat steps; // from pixel to pixel: their median is 0.95 deviations
    cv::subtract(difference.colRange(1, difference.cols), difference.colRange(0, difference.cols - 1), steps);
    cv::Mat parts(std::max(difference.rows / kPart, 1), std::max(difference.cols / kPart, 1), CV_8UC1);
    for (int y = 0; y < parts.rows; ++y)
        for (int x = 0; x < parts.cols; ++x) {
            const cv::Rect part = cv::Rect(x * kPart, y * kPart, kPart, kPart) & cv::Rect({0, 0}, steps.size());
            parts.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(median_amount(steps(part)));
        }
    cv::Mat noise;
    cv::resize(parts, noise, difference.size(), 0, 0, cv::INTER_LINEAR);
    return noise;
}

// Of one exposure from the reference (CV_8UC1).
cv::Mat all_differences(const AlignedExposure& exposure, const cv::Mat& reference, cv::Size size) {
    cv::Mat amount, reduced;
    cv::convertScaleAbs(masked_difference(exposure, reference), amount);
    cv::resize(amount, reduced, size, 0, 0, cv::INTER_AREA);
    return reduced;
}

cv::Mat differences_beyond_noise(const AlignedExposure& exposure, const cv::Mat& reference, cv::Size size) {
    // Deviations of the noise. Dark places are also off by some: their noise ends at black.
    constexpr double kCertain = 4;
    cv::Mat amount, reduced;
    cv::resize(masked_difference(exposure, reference), reduced, size, 0, 0, cv::INTER_AREA); // noise cancels out
    cv::convertScaleAbs(reduced, amount);
    amount.setTo(0, amount < cv::Mat(kCertain * measure_noise(reduced)));
    return amount;
}

} // namespace

cv::Mat compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size, Method method) {
    constexpr float kDarkest = -3.5f; // stops; darker exposures are too noisy
    const auto compare = method == Method::kPlain ? all_differences : differences_beyond_noise;
    const cv::Mat& reference = exposures.back().matched;
    cv::Mat largest = cv::Mat::zeros(size, CV_8UC1);
    for (const AlignedExposure& exposure : exposures)
        if (exposure.ev >= kDarkest && &exposure != &exposures.back())
            largest = cv::max(largest, compare(exposure, reference, size));
    return largest;
}

} // namespace nyxe
