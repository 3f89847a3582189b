/*
 * Smooths a mask in place so that its edges follow those of a colour picture. Box means of the
 * guide, its channel products and its products with the mask give, for the window around each
 * pixel, the linear model that fits the mask best. These models are averaged over the same
 * windows, because a pixel also lies in its neighbours' windows, and the result is applied to the
 * pixel's own colour.
 */
#include "vanto/colour_guide.h"

#include <array>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"

namespace nyxe::vanto {

namespace {

cv::Mat mean_around(const cv::Mat& image, int r) {
    cv::Mat mean;
    cv::boxFilter(image, mean, CV_32F, {2 * r + 1, 2 * r + 1}, {-1, -1}, true, cv::BORDER_REPLICATE);
    return mean;
}

// The products of the channels, without doubles: 00, 01, 02, 11, 12, 22.
using Products = cv::Vec<float, 6>;

Products products(const cv::Vec3f& c) {
    return {c[0] * c[0], c[0] * c[1], c[0] * c[2], c[1] * c[1], c[1] * c[2], c[2] * c[2]};
}

// The factors of the channels and what is added to them.
cv::Vec4f fit(const cv::Vec3f& mean, const Products& squares, const cv::Vec3f& with_p, float mean_p, float eps) {
    // The mean of the products less the product of the means is the channels' covariance in the
    // window.
    const Products own = squares - products(mean);
    // A positive `eps` keeps the matrix invertible where the window has a single colour; the
    // factors are then 0 and the model is just the mean of `p`.
    const cv::Matx33d covariance(own[0] + eps, own[1], own[2], own[1], own[3] + eps, own[4], own[2], own[4],
                                 own[5] + eps);
    const cv::Vec3d shared = with_p - mean_p * mean;
    const cv::Vec3d factors = covariance.inv(cv::DECOMP_CHOLESKY) * shared;
    const double rest = mean_p - factors.dot(cv::Vec3d(mean));
    return {static_cast<float>(factors[0]), static_cast<float>(factors[1]), static_cast<float>(factors[2]),
            static_cast<float>(rest)};
}

} // namespace

void GuidedFilterColor(const cv::Mat& guide, cv::Mat& p, int r, float eps) {
    CV_Assert(guide.type() == CV_8UC3 && p.type() == CV_8UC1 && guide.size() == p.size());
    cv::Mat squares(p.size(), CV_32FC(6)), with_p(p.size(), CV_32FC3);
    parallel_rows(p.rows, 10 * p.cols, [&](int y) {
        for (int x = 0; x < p.cols; ++x) {
            const cv::Vec3f colour = guide.at<cv::Vec3b>(y, x);
            squares.at<Products>(y, x) = products(colour);
            with_p.at<cv::Vec3f>(y, x) = colour * static_cast<float>(p.at<std::uint8_t>(y, x));
        }
    });
    // These means have to be complete before the last step overwrites `p`.
    const cv::Mat mean = mean_around(guide, r), mean_p = mean_around(p, r);
    squares = mean_around(squares, r);
    with_p = mean_around(with_p, r);
    cv::Mat model(p.size(), CV_32FC4);
    fill<cv::Vec4f>(model, [&](int x, int y) {
        return fit(mean.at<cv::Vec3f>(y, x), squares.at<Products>(y, x), with_p.at<cv::Vec3f>(y, x),
                   mean_p.at<float>(y, x), eps);
    });
    model = mean_around(model, r);
    fill<std::uint8_t>(p, [&](int x, int y) {
        const cv::Vec3f colour = guide.at<cv::Vec3b>(y, x);
        const cv::Vec4f& at = model.at<cv::Vec4f>(y, x);
        // A linear model can leave 0..255, so the value is clamped as well as rounded.
        return cv::saturate_cast<std::uint8_t>(at[0] * colour[0] + at[1] * colour[1] + at[2] * colour[2] + at[3]);
    });
}

} // namespace nyxe::vanto
