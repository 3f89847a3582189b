/*
 * Per-pixel operations on OpenCV matrices: a channel maximum, a fixed-point bilinear warp and an
 * edge-keeping smoother. The row functions given to parallel_rows write to their own row y, so
 * they do not depend on the order of rows. The smoother fits a linear model of the guide on
 * reduced images, enlarges the model's two coefficient images and applies them to the guide at
 * full size.
 */
#include "imgext/imgext.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

// One coordinate as a pixel and the share of its successor, in 1/128.
struct Sample {
    int at;
    int next;

    // Position 3.25 gives pixel 3 and share 32. A position that is not finite counts as 0, since
    // its conversion to int would be undefined.
    Sample(float position, int size) {
        const int whole = std::isfinite(position) ? static_cast<int>(position) : 0;
        next = std::isfinite(position) ? static_cast<int>((position - static_cast<float>(whole)) * 128) : 0;
        // Stopping at size - 2 keeps the successor inside the image; an axis of one pixel gives 0.
        at = std::clamp(whole, 0, std::max(size - 2, 0));
    }
};

} // namespace

void cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst) {
    QV_ASSERT(!src.empty());
    QV_ASSERT(src.type() == CV_8UC3);
    dst.create(src.size(), CV_8UC1);
    parallel_rows(src.rows, src.cols, [&](int y) {
        const auto* in = src.ptr<std::uint8_t>(y);
        auto* out = dst.ptr<std::uint8_t>(y);
        for (int x = 0; x < src.cols; ++x) out[x] = std::max({in[3 * x], in[3 * x + 1], in[3 * x + 2]});
    });
}

void warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY) {
    QV_ASSERT(src.type() == CV_8UC1);
    QV_ASSERT(mapX.size() == src.size() && mapY.size() == src.size());
    // Any source pixel may be needed after its row in `dst` was written, so an image warped onto
    // itself is copied first.
    const cv::Mat from = src.data == dst.data ? src.clone() : src;
    dst.create(from.size(), CV_8UC1);
    // Offsets to the neighbours, 0 where the image has just one column or row, which then serves
    // as its own neighbour.
    const int right = from.cols > 1;
    const int below = from.rows > 1;
    parallel_rows(from.rows, from.cols, [&](int y) {
        const auto* xs = mapX.ptr<float>(y);
        const auto* ys = mapY.ptr<float>(y);
        auto* out = dst.ptr<std::uint8_t>(y);
        for (int x = 0; x < from.cols; ++x) {
            const Sample sx(xs[x], from.cols);
            const Sample sy(ys[x], from.rows);
            const auto* upper = from.ptr<std::uint8_t>(sy.at) + sx.at;
            const auto* lower = from.ptr<std::uint8_t>(sy.at + below) + sx.at;
            // Scaled by 128: pixels 10 and 20 with share 64 give 1280 + 640 = 1920, which is 15 x
            // 128. The vertical step scales by 128 again, hence the shift by 14 below, which
            // rounds down.
            const int top = (upper[0] << 7) + (upper[right] - upper[0]) * sx.next;
            const int bottom = (lower[0] << 7) + (lower[right] - lower[0]) * sx.next;
            out[x] = static_cast<std::uint8_t>(((top << 7) + (bottom - top) * sy.next) >> 14);
        }
    });
}

GuidedModel fit_guided_model(const cv::Mat& I, const cv::Mat& p, int r, float eps) {
    const auto box = [&](const cv::Mat& image) {
        cv::Mat mean;
        cv::boxFilter(image, mean, CV_32F, {2 * r + 1, 2 * r + 1}, {-1, -1}, true, cv::BORDER_REFLECT_101);
        return mean;
    };
    const cv::Mat meanI = box(I);
    const cv::Mat meanP = box(p);
    const cv::Mat meanII = box(I.mul(I));
    const cv::Mat meanIp = box(I.mul(p));
    GuidedModel model = {cv::Mat(I.size(), CV_32FC1), cv::Mat(I.size(), CV_32FC1)};
    parallel_rows(I.rows, I.cols, [&](int y) {
        const auto* i = meanI.ptr<float>(y);
        const auto* q = meanP.ptr<float>(y);
        const auto* ii = meanII.ptr<float>(y);
        const auto* ip = meanIp.ptr<float>(y);
        auto* a = model.a.ptr<float>(y);
        auto* b = model.b.ptr<float>(y);
        for (int x = 0; x < I.cols; ++x) {
            // Covariance of guide and image over the variance of the guide. Where the guide is
            // flat both tend to 0, `eps` keeps the divisor above 0, and b becomes the mean of `p`.
            // Means I = 2, p = 3, II = 5, Ip = 8 with eps = 1 give a = 2 / 2 = 1 and b = 1.
            a[x] = (ip[x] - i[x] * q[x]) / (ii[x] - i[x] * i[x] + eps);
            b[x] = q[x] - a[x] * i[x];
        }
    });
    // A pixel lies in many windows, each with its own model; averaging the coefficients joins them
    // without visible seams.
    return {box(model.a), box(model.b)};
}

void FastGuidedFilter(const cv::Mat& I, const cv::Mat& p, cv::Mat& q, int r, double eps, int ddepth, int s) {
    QV_ASSERT(s >= 1 && I.size() == p.size());
    const auto reduce = [&](const cv::Mat& image) {
        cv::Mat small;
        cv::resize(image, small, {p.cols / s, p.rows / s}, 0, 0, cv::INTER_AREA);
        small.convertTo(small, CV_32F);
        return small;
    };
    // The window shrinks with the images: r = 8 and s = 4 give 2, while r below s gives 0, a
    // window of one pixel. The values were not rescaled, so `eps` is in squared units of the
    // guide's own values.
    GuidedModel model = fit_guided_model(reduce(I), reduce(p), r / s, static_cast<float>(eps));
    cv::resize(model.a, model.a, p.size(), 0, 0, cv::INTER_LINEAR);
    cv::resize(model.b, model.b, p.size(), 0, 0, cv::INTER_LINEAR);
    cv::Mat result;
    // `result` starts as the full-size guide and is overwritten by a I + b, which is how the
    // guide's fine edges survive the coarse model.
    I.convertTo(result, CV_32F);
    parallel_rows(result.rows, result.cols, [&](int y) {
        const auto* a = model.a.ptr<float>(y);
        const auto* b = model.b.ptr<float>(y);
        auto* out = result.ptr<float>(y);
        for (int x = 0; x < result.cols; ++x) out[x] = a[x] * out[x] + b[x];
    });
    // A negative `ddepth` leaves the output in CV_32F, as convertTo then keeps the type of
    // `result`.
    result.convertTo(q, ddepth);
}

} // namespace nyxe
