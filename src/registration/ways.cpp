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
constexpr double kMost = 0.5;       // of the picture: no crowd fills as much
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
    return std::pow(1 + times * times, -1.5);
}

cv::Mat least(const std::vector<cv::Mat>& differences, std::size_t without) {
    cv::Mat result(differences[0].size(), CV_32FC1, cv::Scalar(1e30));
    for (std::size_t i = 0; i < differences.size(); ++i)
        if (i != without) cv::min(result, differences[i], result);
    return result;
}

struct Share {
    double pixels; // of the picture that a motion explains clearly better than any other
    double better; // the sum over all pixels of how much better, as a logarithm
};

Share explained_alone(const std::vector<cv::Mat>& differences, std::size_t way) {
    constexpr double kNoise = 0.1;
    cv::Mat times;
    cv::log(least(differences, way) / cv::max(differences[way], 1e-6), times);
    return {cv::countNonZero(times > std::log(kClearly)) / static_cast<double>(times.total()),
            cv::sum(cv::max(times - kNoise, 0))[0]};
}

} // namespace

// It explains much of the picture that no other does. But a crowd may fill more of it than what stands still, or show
// more than a plain wall: then it tells that hands which hold a camera don't go as far as those who pass.
std::size_t camera_way(const cv::Mat& reference, const cv::Mat& frame, const std::vector<Homography>& ways,
                       cv::Mat& others) {
    if (ways.size() < 2) return 0;
    std::vector<cv::Mat> differences;
    for (const Homography& way : ways) differences.push_back(difference(reference, frame, way));
    std::size_t best = 0;
    double most = 0;
    for (std::size_t i = 0; i < ways.size(); ++i) {
        const Share alone = explained_alone(differences, i);
        if (alone.pixels > kMost) {
            best = i;
            break;
        }
        const double score = alone.better * likely(ways[i], reference.size());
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
