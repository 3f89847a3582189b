/*
 * Fits a line a * guide + b to the input around each pixel, as a guided filter does. Four window
 * means give the variance and covariance, from which a and b follow; both are then averaged over
 * the same window.
 */
#include "nyxa/deghost/guided_coefficients.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr float kSteepest = 32;

void average(const cv::Mat& image, cv::Mat& mean, int radius) {
    const int side = 2 * radius + 1;
    cv::boxFilter(image, mean, CV_32F, {side, side}, {-1, -1}, true, cv::BORDER_REPLICATE);
}

} // namespace

GuidedCoefficients guided_filter_coeffs(const cv::Mat& guide, const cv::Mat& input, int radius, float eps) {
    cv::Mat mean[4]; // of I, p, I * I and I * p
    parallel_each(4, [&](int i) {
        cv::Mat factor;
        // Float products keep those of 8-bit images from saturating.
        if (i >= 2) cv::multiply(guide, i == 2 ? guide : input, factor, 1, CV_32F);
        average(i == 0 ? guide : i == 1 ? input : factor, mean[i], radius);
    });

    GuidedCoefficients result{cv::Mat(guide.size(), CV_32FC1), cv::Mat(guide.size(), CV_32FC1)};
    parallel_rows(guide.rows, guide.cols, [&](int y) {
        const auto* i = mean[0].ptr<float>(y);
        const auto* p = mean[1].ptr<float>(y);
        const auto* ii = mean[2].ptr<float>(y);
        const auto* ip = mean[3].ptr<float>(y);
        auto* a = result.a.ptr<float>(y);
        auto* b = result.b.ptr<float>(y);
        for (int x = 0; x < guide.cols; ++x) {
            // Rounding can push the variance of a flat window below zero.
            const float variance = std::max(ii[x] - i[x] * i[x], 0.0f);
            // `eps` must be above 0, or a flat window divides by zero. Covariance and variance of
            // 0.03 with 0.01 give 0.75.
            a[x] = std::clamp((ip[x] - i[x] * p[x]) / (variance + eps), -kSteepest, kSteepest);
            b[x] = p[x] - i[x] * a[x];
        }
    });
    parallel_each(2, [&](int i) {
        cv::Mat& plane = i == 0 ? result.a : result.b;
        average(plane, plane, radius);
    });
    return result;
}

} // namespace nyxe
