#include "raw/sensor_glow.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "base/between.h"
#include "base/median.h"
#include "base/parallel.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kReach = 5; // blocks that are smoothed together

cv::Mat smooth(const cv::Mat& values) {
    cv::Mat smoothed;
    cv::GaussianBlur(values, smoothed, {kReach, kReach}, 0, 0, cv::BORDER_REPLICATE);
    return smoothed;
}

// Where black lies in each block, as the darkest exposure shows it beside its share of the brightest one.
struct Black {
    Black(const BlockMeans& darkest, const BlockMeans& brightest, float share);

    bool known(std::size_t block) const {
        constexpr float kMostLight = 40;
        return lights[block] < kMostLight;
    }

    std::vector<float> lights; // in the darkest exposure
    std::vector<float> levels;
    float even;  // where nothing glows; it may be higher than reported
    float noise; // of samples and rows
};

Black::Black(const BlockMeans& darkest, const BlockMeans& brightest, float share) {
    constexpr double kEven = 0.25; // of the dark blocks, at least
    const auto cols = static_cast<std::size_t>(darkest.cols);
    std::vector<float> dark, changes;
    for (std::size_t block = 0; block < darkest.means.size(); ++block) {
        const DarkerSample sample(darkest.light(block), brightest.light(block), share);
        lights.push_back(sample.light);
        levels.push_back(sample.black);
        if (!known(block)) continue;
        dark.push_back(levels.back());
        if (block >= cols && known(block - cols)) changes.push_back(std::abs(levels[block] - levels[block - cols]));
    }
    even = quantile(dark, kEven);
    noise = 1.05f * median(changes);
}

// By how much black lies higher in each block than where nothing glows.
cv::Mat find_glow(const Black& black, cv::Size size) {
    constexpr float kDoubt = 1; // of the light: lamps flicker
    constexpr int kRounds = 3;  // each finds some of the peak that the one before has levelled
    cv::Mat higher(size, CV_32FC1, 0.0f), known(size, CV_32FC1, 1e-3f), glow(size, CV_32FC1, 0.0f);
    for (std::size_t block = 0; block < black.levels.size(); ++block) {
        if (!black.known(block)) continue;
        const float more = black.levels[block] - black.even, doubt = kDoubt * std::max(black.lights[block], 0.0f);
        higher.at<float>(static_cast<int>(block)) = more - std::clamp(more, -doubt, doubt);
        known.at<float>(static_cast<int>(block)) = 1;
    }
    for (int round = 0; round < kRounds; ++round) {
        cv::Mat rest = higher - glow;
        cv::medianBlur(rest, rest, 5); // a light that the hand has moved is small beside a glow
        glow += smooth(rest.mul(known)) / smooth(known);
    }
    glow = cv::max(glow, 0);
    for (int x = 0; x < glow.cols; ++x) { // columns as a whole may have offsets of another kind
        double least = 0;
        cv::minMaxLoc(glow.col(x), &least);
        glow.col(x) -= least;
    }
    return glow;
}

// What is less may be noise.
float least_glow(const Black& black) {
    constexpr float kLeast = 24, kSure = 3; // deviations
    return std::max(kLeast, kSure * black.noise);
}

// Electronics lie beside the sensor, so it glows most at an edge. What is brightest further in is a light.
bool begins_at_edge(const cv::Mat& glow) {
    constexpr int kEdge = 8; // a share of the frame
    cv::Point peak;
    cv::minMaxLoc(glow, nullptr, nullptr, nullptr, &peak);
    const int x = std::min(peak.x, glow.cols - 1 - peak.x), y = std::min(peak.y, glow.rows - 1 - peak.y);
    return kEdge * x < glow.cols || kEdge * y < glow.rows;
}

// A sensor glows while every frame is taken, so none can be darker there. Where one is, a light has moved.
bool glows_in_all(const cv::Mat& glow, const Black& black, std::span<const BlockMeans> blocks) {
    constexpr float kChance = 0.5f; // of the least glow that is taken out, for what is smoothed
    const float chance = kChance * least_glow(black);
    return std::ranges::all_of(blocks, [&](const BlockMeans& frame) {
        float darkest = black.even, least = black.even; // black may lie lower in this frame
        for (std::size_t block = 0; block < frame.means.size(); ++block) {
            const float strength = glow.at<float>(static_cast<int>(block)), light = frame.light(block);
            if (strength < chance) darkest = std::min(darkest, light);
            least = std::min(least, light - strength);
        }
        return least > darkest - chance;
    });
}

void subtract(const _tag_RAWImage& frame, const cv::Mat& glow, const BlockMeans& blocks) {
    const int size = static_cast<int>(std::lround(blocks.row_height * frame.height));
    const int clipped = static_cast<int>(clipped_level(frame.depth));
    std::vector<Between> columns;
    for (int x = 0; x < frame.width; ++x)
        columns.emplace_back(std::min(x, glow.cols * size - 1), glow.cols * size, glow.cols);
    parallel_rows(frame.height, frame.width, [&](int y) {
        const Between at(std::min(y, glow.rows * size - 1), glow.rows * size, glow.rows);
        std::vector<float> line(static_cast<std::size_t>(glow.cols));
        for (int i = 0; i < glow.cols; ++i)
            line[static_cast<std::size_t>(i)] =
                glow.at<float>(at.first, i) + at.share * (glow.at<float>(at.second, i) - glow.at<float>(at.first, i));
        std::uint16_t* row = frame.view().row(y);
        for (int x = 0; x < frame.width; ++x) {
            const Between& column = columns[static_cast<std::size_t>(x)];
            const float left = line[static_cast<std::size_t>(column.first)];
            const float more = left + column.share * (line[static_cast<std::size_t>(column.second)] - left);
            if (row[x] < clipped)
                row[x] =
                    static_cast<std::uint16_t>(std::max(static_cast<int>(static_cast<float>(row[x]) - more + 0.5f), 0));
        }
    });
}

} // namespace

bool calm_sensor_glow(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks) {
    constexpr float kLargestShare = 0.3f;
    const _tag_RAWImage &darkest = frames.front(), &brightest = frames.back();
    const float share = share_of_light(darkest, brightest);
    if (!(share < kLargestShare)) return false;
    const Black black(blocks.front(), blocks.back(), share);
    const cv::Mat glow = find_glow(black, {blocks.front().cols, blocks.front().rows});
    double most = 0;
    cv::minMaxLoc(glow, nullptr, &most);
    if (most < least_glow(black) || !begins_at_edge(glow) || !glows_in_all(glow, black, blocks)) return false;
    for (const _tag_RAWImage& frame : frames) subtract(frame, glow, blocks.front());
    return true;
}

} // namespace nyxe
