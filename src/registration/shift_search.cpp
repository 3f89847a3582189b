#include "registration/shift_search.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/median.h"

namespace nyxe::registration {

namespace {

constexpr double kDetail = 5; // pixels: what is wider says little about the place
constexpr float kNoise = 3;   // times the median strength of a frequency
constexpr double kClear = 6;  // times the typical score of a wrong place: noise has no such score anywhere
constexpr std::size_t kMostShifts = 6;
constexpr int kApart = 1; // pixels around a place that are the same one

// Where between -0.5 and 0.5 a parabola through three values has its top, when the middle one is the largest.
double top_of(double before, double middle, double after) {
    const double bend = before - 2 * middle + after;
    return bend < 0 ? 0.5 * (before - after) / bend : 0;
}

// The best score comes first.
std::vector<cv::Point2d> shifts_that_stand_out(const cv::Mat_<float>& scores) {
    const double clear = kClear * cv::norm(scores) / std::sqrt(static_cast<double>(scores.total()));
    std::vector<cv::Point2d> shifts;
    cv::Mat_<float> left = scores.clone();
    while (shifts.size() < kMostShifts) {
        double best;
        cv::Point at;
        cv::minMaxLoc(left, nullptr, &best, nullptr, &at);
        if (!(best > clear)) break;
        // Shifts to the left and up stand at the far end.
        const auto around = [&](int x, int y) {
            return cv::Point((at.x + x + scores.cols) % scores.cols, (at.y + y + scores.rows) % scores.rows);
        };
        const auto score = [&](int x, int y) { return scores(around(x, y)); };
        const float beside = std::max({score(-1, 0), score(1, 0), score(0, -1), score(0, 1)});
        if (beside <= score(0, 0)) // else it is the slope of a better one
            shifts.emplace_back(
                at.x - (at.x > scores.cols / 2 ? scores.cols : 0) + top_of(score(-1, 0), score(0, 0), score(1, 0)),
                at.y - (at.y > scores.rows / 2 ? scores.rows : 0) + top_of(score(0, -1), score(0, 0), score(0, 1)));
        for (int y = -kApart; y <= kApart; ++y)
            for (int x = -kApart; x <= kApart; ++x) left(around(x, y)) = 0;
    }
    return shifts;
}

} // namespace

cv::Mat ShiftSearch::spectrum(const cv::Mat& picture) const {
    cv::Mat image;
    cv::remap(picture, image, from_x_, from_y_, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    const auto around = [](const cv::Mat& values) {
        cv::Mat mean;
        cv::GaussianBlur(values, mean, {}, kDetail, kDetail, cv::BORDER_REPLICATE);
        return mean;
    };
    cv::Mat result = image - around(image);
    // Each part of the picture counts by its size. Else a lamp that someone carries by would outshine all that stands.
    cv::Mat strength = around(result.mul(result));
    std::vector<float> strengths(strength.begin<float>(), strength.end<float>());
    cv::sqrt(strength + std::max(median(strengths), 1e-6f), strength);
    result = result.mul(window_) / strength;
    cv::dft(result, result, cv::DFT_COMPLEX_OUTPUT);
    return result;
}

ShiftSearch::ShiftSearch(const NoisePyramid& reference)
    : full_(reference[0].size()), plane_(reference.back().size()), from_x_(reference.back().size(), CV_32FC1),
      from_y_(from_x_.size(), CV_32FC1), reference_(reference.back()) {
    for (int y = 0; y < from_x_.rows; ++y)
        for (int x = 0; x < from_x_.cols; ++x) {
            const cv::Point2d on_sphere = plane_.from_pixels(cv::Point2d(x, y)) / kFocalLength;
            const double further = 1 / (1 - 0.25 * on_sphere.dot(on_sphere));
            const cv::Point2d seen = plane_.to_pixels(on_sphere * (kFocalLength * further));
            from_x_.at<float>(y, x) = static_cast<float>(seen.x);
            from_y_.at<float>(y, x) = static_cast<float>(seen.y);
        }
    cv::createHanningWindow(window_, from_x_.size(), CV_32FC1);
    cv::sqrt(window_, window_);
    spectrum_ = spectrum(reference_);
}

std::optional<Start> ShiftSearch::find(const NoisePyramid& frame) const {
    cv::Mat_<cv::Vec2f> products;
    cv::mulSpectrums(spectrum(frame.back()), spectrum_, products, 0, true);
    // Every frequency counts alike, or one long edge would outvote all that tells where along it the picture lies. Only
    // those that are lost in noise count less.
    std::vector<float> strengths;
    for (const cv::Vec2f& value : products) strengths.push_back(std::hypot(value[0], value[1]));
    const float noise = std::max(kNoise * median(strengths), 1e-6f);
    for (cv::Vec2f& value : products) value *= 1 / (std::hypot(value[0], value[1]) + noise);
    cv::Mat_<float> scores;
    cv::idft(products, scores, cv::DFT_REAL_OUTPUT);

    std::vector<Homography> ways; // between images of the coarsest level
    for (const cv::Point2d& shift : shifts_that_stand_out(scores))
        ways.push_back(plane_.to_pixels(turned_camera(shift / plane_.unit())));
    if (ways.empty()) return std::nullopt;
    Start start;
    const std::size_t way = camera_way(reference_, frame.back(), ways, start.others);
    start.camera = full_.to_pixels(plane_.from_pixels(ways[way]));
    return start;
}

} // namespace nyxe::registration
