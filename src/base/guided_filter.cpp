/*
 * Fits q = a I + b from box means, averages the models of neighbouring windows, and applies them
 * to the guide. fit_guided_model gathers the means, solve turns them into a and b, and both
 * filters build on that. FastGuidedFilter saves time by fitting on small images, GuidedFilterGray
 * saves memory by fitting strip after strip.
 */
#include "base/guided_filter.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

// From the means of I, p, I * I and I * p.
template <class Number> GuidedModel solve(const cv::Mat* means, Number eps) {
    // Where variance and eps are both tiny, rounding noise in the covariance would otherwise give
    // huge slopes.
    constexpr Number kSteepest = 32;
    GuidedModel model = {cv::Mat(means[0].size(), means[0].type()), cv::Mat(means[0].size(), means[0].type())};
    parallel_rows(model.a.rows, model.a.cols, [&](int y) {
        const auto* i = means[0].ptr<Number>(y);
        const auto* q = means[1].ptr<Number>(y);
        const auto* ii = means[2].ptr<Number>(y);
        const auto* iq = means[3].ptr<Number>(y);
        auto* a = model.a.ptr<Number>(y);
        auto* b = model.b.ptr<Number>(y);
        for (int x = 0; x < model.a.cols; ++x) {
            // Rounding can put the mean of squares below the square of the mean; the limit keeps
            // the divisor below at eps or more.
            const Number variance = std::max(ii[x] - i[x] * i[x], Number{0});
            // If guide and p are both half 0 and half 100, variance and covariance are 2500: with
            // eps 100, a is 0.96 and b is 50 - 48 = 2.
            a[x] = std::clamp((iq[x] - i[x] * q[x]) / (variance + eps), -kSteepest, kSteepest);
            b[x] = q[x] - i[x] * a[x];
        }
    });
    return model;
}

} // namespace

GuidedModel fit_guided_model(const cv::Mat& I, const cv::Mat& p, int r, double eps, int border, cv::Size size,
                             const cv::Mat& weights, int depth) {
    const bool weighted = !weights.empty();
    const auto average = [&](const cv::Mat& image, cv::Mat& mean) {
        cv::boxFilter(image, mean, depth, {2 * r + 1, 2 * r + 1}, {-1, -1}, true, border);
    };
    cv::Mat means[5]; // of I, p, I * I and I * p, each times the weights, and of the weights
    parallel_each(weighted ? 5 : 4, [&](int i) {
        cv::Mat plane = i == 4 ? weights : i % 2 == 0 ? I : p, product;
        const auto multiply_by = [&](const cv::Mat& factor) {
            // Made in `depth`, because 8-bit products would stop at 255.
            cv::multiply(factor, plane, product, 1, depth);
            plane = product;
        };
        if (i == 2 || i == 3) multiply_by(I);
        if (weighted && i < 4) multiply_by(weights);
        // Shrinking comes after multiplying: a cell of 0 and 10 keeps its mean square of 50, while
        // squaring its mean would give 25 and lose the variance within.
        if (!size.empty()) cv::resize(plane, plane, size, 0, 0, cv::INTER_AREA);
        average(plane, means[i]);
    });
    // Values 10 and 20 with weights 1 and 3 average to 35, and 35 / 2 gives their weighted mean,
    // 17.5.
    if (weighted)
        for (int i = 0; i < 4; ++i) means[i] /= means[4];
    GuidedModel model = depth == CV_64F ? solve(means, eps) : solve(means, static_cast<float>(eps));
    cv::Mat total;
    if (weighted) average(means[4], total);
    parallel_each(2, [&](int i) {
        cv::Mat& plane = i == 0 ? model.a : model.b;
        if (weighted) plane = plane.mul(means[4]);
        average(plane, plane);
        if (weighted) plane /= total;
    });
    return model;
}

void FastGuidedFilter(const cv::Mat& I, const cv::Mat& p, cv::Mat& q, int r, double eps, int ddepth, int s) {
    QV_ASSERT(s >= 1 && I.size() == p.size());
    const auto reduce = [&](const cv::Mat& image) {
        cv::Mat small;
        cv::resize(image, small, {p.cols / s, p.rows / s}, 0, 0, cv::INTER_AREA);
        small.convertTo(small, CV_32F);
        return small;
    };
    // The radius shrinks with the images: 16 at s = 4 becomes 4.
    GuidedModel model = fit_guided_model(reduce(I), reduce(p), r / s, static_cast<float>(eps));
    // Enlarging the model, not the result, lets the full-size guide bring its sharp edges back.
    cv::resize(model.a, model.a, p.size(), 0, 0, cv::INTER_LINEAR);
    cv::resize(model.b, model.b, p.size(), 0, 0, cv::INTER_LINEAR);
    cv::Mat result;
    I.convertTo(result, CV_32F);
    parallel_rows(result.rows, result.cols, [&](int y) {
        const auto* a = model.a.ptr<float>(y);
        const auto* b = model.b.ptr<float>(y);
        auto* out = result.ptr<float>(y);
        for (int x = 0; x < result.cols; ++x) out[x] = a[x] * out[x] + b[x];
    });
    result.convertTo(q, ddepth);
}

void GuidedFilterGray(const cv::Mat& guide, cv::Mat& p, int r, double eps) {
    QV_ASSERT(guide.type() == CV_8UC1 && p.type() == CV_32FC1 && guide.size() == p.size());
    // Later strips need the rows above them as they were before smoothing.
    const cv::Mat input = p.clone();
    const int rows = std::max(4 * r, 64); // at a time: planes of doubles are large
    for (int begin = 0; begin < p.rows; begin += rows) {
        const int end = std::min(begin + rows, p.rows);
        // Averaging the models reaches r rows, and the windows under them r more. With r = 8, the
        // strip 64..128 reads rows 48..144 and joins its neighbours without a seam.
        const cv::Range around(std::max(begin - 2 * r, 0), std::min(end + 2 * r, p.rows));
        cv::Mat light;
        guide.rowRange(around).convertTo(light, CV_32F);
        // boxFilter reads past a row range into the parent image; the clone makes p end where the
        // guide's strip ends.
        const GuidedModel model =
            fit_guided_model(light, input.rowRange(around).clone(), r, eps, cv::BORDER_REPLICATE, {}, {}, CV_64F);
        parallel_rows(end - begin, p.cols, [&](int row) {
            const int y = begin + row;
            const auto* a = model.a.ptr<double>(y - around.start);
            const auto* b = model.b.ptr<double>(y - around.start);
            const auto* from = guide.ptr<std::uint8_t>(y);
            auto* out = p.ptr<float>(y);
            for (int x = 0; x < p.cols; ++x) out[x] = static_cast<float>(a[x] * from[x] + b[x]);
        });
    }
}

} // namespace nyxe
