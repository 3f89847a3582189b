#include "nyxa/deghost/exposure_differences.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "nyxa/deghost/masks.h"
#include "registration/align.h"

namespace nyxe {

namespace {

// Reference less exposure (CV_16SC1), 0 where the exposure holds nothing.
cv::Mat masked_difference(const AlignedExposure& exposure, const cv::Mat& reference) {
    cv::Mat difference = cv::Mat::zeros(reference.size(), CV_16SC1);
    const cv::Rect inner = covered_part(exposure, reference.size(), 1);
    for (int y = inner.y; y < inner.br().y; ++y) {
        const auto* dark = exposure.matched.ptr<std::uint8_t>(y);
        const auto* light = reference.ptr<std::uint8_t>(y);
        auto* out = difference.ptr<std::int16_t>(y);
        for (int x = inner.x; x < inner.br().x; ++x)
            out[x] = static_cast<std::int16_t>(dark[x] != 0 ? light[x] - dark[x] : 0);
    }
    return difference;
}

// Noise spreads the gray levels of a dark exposure. Matched with the reference all the same, its bright places come out
// too dark and its dark ones too bright: takes that out of their reduced difference.
void even_out(const AlignedExposure& exposure, const cv::Mat& reference, cv::Mat& difference) {
    constexpr int kCalm = 7; // pixels over which noise cancels out
    const cv::Rect covered = covered_part(exposure, difference.size(), 1);
    if (covered.empty()) return;
    const auto calm = [&](const cv::Mat& thumbnail) {
        cv::Mat reduced, smooth;
        cv::resize(thumbnail, reduced, difference.size(), 0, 0, cv::INTER_AREA);
        cv::blur(reduced(covered), smooth, {kCalm, kCalm});
        return smooth;
    };
    const cv::Mat uneven = calm(exposure.matched);
    cv::Mat even = uneven.clone(), error;
    calcHistMatchLut(even, calm(reference));
    cv::subtract(even, uneven, error, cv::noArray(), CV_16S);
    cv::subtract(difference(covered), error, difference(covered));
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

// What noise does not explain once the differences around a pixel are averaged: dark clothes in front of a dark street.
cv::Mat faint_difference(const cv::Mat& difference) {
    constexpr double kLeast = 2.5;      // gray levels
    constexpr double kNoiseShare = 1.4; // of the median difference
    constexpr double kClear = 3;        // times that somewhere in the region, or it is noise after all
    constexpr int kLeastClear = 32;     // pixels
    cv::Mat smooth;
    cv::boxFilter(difference, smooth, CV_32F, {5, 5});
    smooth = cv::abs(smooth);
    const double limit = std::max(kLeast, kNoiseShare * median_amount(difference));
    cv::Mat mask = smooth > limit;
    cv::Mat clear = smooth > kClear * limit;
    open_mask_cross(mask, 1);
    open_mask_cross(clear, 1);
    close_mask_cross(mask, 2);
    return overlapping_regions(mask, clear, kLeastClear);
}

} // namespace

cv::Rect covered_part(const AlignedExposure& exposure, cv::Size size, int rim) {
    const int scale = exposure.matched.cols / size.width;
    const __tag_rect& covered = exposure.covered;
    return cv::Rect(cv::Point(covered.left / scale + rim, covered.top / scale + rim),
                    cv::Point(covered.right / scale - rim, covered.bottom / scale - rim)) &
           cv::Rect({0, 0}, size);
}

Differences compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size) {
    // Deviations of the noise. Dark places are also off by some: their noise ends at black.
    constexpr double kCertain = 4;
    const cv::Mat& reference = exposures.back().matched;
    Differences result{cv::Mat::zeros(size, CV_8UC1), cv::Mat::zeros(size, CV_8UC1)};
    for (const AlignedExposure& exposure : exposures) {
        if (exposure.ev < kDarkestCompared || &exposure == &exposures.back()) continue;
        cv::Mat amount, reduced;
        cv::resize(masked_difference(exposure, reference), reduced, size, 0, 0, cv::INTER_AREA); // noise cancels out
        even_out(exposure, reference, reduced);
        cv::convertScaleAbs(reduced, amount);
        amount.setTo(0, amount < cv::Mat(kCertain * measure_noise(reduced)));
        result.largest = cv::max(result.largest, amount);
        result.faint |= faint_difference(reduced);
    }
    return result;
}

} // namespace nyxe
