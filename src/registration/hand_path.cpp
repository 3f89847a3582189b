#include "registration/hand_path.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kSide = HandPath::kSide;
constexpr int kMargin = HandPath::kMargin;
constexpr double kCertain = 3; // standard errors
constexpr float kLongest = 2 * (kMargin - 1);

// The squared difference between a piece and the sharp one, moved along the way, apart from one in brightness.
double difference(const cv::Mat& sharp, const cv::Mat& blurred, const HandSteps& steps) {
    float sum = 0, squares = 0;
    for (int y = 0; y < kSide; ++y) {
        std::array<float, kSide> row;
        std::copy_n(blurred.ptr<float>(y), kSide, row.begin());
        for (int i = -steps.reach(); i <= steps.reach(); ++i) {
            const cv::Point2f at = steps.step * static_cast<float>(i);
            const int dx = cvFloor(at.x), dy = cvFloor(at.y);
            const float part = at.x - static_cast<float>(dx) + at.y - static_cast<float>(dy); // one of them is 0
            const float* near = sharp.ptr<float>(kMargin + y + dy) + kMargin + dx;
            const float* next = at.x == static_cast<float>(dx) ? near + sharp.step1() : near + 1;
            const float near_share = steps.share(i) * (1 - part), next_share = steps.share(i) * part;
            for (int x = 0; x < kSide; ++x)
                row[static_cast<std::size_t>(x)] -= near_share * near[x] + next_share * next[x];
        }
        for (const float apart : row) sum += apart, squares += apart * apart;
    }
    return squares - sum * sum / (kSide * kSide);
}

// The other frame's pieces lie between its pixels, which smooths them; so the sharp ones are smoothed as much as that
// does on average.
constexpr std::array<float, 3> kSmoothing = {1 / 12.0f, 10 / 12.0f, 1 / 12.0f};

cv::Mat smoothed(const cv::Mat& piece) {
    cv::Mat result;
    cv::sepFilter2D(piece, result, CV_32F, kSmoothing, kSmoothing);
    return result;
}

// How much of the variance of the sharp frame's noise is left after all that.
double noise_left(const HandSteps& steps) {
    cv::Mat kernel(2 * kMargin + 3, 2 * kMargin + 3, CV_32FC1, cv::Scalar(0));
    for (int i = -steps.reach(); i <= steps.reach(); ++i) {
        const cv::Point2f at = steps.step * static_cast<float>(i);
        const cv::Point near(cvFloor(at.x), cvFloor(at.y));
        const cv::Point2f part = at - cv::Point2f(near);
        const cv::Point next = near + (part.y > 0 ? cv::Point(0, 1) : cv::Point(1, 0));
        const cv::Point middle(kMargin + 1, kMargin + 1);
        kernel.at<float>(near + middle) += steps.share(i) * (1 - part.x - part.y);
        kernel.at<float>(next + middle) += steps.share(i) * (part.x + part.y);
    }
    const cv::Mat all = smoothed(kernel);
    return all.dot(all);
}

} // namespace

HandSteps::HandSteps(cv::Point2f way) {
    const float length = std::max(std::fabs(way.x), std::fabs(way.y));
    if (length <= 0) return;
    // Exactly 1 along the main axis.
    step = std::fabs(way.x) == length ? cv::Point2f(1, way.y / way.x) : cv::Point2f(way.x / way.y, 1);
    half = length / 2;
    float sum = 0;
    for (int i = -reach(); i <= reach(); ++i) sum += share(i);
    whole = 1 / sum;
}

HandPath::HandPath(std::vector<cv::Mat> sharp, std::vector<float> noise)
    : sharp_(std::move(sharp)), noise_(std::move(noise)) {
    for (cv::Mat& piece : sharp_) piece = smoothed(piece);
}

double HandPath::misfit(const std::vector<cv::Mat>& blurred, cv::Point2f way) const {
    const HandSteps steps(way);
    // The longer the way, the less is left of the sharp frame's noise: that alone makes none better.
    const double left = noise_left(steps) * (kSide * kSide - 1);
    double sum = 0;
    for (std::size_t i = 0; i < sharp_.size(); ++i) {
        const double noise = noise_[i] * left;
        sum += (difference(sharp_[i], blurred[i], steps) - noise) / noise_[i];
    }
    return sum;
}

cv::Point2f HandPath::find(const std::vector<cv::Mat>& blurred) const {
    constexpr int kDirections = 8;
    std::vector<cv::Point2f> ways = {{0, 0}};
    cv::Point2f best = {};
    double least = 1e300;
    const auto try_all = [&] {
        std::vector<double> misfits(ways.size());
        parallel_each(static_cast<int>(ways.size()), [&](int i) {
            misfits[static_cast<std::size_t>(i)] = misfit(blurred, ways[static_cast<std::size_t>(i)]);
        });
        const auto found = std::min_element(misfits.begin(), misfits.end());
        if (*found >= least) return false;
        least = *found;
        best = ways[static_cast<std::size_t>(found - misfits.begin())];
        return true;
    };
    try_all();
    const double sharpest = least;
    for (const float length : {2.0f, 4.5f, 8.0f, 13.0f}) {
        ways.clear();
        for (int i = 0; i < kDirections; ++i) {
            const auto angle = static_cast<float>(CV_PI) * static_cast<float>(i) / kDirections;
            ways.push_back(cv::Point2f(std::cos(angle), std::sin(angle)) * length);
        }
        if (!try_all()) break;
    }
    // Pieces that are not quite in their place look blurred too, but in all directions; and a little less misfit may be
    // chance. It counts in units of the noise's variance.
    const double chance = kCertain * kSide * std::sqrt(static_cast<double>(sharp_.size()));
    const double athwart = misfit(blurred, {-best.y, best.x});
    if (std::min(sharpest, athwart) - least < chance) return {};
    for (float step = 1.5f; step > 0.3f; step /= 2) {
        ways.clear();
        for (int y = -1; y <= 1; ++y)
            for (int x = -1; x <= 1; ++x) {
                const cv::Point2f way = best + cv::Point2f(static_cast<float>(x), static_cast<float>(y)) * step;
                if (std::max(std::fabs(way.x), std::fabs(way.y)) <= kLongest) ways.push_back(way);
            }
        try_all();
    }
    return best;
}

} // namespace nyxe
