#include "raw/column_offsets.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/median.h"
#include "base/parallel.h"
#include "raw/exposures.h"

namespace nyxe {

namespace {

constexpr int kNear = 4; // columns beside one that stands out

// The mean of the columns around each one that have the same colours.
cv::Mat smooth(const cv::Mat& columns, int reach) {
    cv::Mat smoothed;
    cv::blur(columns.reshape(2), smoothed, {reach + 1, 1});
    return smoothed.reshape(1);
}

// How far each column lies above black, in one of every so many strips of the frame.
cv::Mat column_means(const _tag_RAWImage& frame, const cv::Mat& glow, int step) {
    constexpr int kStrip = 64; // rows that are looked at together
    cv::Mat means(frame.height / (step * kStrip), frame.width, CV_32FC1);
    parallel_each(means.rows, [&](int strip) {
        const int top = (strip * step + step / 2) * kStrip;
        std::vector<std::uint32_t> sums(static_cast<std::size_t>(frame.width));
        for (int y = top; y < top + kStrip; ++y) {
            const std::uint16_t* samples = frame.view().row(y);
            for (std::size_t x = 0; x < sums.size(); ++x) sums[x] += samples[x];
        }
        std::ranges::transform(sums, means.ptr<float>(strip),
                               [&](auto sum) { return static_cast<float>(sum) / kStrip; });
    });
    const auto black = [&](int x) { return (frame.black_level[x] + frame.black_level[2 + x]) / 2.0; };
    cv::Mat pairs = means.reshape(2);
    pairs -= cv::Scalar(black(0), black(1));
    if (glow.rows > 1) {
        cv::Mat glowing;
        cv::resize(glow, glowing, means.size());
        means -= glowing;
    }
    return means;
}

// What the darker exposures show of each column.
struct Columns {
    explicit Columns(int width)
        : black(1, width, CV_32FC1, 0.0f), weights(1, width, CV_32FC1, 1e-9f), bright(black.clone()) {}

    void add(const cv::Mat& darker, const cv::Mat& brightest, float share);

    cv::Mat black;   // times the weight
    cv::Mat weights; // by certainty: 1 / variance
    cv::Mat bright;  // what the brightest exposure shows there beside the columns around, times the weight
};

void Columns::add(const cv::Mat& darker, const cv::Mat& brightest, float share) {
    constexpr int kReach = 32;       // columns that a hand moves between two frames
    constexpr float kMostLight = 80; // in the darker one
    constexpr float kMostMore = 100; // than its share: beyond it a lamp has moved
    const int middle = darker.rows / 2;
    const cv::Mat changes = cv::abs(darker.row(middle) - darker.row(middle - 1)); // all strips have the same offsets
    std::vector<float> noise(changes.begin<float>(), changes.end<float>());
    const float least = 1 + std::pow(1.05f * median(noise), 2.0f);
    for (int i = 0; i < darker.rows; ++i) {
        const cv::Mat bright_strip = brightest.row(i);
        const ShownBlack shown(darker.row(i), bright_strip, share);
        const cv::Mat light = smooth(shown.light, kReach);
        const cv::Mat edges = shown.light - light; // which may lie elsewhere in the darker one
        cv::Mat certain = 1 / (edges.mul(edges) + least);
        certain.setTo(0, cv::max(light, shown.light) > kMostLight);
        certain.setTo(0, cv::abs(smooth(shown.black, kReach)) > kMostMore);
        weights += certain;
        black += shown.black.mul(certain);
        bright += (bright_strip - smooth(bright_strip, kNear)).mul(certain);
    }
}

// What surely is an offset: some columns stand out, and as much in the brightest exposure; upright slats, which the
// hand has moved between the two, do not. Or wide parts of the sensor differ.
cv::Mat sure_offsets(const Columns& columns) {
    constexpr float kSure = 5, kAlone = 3; // standard deviations, of any column and of one on an even sensor
    constexpr double kUnlike = 0.5, kUneven = 10, kPlain = 1.2;
    constexpr int kAround = 64;
    const cv::Mat black = columns.black / columns.weights, power = black.mul(black).mul(columns.weights);
    std::vector<float> powers(power.begin<float>(), power.end<float>());
    const float typical = std::max(median(powers) / 0.455f, 1.0f); // 1 is what noise alone has
    const cv::Mat offsets = black.mul(cv::max(1 - 1 / cv::max(power / (kAlone * kAlone), typical), 0));

    const cv::Mat fine = offsets - smooth(offsets, kNear);
    const double alike = fine.dot(columns.bright / columns.weights) / (fine.dot(fine) + 1e-9);
    const bool plain = *std::ranges::max_element(powers) > kSure * kSure && std::abs(alike - 1) < kUnlike;
    cv::Scalar mean, deviation;
    cv::meanStdDev(smooth(black, kAround), mean, deviation);
    return plain || (deviation[0] > kUneven && typical > kPlain) ? offsets : cv::Mat();
}

} // namespace

cv::Mat find_column_offsets(std::span<const _tag_RAWImage> frames, const _tag_RAWImage& longest, const cv::Mat& glow) {
    cv::Mat offsets;
    for (const int step : {4, 1}) { // some of the strips tell whether it is worth while
        const cv::Mat brightest = column_means(longest, glow, step);
        Columns columns(brightest.cols);
        for (const _tag_RAWImage& frame : frames)
            columns.add(column_means(frame, glow, step), brightest, share_of_light(frame, longest));
        offsets = sure_offsets(columns);
        if (offsets.empty()) break;
    }
    return offsets;
}

} // namespace nyxe
