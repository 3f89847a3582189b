#include "registration/ways.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <utility>

#include <opencv2/imgproc.hpp>

#include "registration/camera_motion.h"

namespace nyxe::registration {

namespace {

constexpr double kAround = 2.5;     // pixels that have a say about one
constexpr double kClearly = 1.6;    // noise makes no such difference between two motions
constexpr double kUsualWay = 0.007; // of the picture's longer side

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

// How likely a hand moves the picture that far, as a logarithm. Some hands move much further than most.
double likely(const Homography& way, cv::Size size) {
    const cv::Point2d middle(0.5 * size.width, 0.5 * size.height);
    const double times = cv::norm(map_point(way, middle) - middle) / (kUsualWay * std::max(size.width, size.height));
    return -0.75 * std::log(1 + times * times);
}

// What remains of each pixel's difference at least when it goes another way than this one; nothing without another.
cv::Mat least_of_others(const Ways& ways, std::size_t way) {
    cv::Mat least;
    for (std::size_t i = 0; i < ways.size(); ++i) {
        if (i == way) continue;
        if (least.empty())
            least = ways[i].difference.clone();
        else
            cv::min(least, ways[i].difference, least);
    }
    return least;
}

// How much better a way explains each pixel than all others do, as a logarithm.
cv::Mat explained_alone(const Ways& ways, std::size_t way) {
    constexpr double kNoise = 0.1;
    cv::Mat times;
    cv::log(least_of_others(ways, way) / cv::max(ways[way].difference, 1e-6), times);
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
std::vector<cv::Mat> shares_of_parts(const std::vector<cv::Mat>& explained) {
    const cv::Size parts(12, 8);
    constexpr double kLittle = 0.1; // no more tells little
    std::vector<cv::Mat> shares(explained.size());
    cv::Mat all(parts, CV_32FC1, cv::Scalar(kLittle));
    for (std::size_t i = 0; i < explained.size(); ++i) {
        cv::resize(explained[i], shares[i], parts, 0, 0, cv::INTER_AREA);
        all += shares[i];
    }
    for (cv::Mat& share : shares) share /= all;
    return shares;
}

// How much of the lights goes each way. They count by their size.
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

// 1 when both go in the same places.
double likeness(const Signs& a, const Signs& b) {
    const double sizes = cv::norm(a.places) * cv::norm(b.places);
    return sizes > 0 ? a.places.dot(b.places) / sizes : 0;
}

// The best way of a frame when what goes like `still` does not move.
std::pair<std::size_t, double> best_way(const std::vector<Signs>& ways, const Signs& still, double weight) {
    std::pair<std::size_t, double> best(0, -std::numeric_limits<double>::infinity());
    for (std::size_t i = 0; i < ways.size(); ++i) {
        const double score = weight * ways[i].still + ways[i].hand + likeness(ways[i], still);
        if (score > best.second) best = {i, score};
    }
    return best;
}

// All frames show the same people, so that what each of them tells about who stands still is worth no more than what
// one does. But the hand is somewhere else in each.
std::vector<std::size_t> choose_together(const std::vector<std::vector<Signs>>& frames) {
    const auto in_doubt = std::count_if(frames.begin(), frames.end(), [](const auto& ways) { return ways.size() > 1; });
    const double weight = 1 / std::max(static_cast<double>(in_doubt), 1.0);
    std::vector<std::size_t> best(frames.size()), chosen(frames.size());
    double most = -std::numeric_limits<double>::infinity();
    for (const std::vector<Signs>& leader : frames)
        for (const Signs& still : leader) {
            double total = 0;
            for (std::size_t i = 0; i < frames.size(); ++i) {
                if (frames[i].size() < 2) continue;
                const auto [way, score] = best_way(frames[i], still, weight);
                chosen[i] = way;
                total += score;
            }
            if (total <= most) continue;
            most = total;
            best = chosen;
        }
    return best;
}

} // namespace

// The camera's way explains parts of the picture that no other does. But a crowd may fill more of it than what stands
// still, or show more than a plain wall. Then lamps and windows tell, which seldom walk, and that hands which hold a
// camera don't go as far as those who pass.
Ways compare_ways(const cv::Mat& reference, const cv::Mat& frame, const std::vector<Homography>& maps) {
    constexpr double kAnyway = 0.01; // what a way has that explains nothing alone
    constexpr double kLittle = 0.3;  // beside a way that explains everything; a crowd leaves more in doubt
    Ways ways;
    for (const Homography& map : maps) ways.push_back({map, {}, {}});
    if (ways.size() < 2) return ways;
    for (Way& way : ways) way.difference = difference(reference, frame, way.map);
    std::vector<cv::Mat> explained;
    for (std::size_t i = 0; i < ways.size(); ++i) explained.push_back(explained_alone(ways, i));
    const std::vector<cv::Mat> shares = shares_of_parts(explained);
    const std::vector<double> shine = votes_of_lights(explained, reference);
    double most = 0;
    for (std::size_t i = 0; i < ways.size(); ++i) {
        const double whole = cv::mean(shares[i])[0];
        most = std::max(most, whole);
        ways[i].signs = {shares[i], std::log(kAnyway + whole) + shine[i], likely(maps[i], reference.size())};
    }
    std::erase_if(ways, [&](const Way& way) { return cv::mean(way.signs.places)[0] < kLittle * most * most; });
    return ways;
}

std::vector<std::optional<Start>> CameraWays::choose(const std::vector<Ways>& frames) {
    const std::size_t earlier = known_.size();
    for (const Ways& ways : frames) {
        known_.emplace_back();
        for (const Way& way : ways) known_.back().push_back(way.signs);
    }
    const std::vector<std::size_t> chosen = choose_together(known_);
    std::vector<std::optional<Start>> starts(frames.size());
    for (std::size_t i = 0; i < frames.size(); ++i) {
        const std::size_t way = chosen[earlier + i];
        if (!frames[i].empty()) starts[i] = Start{frames[i][way].map, least_of_others(frames[i], way)};
    }
    return starts;
}

bool rather_stays(const cv::Mat& reference, const cv::Mat& frame, const Homography& way) {
    constexpr double kFar = 0.016;    // of the picture's longer side: hands seldom go further
    constexpr double kTooFar = 0.3;   // likewise, at a corner: none does
    constexpr double kClearer = 0.15; // how much better such a way explains each pixel, as a logarithm
    const cv::Point2d middle(0.5 * reference.cols, 0.5 * reference.rows), shift = map_point(way, middle) - middle;
    const double size = std::max(reference.cols, reference.rows);
    const UnitPlane plane(reference.size());
    if (plane.distance(plane.from_pixels(way), kNoMotion) > kTooFar * size) return true;
    if (cv::norm(shift) <= kFar * size) return false;
    // Noise is softer between pixels than on them: both maps lead as far between them.
    const cv::Matx33d back(1, 0, -std::round(shift.x), 0, 1, -std::round(shift.y), 0, 0, 1);
    Ways ways;
    for (const Homography& map : {way, map_of(back * matrix_of(way))})
        ways.push_back({map, difference(reference, frame, map), {}});
    return cv::mean(explained_alone(ways, 0) - explained_alone(ways, 1))[0] < kClearer;
}

cv::Mat passing(const cv::Mat& reference, const cv::Mat& frame, const Homography& camera, const cv::Mat& others) {
    if (others.empty()) return {};
    return difference(reference, frame, camera) > kClearly * others;
}

} // namespace nyxe::registration
