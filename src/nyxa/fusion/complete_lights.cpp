#include "nyxa/fusion/complete_lights.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"
#include "nyxa/fusion/light_areas.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Two exposures on one scale, on which white of the brighter one is 1.
struct Comparison {
    Comparison(const Exposure& dark, const Exposure& bright, float noise_left)
        : size(dark.samples.size()), white(bright.gain * static_cast<float>(white_level(bright.bits))),
          darker(dark, white), brighter(bright, white), noise(noise_left) {}

    BayerCell noise_of(BayerCell light) const { return root(noise * (light + 2 * noise)); } // reading adds some

    // Whether the darker exposure shows something else in this cell.
    bool differs(int x, int y) const {
        constexpr float kDifferent = 0.09f, kNoise = 2.8f;
        constexpr float kBlur = 0.25f; // cells by which bright things look larger in the darker exposure
        const auto [light, seen, edges] = means_around(x, y);
        const BayerCell difference = most(light - seen - kBlur * edges, seen - light) - kNoise * noise_of(seen);
        return highest(difference / (seen + 0.1f)) > kDifferent;
    }

    // Whether the brighter exposure shows something darker in this cell than the other does anywhere around: a wire
    // that swings before a lamp, too thin for means.
    bool hides_light(int x, int y) const {
        constexpr float kHidden = 0.45f;
        BayerCell around = clip(darker.at(x, y));
        for (int j = std::max(y - 2, 0); j <= std::min(y + 2, size.height - 2); j += 2)
            for (int i = std::max(x - 2, 0); i <= std::min(x + 2, size.width - 2); i += 2)
                around = least(around, clip(darker.at(i, j)));
        return highest(around - clip(brighter.at(x, y))) > kHidden;
    }

    // Of both exposures, as if the darker one were clipped, too, and how much the brighter one changes from cell to
    // cell. A single cell of the darker one has too much noise.
    std::array<BayerCell, 3> means_around(int x, int y) const {
        constexpr int kReach = 4; // samples
        BayerCell light = {}, seen = {}, edges = {};
        float cells = 0;
        for (int j = std::max(y - kReach, 0); j <= std::min(y + kReach, size.height - 2); j += 2)
            for (int i = std::max(x - kReach, 0); i <= std::min(x + kReach, size.width - 2); i += 2) {
                light += clip(darker.at(i, j));
                const BayerCell bright = clip(brighter.at(i, j));
                seen += bright;
                edges += size_of(bright - clip(brighter.at(std::max(i - 2, 0), std::max(j - 2, 0))));
                ++cells;
            }
        return {light / cells, seen / cells, edges / cells};
    }

    const cv::Size size;
    const float white;
    const CellView darker, brighter;
    const float noise;
};

// Beside things that have moved a cell shows their edge.
cv::Mat with_edges(const cv::Mat& moved) {
    constexpr int kEdge = 3; // cells
    cv::Mat wide;
    cv::dilate(moved, wide, cv::Mat::ones(2 * kEdge + 1, 2 * kEdge + 1, CV_8U));
    return wide;
}

class Completion {
public:
    Completion(const Exposure& darker, const Exposure& brighter, float noise, int bayer)
        : samples_(darker.samples), pair_(darker, brighter, noise), places_(bayer_positions(bayer)),
          areas_(pair_.darker, pair_.brighter, pair_.size, bayer) {}

    void write(float scale, int bits) {
        const cv::Mat same = compare();
        areas_.find_lights(same);
        const auto top = static_cast<float>(white_level(bits));
        areas_.each_highlight([&](int x, int y, BayerCell seen) {
            const BayerCell found = areas_.light_at(x, y, seen),
                            shown = without_noise(pair_.darker.at(x, y), seen, found);
            const float share = static_cast<float>(same.at<std::uint8_t>(y / 2, x / 2)) / 255;
            const BayerCell light = (found + share * (shown - found)) * pair_.white / scale + 0.5f;
            for (int i = 0; i < 4; ++i)
                samples_.at<std::uint16_t>(y + i / 2, x + i % 2) =
                    static_cast<std::uint16_t>(std::clamp(light[i], 0.0f, top));
        });
    }

private:
    // 255 for the cells (CV_8UC1) where the darker exposure shows the same, and for all that are no highlights.
    cv::Mat compare() const {
        cv::Mat moved(pair_.size / 2, CV_8UC1, cv::Scalar(0));
        areas_.each_highlight([&](int x, int y, BayerCell) {
            if (pair_.differs(x, y)) moved.at<std::uint8_t>(y / 2, x / 2) = 255;
        });
        cv::Mat same = ~with_edges(moved);
        cv::blur(same, same, {3, 3});
        return same;
    }

    // What a cell of the darker exposure shows, as bright as the brighter one knows it to be. Takes as much from the
    // difference to the `found` colour, and between the greens, as noise explains.
    BayerCell without_noise(BayerCell shown, BayerCell seen, BayerCell found) const {
        const BayerCell own = fit(shown, seen, shown);
        const BayerCell wanted = fit(found, seen, own), noise = pair_.noise_of(wanted);
        BayerCell calm = own + most(least(wanted - own, noise), -noise);
        const int green = places_[kGreenOnRed], other = places_[kGreenOnBlue];
        const float grid = std::clamp((calm[green] - calm[other]) / 2, -noise[green], noise[green]);
        calm[green] -= grid;
        calm[other] += grid;
        return calm;
    }

    cv::Mat samples_; // of the darker exposure
    const Comparison pair_;
    std::array<int, 4> places_;
    LightAreas areas_;
};

} // namespace

void complete_lights(const Exposure& darker, const Exposure& brighter, float noise, int bayer) {
    Completion(darker, brighter, noise, bayer).write(darker.gain, darker.bits);
}

cv::Mat moved_lights(const Exposure& darker, const Exposure& brighter, float noise) {
    constexpr int kLeastClipped = 10; // one cell of so many
    const Comparison pair(darker, brighter, noise);
    cv::Mat moved(pair.size / 2, CV_8UC1), clipped(moved.size(), CV_8UC1);
    parallel_rows(moved.rows, 4 * moved.cols, [&](int y) {
        for (int x = 0; x < moved.cols; ++x) {
            moved.at<std::uint8_t>(y, x) = pair.differs(2 * x, 2 * y) || pair.hides_light(2 * x, 2 * y) ? 255 : 0;
            clipped.at<std::uint8_t>(y, x) = highest(clip(pair.brighter.at(2 * x, 2 * y))) > kHighlight;
        }
    });
    cv::Mat labels, stats, centres;
    const int count = cv::connectedComponentsWithStats(with_edges(moved), labels, stats, centres, 8, CV_32S);
    std::vector<int> whites(static_cast<std::size_t>(count));
    for (int y = 0; y < labels.rows; ++y)
        for (int x = 0; x < labels.cols; ++x)
            whites[static_cast<std::size_t>(labels.at<int>(y, x))] += clipped.at<std::uint8_t>(y, x);
    parallel_rows(moved.rows, moved.cols, [&](int y) {
        for (int x = 0; x < moved.cols; ++x) {
            const int label = labels.at<int>(y, x), white = whites[static_cast<std::size_t>(label)];
            const bool taken = label != 0 && kLeastClipped * white > stats.at<int>(label, cv::CC_STAT_AREA);
            moved.at<std::uint8_t>(y, x) = taken ? 255 : 0;
        }
    });
    cv::blur(moved, moved, {3, 3});
    return moved;
}

} // namespace nyxe
