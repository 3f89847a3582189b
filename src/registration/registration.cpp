#include "registration/registration.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/median.h"
#include "base/parallel.h"
#include "registration/ransac.h"
#include "registration/track.h"

namespace nyxe {

using namespace registration;

namespace {

constexpr int kBlock = 16;          // pixels
constexpr double kCalm = 0.25;      // the share of the blocks that show little but noise
constexpr double kCalmShare = 0.85; // what these show of its variance
constexpr double kRounding = 1.0 / 12;

// Steps that neighbours show in both directions at once, which little but noise makes.
double variance_of_block(const cv::Mat& gray, int left, int top) {
    int squares = 0;
    for (int y = top; y < top + kBlock; ++y) {
        const auto* upper = gray.ptr<std::uint8_t>(y) + left;
        const auto* lower = gray.ptr<std::uint8_t>(y + 1) + left;
        for (int x = 0; x < kBlock; ++x) {
            const int step = upper[x] - upper[x + 1] - lower[x] + lower[x + 1];
            squares += step * step;
        }
    }
    return squares / (4.0 * kBlock * kBlock);
}

double noise_of(const cv::Mat& gray) {
    std::vector<double> variances;
    for (int top = 0; top + kBlock < gray.rows; top += kBlock)
        for (int left = 0; left + kBlock < gray.cols; left += kBlock)
            variances.push_back(variance_of_block(gray, left, top));
    return std::sqrt(std::max(quantile(variances, kCalm) / kCalmShare, kRounding));
}

NoisePyramid pyramid_of(const cv::Mat& gray, double noise) {
    cv::Mat image;
    gray.convertTo(image, CV_32F, 1 / noise);
    return noise_pyramid(image);
}

} // namespace

Registration::Registration(const cv::Mat& reference)
    : reference_(reference), noise_(noise_of(reference)), tiles_(pyramid_of(reference, noise_)),
      shifts_(tiles_.pictures()) {}

std::optional<PlacedFrame> Registration::place(const cv::Mat& image) const {
    const NoisePyramid frame = pyramid_of(image, noise_);
    std::optional<Start> start = shifts_.find(frame);
    // What does not stand out in the picture as a whole may still have corners.
    if (!start) {
        const auto map = ransac_homography(track_frame(track_features(reference_), image), image.size());
        if (!map) return std::nullopt;
        start = Start{*map, {}};
    }
    const auto found = tiles_.refine(frame, *start);
    if (!found) return std::nullopt;
    return PlacedFrame(frame, *found);
}

std::optional<Homography> Registration::find(const cv::Mat& image) const {
    const std::optional<PlacedFrame> placed = place(image);
    if (!placed) return std::nullopt;
    return placed->camera({});
}

std::vector<std::optional<Homography>> BurstRegistration::find(const std::vector<cv::Mat>& images) {
    const std::size_t known = found_.size();
    found_.resize(known + images.size());
    std::vector<std::optional<Homography>> result(images.size());
    const auto each_image = [&](auto&& body) {
        parallel_each(static_cast<int>(images.size()), [&](int i) { body(static_cast<std::size_t>(i)); });
    };
    each_image([&](std::size_t i) {
        const std::optional<PlacedFrame> placed = registration_.place(images[i]);
        if (!placed) return;
        found_[known + i] = *placed;
        result[i] = placed->camera({});
    });
    each_image([&](std::size_t i) {
        if (result[i]) result[i] = found_[known + i].camera(found_);
    });
    return result;
}

} // namespace nyxe
