#include "registration/ways.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include <opencv2/imgproc.hpp>

#include "registration/camera_motion.h"

namespace nyxe::registration {

namespace {

constexpr double kAround = 2.5;     // pixels that have a say about one
constexpr double kClearly = 1.3;    // noise makes no such difference between two motions
constexpr double kUsualWay = 0.015; // of the picture's longer side

// What remains of the difference around each pixel of the reference when the frame moves like this.
cv::Mat difference(const cv::Mat& reference, const cv::Mat& frame, const Homography& way) {
    cv::Mat moved, mean;
    cv::warpPerspective(frame, moved, matrix_of(way), frame.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP,
                        cv::BORDER_REPLICATE);
    moved -= reference;
    cv::GaussianBlur(moved, mean, {}, 2 * kAround); // it may be a little brighter
    moved -= mean;
    cv::multiply(moved, moved, moved);
    cv::GaussianBlur(moved, moved, {}, kAround);
    return moved;
}

// How likely a hand moves the picture that far.
double likely(const Homography& way, cv::Size size) {
    const cv::Point2d middle(0.5 * size.width, 0.5 * size.height);
    const double times = cv::norm(map_point(way, middle) - middle) / (kUsualWay * std::max(size.width, size.height));
    return std::pow(1 + times * times, -0.75);
}

cv::Mat least(const std::vector<cv::Mat>& differences, std::size_t without) {
    cv::Mat result(differences[0].size(), CV_32FC1, cv::Scalar(1e30));
    for (std::size_t i = 0; i < differences.size(); ++i)
        if (i != without) cv::min(result, differences[i], result);
    return result;
}

// How much better a motion explains each pixel than all others do, as a logarithm.
cv::Mat explained_alone(const std::vector<cv::Mat>& differences, std::size_t way) {
    constexpr double kNoise = 0.1;
    cv::Mat times;
    cv::log(least(differences, way) / cv::max(differences[way], 1e-6), times);
    return cv::max(times - kNoise, 0);
}

// The brightest things in the picture, with their rims.
cv::Mat lights(const cv::Mat& reference) {
    constexpr double kBright = 0.5; // of the brightest
    constexpr int kRim = 2;         // pixels
    double brightest;
    cv::minMaxLoc(reference, nullptr, &brightest);
    cv::Mat mask;
    cv::dilate(reference > kBright * brightest, mask, cv::Mat::ones(2 * kRim + 1, 2 * kRim + 1, CV_8UC1));
    return mask;
}

// Every part of the picture in which something can be told has the same say, however clear it is.
std::vector<double> votes_of_parts(const std::vector<cv::Mat>& explained) {
    const cv::Size parts(6, 4);
    constexpr double kLittle = 0.1;  // no more tells little
    constexpr double kAnyway = 0.01; // what a way has that explains nothing alone
    std::vector<cv::Mat> means(explained.size());
    cv::Mat all(parts, CV_32FC1, cv::Scalar(kLittle));
    for (std::size_t i = 0; i < explained.size(); ++i) {
        cv::resize(explained[i], means[i], parts, 0, 0, cv::INTER_AREA);
        all += means[i];
    }
    std::vector<double> votes;
    for (const cv::Mat& mean : means) votes.push_back(kAnyway + cv::mean(mean / all)[0]);
    return votes;
}

// Likewise for the lights alone, which count by their size.
std::vector<double> votes_of_lights(const std::vector<cv::Mat>& explained, const cv::Mat& reference) {
    constexpr double kLittle = 30; // pixels
    const cv::Mat mask = lights(reference);
    std::vector<double> votes;
    double all = kLittle;
    for (const cv::Mat& image : explained) {
        votes.push_back(cv::mean(image, mask)[0] * cv::countNonZero(mask));
        all += votes.back();
    }
    for (double& vote : votes) vote /= all;
    return votes;
}

} // namespace

// It explains parts of the picture that no other does. But a crowd may fill more of it than what stands still, or show
// more than a plain wall. Then lamps and windows tell, which seldom walk, and that hands which hold a camera don't go
// as far as those who pass.
std::size_t camera_way(const cv::Mat& reference, const cv::Mat& frame, const std::vector<Homography>& ways,
                       cv::Mat& others) {
    if (ways.size() < 2) return 0;
    std::vector<cv::Mat> differences, explained;
    for (const Homography& way : ways) differences.push_back(difference(reference, frame, way));
    for (std::size_t i = 0; i < ways.size(); ++i) explained.push_back(explained_alone(differences, i));
    const std::vector<double> parts = votes_of_parts(explained), shine = votes_of_lights(explained, reference);
    std::size_t best = 0;
    double most = 0;
    for (std::size_t i = 0; i < ways.size(); ++i) {
        const double score = parts[i] * std::exp(shine[i]) * likely(ways[i], reference.size());
        if (score <= most) continue;
        most = score;
        best = i;
    }
    others = least(differences, best);
    return best;
}

cv::Mat passing(const cv::Mat& reference, const cv::Mat& frame, const Homography& camera, const cv::Mat& others) {
    if (others.empty()) return {};
    return difference(reference, frame, camera) > kClearly * others;
}

} // namespace nyxe::registration
