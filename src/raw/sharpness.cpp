// The two greens of a Bayer cell see the same scene, each with noise of its own. So the product of their gradients is
// on average that of the scene alone, however dark it is. Frames are compared where they show the same: what the hand
// moves in at the border would matter more than a little blur.
#include "raw/sharpness.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kArea = 32;                         // cells across that share a brightness
constexpr std::array<int, 3> kScales = {1, 2, 4}; // cells: the finest tells most, unless noise hides it

// Both greens of the cells in the region, above black: CV_32FC2.
cv::Mat cut(const GreenSamples& greens, const cv::Rect& region) {
    cv::Mat cells(region.size(), CV_32FC2);
    const auto black = static_cast<float>(greens.black);
    for (int y = 0; y < cells.rows; ++y) {
        const std::int16_t* upper = greens.frame.row(2 * (region.y + y)) + 2 * region.x + greens.first;
        const std::int16_t* lower = greens.frame.row(2 * (region.y + y) + 1) + 2 * region.x + 1 - greens.first;
        auto* out = cells.ptr<cv::Vec2f>(y);
        for (int x = 0; x < cells.cols; ++x)
            out[x] = {static_cast<float>(upper[2 * x]) - black, static_cast<float>(lower[2 * x]) - black};
    }
    return cells;
}

// So small that little noise is left, and the same at every brightness.
cv::Mat overview(const GreenSamples& greens) {
    constexpr int kAcross = 96;
    const cv::Size cells(greens.frame.width() / 2, greens.frame.height() / 2);
    const int pixel = std::max(cells.width / kAcross, 1);
    cv::Mat small(cells.height / pixel, cells.width / pixel, CV_32FC1);
    for (int y = 0; y < small.rows; ++y) {
        std::vector<int> sums(static_cast<std::size_t>(small.cols));
        for (int row = 0; row < pixel; ++row) {
            const std::int16_t* upper = greens.frame.row(2 * (y * pixel + row)) + greens.first;
            for (std::size_t x = 0; x < sums.size(); ++x)
                for (int i = 0; i < pixel; ++i, upper += 2) sums[x] += *upper - greens.black;
        }
        for (std::size_t x = 0; x < sums.size(); ++x)
            small.at<float>(y, static_cast<int>(x)) = std::sqrt(static_cast<float>(std::max(sums[x], 0)));
    }
    return small;
}

// Where a frame shows what the first one shows at 0, in cells.
cv::Point shift_between(const cv::Mat& first, const cv::Mat& other, int cells_across) {
    constexpr double kFarthest = 0.125; // of the width: more is a mistake
    cv::Mat window;
    cv::createHanningWindow(window, first.size(), CV_32F);
    const cv::Point2d shift = cv::phaseCorrelate(first, other, window);
    if (!(std::hypot(shift.x, shift.y) < kFarthest * first.cols)) return {};
    const double pixel = std::max(cells_across / first.cols, 1);
    return {cvRound(shift.x * pixel), cvRound(shift.y * pixel)};
}

// What a frame shows in each area of the region, as CV_64FC1.
struct Areas {
    std::array<cv::Mat, kScales.size()> structure; // gradients of the scene, squared
    std::array<cv::Mat, kScales.size()> noise;     // variance of a green's gradients, by what the two differ in
    cv::Mat light;
    cv::Mat clipped; // CV_8UC1

    Areas(const GreenSamples& greens, const cv::Rect& region) {
        const cv::Size size(region.width / kArea, region.height / kArea);
        const cv::Mat cells = cut(greens, region);
        light = cv::Mat::zeros(size, CV_64FC1);
        clipped = cv::Mat::zeros(size, CV_8UC1);
        const float limit = 0.9f * static_cast<float>(greens.white - greens.black);
        for (int y = 0; y < cells.rows; ++y)
            for (int x = 0; x < cells.cols; ++x) {
                const auto& cell = cells.at<cv::Vec2f>(y, x);
                light.at<double>(y / kArea, x / kArea) += cell[0] + cell[1];
                if (std::max(cell[0], cell[1]) > limit) clipped.at<std::uint8_t>(y / kArea, x / kArea) = 1;
            }
        for (std::size_t i = 0; i < kScales.size(); ++i) {
            structure[i] = cv::Mat::zeros(size, CV_64FC1);
            noise[i] = cv::Mat::zeros(size, CV_64FC1);
            cv::Mat pixels;
            cv::resize(cells, pixels, region.size() / kScales[i], 0, 0, cv::INTER_AREA);
            add_gradients(pixels, kArea / kScales[i], structure[i], noise[i]);
        }
    }

private:
    static void add_gradients(const cv::Mat& pixels, int area, cv::Mat& structure, cv::Mat& noise) {
        for (int y = 0; y < pixels.rows - 1; ++y) {
            const auto* row = pixels.ptr<cv::Vec2f>(y);
            const auto* below = pixels.ptr<cv::Vec2f>(y + 1);
            for (int x = 0; x < pixels.cols - 1; ++x) {
                const cv::Vec2f across = row[x + 1] - row[x], down = below[x] - row[x];
                const float apart = across[0] - across[1], apart_down = down[0] - down[1];
                structure.at<double>(y / area, x / area) += across[0] * across[1] + down[0] * down[1];
                noise.at<double>(y / area, x / area) += (apart * apart + apart_down * apart_down) / 2;
            }
        }
    }
};

