/*
 * Describes a point by comparing pairs of 7 x 7 boxes around it, one bit per pair, and counts the
 * bits in which two descriptors differ. For a single point the boxes come from a sum table of its
 * patch; for several, from one blurred copy of the whole image. The two ways compare in opposite
 * senses and swap x and y, so descriptors are comparable only when made the same way.
 */
#include "registration/descriptor.h"

#include <algorithm>
#include <bit>

#include <opencv2/imgproc.hpp>

#include "registration/point_pairs.h"

namespace nyxe::registration {

namespace {

constexpr int kBox = 3;    // boxes of 7 x 7 pixels average the noise out
constexpr int kReach = 13; // farthest box centre of the pattern, in pixels
constexpr int kRadius = kReach + kBox;
constexpr int kSide = 2 * kRadius + 1;

// Entry (x, y) is the sum of the patch's pixels above and left of (x, y).
using SumTable = std::array<std::array<int, kSide + 1>, kSide + 1>;

SumTable sum_patch(const cv::Mat& image, cv::Point point) {
    SumTable sums{};
    for (std::size_t i = 0; i < kSide; ++i) {
        const int y = std::clamp(point.y - kRadius + static_cast<int>(i), 0, image.rows - 1);
        const auto* row = image.ptr<std::uint8_t>(y);
        int run = 0;
        for (std::size_t j = 0; j < kSide; ++j) {
            run += row[std::clamp(point.x - kRadius + static_cast<int>(j), 0, image.cols - 1)];
            sums[i + 1][j + 1] = sums[i][j + 1] + run;
        }
    }
    return sums;
}

// With x = 13, `left` is 26 and the far edge 33, the table's last index; with x = -13, `left` is
// 0. Box centres may therefore lie at most 13 pixels from the point.
int box_sum(const SumTable& sums, int x, int y) {
    const auto left = static_cast<std::size_t>(x + kRadius - kBox);
    const auto top = static_cast<std::size_t>(y + kRadius - kBox);
    constexpr std::size_t kSize = 2 * kBox + 1;
    return sums[top + kSize][left + kSize] - sums[top][left + kSize] - sums[top + kSize][left] + sums[top][left];
}

} // namespace

Descriptor compute_binary_descriptor(const cv::Mat& image, cv::Point point) {
    const SumTable sums = sum_patch(image, point);
    Descriptor descriptor{};
    for (std::size_t i = 0; i < kPointPairs.size(); ++i) {
        const BoxPair& pair = kPointPairs[i];
        const bool brighter = box_sum(sums, pair.ax, pair.ay) > box_sum(sums, pair.bx, pair.by);
        descriptor[i / 64] |= std::uint64_t{brighter} << (i % 64);
    }
    return descriptor;
}

std::vector<Descriptor> lumfa_brief_descriptors(const cv::Mat& image, const std::vector<cv::Point2f>& points) {
    constexpr int kBorder = kReach + 1;
    cv::Mat means;
    cv::boxFilter(image, means, -1, {2 * kBox + 1, 2 * kBox + 1});
    // Box centres beyond the edge, at most 13 pixels out, can now be read without a check and
    // count as 0.
    cv::copyMakeBorder(means, means, kBorder, kBorder, kBorder, kBorder, cv::BORDER_CONSTANT);
    std::vector<Descriptor> descriptors(points.size());
    for (std::size_t i = 0; i < points.size(); ++i) {
        const cv::Point point(cvRound(points[i].x), cvRound(points[i].y));
        // A point that rounds to a place outside keeps its entry with all bits 0, so that
        // descriptors and points share their indices.
        if (!cv::Rect({}, image.size()).contains(point)) continue;
        const auto mean = [&](int x, int y) {
            return means.at<std::uint8_t>(point.y + kBorder + y, point.x + kBorder + x);
        };
        for (std::size_t k = 0; k < kPointPairs.size(); ++k) {
            const BoxPair& pair = kPointPairs[k];
            const bool darker = mean(pair.ay, pair.ax) < mean(pair.by, pair.bx);
            descriptors[i][k / 64] |= std::uint64_t{darker} << (k % 64);
        }
    }
    return descriptors;
}

int hamming256(const Descriptor& a, const Descriptor& b) {
    int bits = 0;
    for (std::size_t i = 0; i < a.size(); ++i) bits += std::popcount(a[i] ^ b[i]);
    return bits;
}

} // namespace nyxe::registration
