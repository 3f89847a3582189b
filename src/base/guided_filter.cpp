#include "base/guided_filter.h"

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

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
            a[x] = (ip[x] - i[x] * q[x]) / (ii[x] - i[x] * i[x] + eps);
            b[x] = q[x] - a[x] * i[x];
        }
    });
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
    GuidedModel model = fit_guided_model(reduce(I), reduce(p), r / s, static_cast<float>(eps));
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

} // namespace nyxe