// How much each area counts. The brighter it is, the more noise it has, and the larger its gradients are.
cv::Mat shares(const std::vector<Areas>& frames) {
    cv::Mat light = cv::Mat::zeros(frames[0].light.size(), CV_64FC1);
    cv::Mat clipped = cv::Mat::zeros(light.size(), CV_8UC1);
    for (const Areas& frame : frames) {
        light += cv::max(frame.light, 0.0) / static_cast<double>(frames.size());
        clipped |= frame.clipped;
    }
    cv::Mat share = 1 / (light + cv::mean(light)[0] / 4 + 1e-9);
    // A lamp that clips draws a trail with sharp edges when it is blurred.
    cv::dilate(clipped, clipped, cv::Mat());
    if (cv::countNonZero(clipped) < static_cast<int>(clipped.total())) share.setTo(0, clipped);
    return share;
}

} // namespace

GreenSamples greens_of(const _tag_RAWImage& frame) {
    const std::array<int, 4> at = bayer_positions(frame.bayer);
    return {{reinterpret_cast<const std::int16_t*>(frame.data), frame.width, frame.height, frame.step},
            std::min(at[kGreenOnRed], at[kGreenOnBlue]),
            static_cast<int>(frame.black_level[at[kGreenOnRed]]),
            (1 << frame.depth) - 1};
}

std::vector<Sharpness> compare_sharpness(const std::vector<GreenSamples>& frames, const cv::Rect& region) {
    std::vector<Sharpness> result(frames.size());
    const cv::Size size = region.size() / kArea * kArea;
    if (frames.empty() || size.empty()) return result;
    const cv::Size cells(frames[0].frame.width() / 2, frames[0].frame.height() / 2);
    const cv::Mat first = overview(frames[0]);
    std::vector<Areas> areas(frames.size(), Areas(frames[0], {region.tl(), size}));
    parallel_each(static_cast<int>(frames.size()) - 1, [&](int i) {
        const GreenSamples& frame = frames[static_cast<std::size_t>(i) + 1];
        const cv::Point at = region.tl() + shift_between(first, overview(frame), cells.width);
        areas[static_cast<std::size_t>(i) + 1] = Areas(
            frame,
            {{std::clamp(at.x, 0, cells.width - size.width), std::clamp(at.y, 0, cells.height - size.height)}, size});
    });

    const cv::Mat share = shares(areas);
    const auto count = static_cast<double>(frames.size());
    std::vector<double> light, squares(frames.size()); // of the contrasts
    for (const Areas& frame : areas) light.push_back(share.dot(frame.light));
    double mean_light = 0;
    for (const double l : light) mean_light += l / count;
    double total = 0, variance = 0;
    for (std::size_t scale = 0; scale < kScales.size(); ++scale) {
        std::vector<double> structure;
        double mean = 0, noise = 0;
        for (std::size_t i = 0; i < areas.size(); ++i) {
            const double brightness = std::max(light[i] / mean_light, 0.01);
            structure.push_back(share.dot(areas[i].structure[scale]) / (brightness * brightness));
            mean += structure.back() / count;
            noise += cv::norm(share.mul(areas[i].noise[scale]), cv::NORM_L2SQR) / count;
        }
        if (mean <= 0) continue;
        constexpr double kLeastError = 0.02; // scenes move and lights flicker
        const double error = noise / std::pow(mean * kArea / kScales[scale], 2);
        const double weight = 1 / (error + kLeastError * kLeastError);
        for (std::size_t i = 0; i < areas.size(); ++i) squares[i] += weight * structure[i] / mean;
        total += weight;
        variance += weight * weight * error;
    }
    if (total <= 0) return result;
    const auto error = static_cast<float>(std::sqrt(variance) / total / 2);
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = {static_cast<float>(std::sqrt(std::max(squares[i] / total, 0.0))), error};
    return result;
}

} // namespace nyxe
