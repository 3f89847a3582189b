#include "nyxa/fusion/complete_lights.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"
#include "nyxa/fusion/light_areas.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

class Completion {
public:
    Completion(const Exposure& darker, const Exposure& brighter, float noise, int bayer)
        : samples_(darker.samples), white_(brighter.gain * static_cast<float>(white_level(brighter.bits))),
          darker_(darker, white_), brighter_(brighter, white_), noise_(noise), places_(bayer_positions(bayer)),
          areas_(darker_, brighter_, samples_.size(), bayer) {}

    void write(float scale, int bits) {
        const cv::Mat same = soften(compare(false));
        areas_.find_lights(same);
        const auto top = static_cast<float>(white_level(bits));
        areas_.each_highlight([&](int x, int y, BayerCell seen) {
            const BayerCell found = areas_.light_at(x, y, seen), shown = without_noise(darker_.at(x, y), seen, found);
            const float share = static_cast<float>(same.at<std::uint8_t>(y / 2, x / 2)) / 255;
            const BayerCell light = (found + share * (shown - found)) * white_ / scale + 0.5f;
            for (int i = 0; i < 4; ++i)
                samples_.at<std::uint16_t>(y + i / 2, x + i % 2) =
                    static_cast<std::uint16_t>(std::clamp(light[i], 0.0f, top));
        });
    }

    // 255 for the cells (CV_8UC1) where the darker exposure shows the same, of the highlights or `all`. Beside others
    // it shows the edge of what has moved.
    cv::Mat compare(bool all) const {
        constexpr float kDifferent = 0.09f, kNoise = 2.8f;
        constexpr float kBlur = 0.25f; // cells by which bright things look larger in the darker exposure
        constexpr int kEdge = 3;       // cells
        cv::Mat same(samples_.rows / 2, samples_.cols / 2, CV_8UC1, cv::Scalar(255));
        areas_.each_highlight(
            [&](int x, int y, BayerCell) {
                const auto [light, seen, edges] = means_around(x, y);
                const BayerCell difference = most(light - seen - kBlur * edges, seen - light) - kNoise * noise_of(seen);
                if (highest(difference / (seen + 0.1f)) > kDifferent) same.at<std::uint8_t>(y / 2, x / 2) = 0;
            },
            all);
        cv::erode(same, same, cv::Mat::ones(2 * kEdge + 1, 2 * kEdge + 1, CV_8U));
        return same;
    }

    static cv::Mat soften(const cv::Mat& places) {
        cv::Mat soft;
        cv::blur(places, soft, {3, 3});
        return soft;
    }

    // 255 for the cells (CV_8UC1) of things that have moved and that the brighter exposure clips in part.
    cv::Mat find_moved() const {
        constexpr int kLeastClipped = 10; // one cell of so many
        cv::Mat labels, stats, centres;
        const cv::Mat different = ~compare(true);
        const int count = cv::connectedComponentsWithStats(different, labels, stats, centres, 8, CV_32S);
        std::vector<std::atomic<int>> clipped(static_cast<std::size_t>(count));
        areas_.each_highlight(
            [&](int x, int y, BayerCell) { ++clipped[static_cast<std::size_t>(labels.at<int>(y / 2, x / 2))]; });
        cv::Mat moved(different.size(), CV_8UC1);
        parallel_rows(moved.rows, moved.cols, [&](int y) {
            for (int x = 0; x < moved.cols; ++x) {
                const int label = labels.at<int>(y, x);
                const bool taken = label != 0 && kLeastClipped * clipped[static_cast<std::size_t>(label)] >
                                                     stats.at<int>(label, cv::CC_STAT_AREA);
                moved.at<std::uint8_t>(y, x) = taken ? 255 : 0;
            }
        });
        return soften(moved);
    }

private:
    BayerCell noise_of(BayerCell light) const { return root(noise_ * (light + 2 * noise_)); } // reading adds some

    // Of both exposures, as if the darker one were clipped, too, and how much the brighter one changes from cell to
    // cell. A single cell of the darker one has too much noise.
    std::array<BayerCell, 3> means_around(int x, int y) const {
        constexpr int kReach = 4; // samples
        BayerCell light = {}, seen = {}, edges = {};
        float cells = 0;
        for (int j = std::max(y - kReach, 0); j <= std::min(y + kReach, samples_.rows - 2); j += 2)
            for (int i = std::max(x - kReach, 0); i <= std::min(x + kReach, samples_.cols - 2); i += 2) {
                light += clip(darker_.at(i, j));
                const BayerCell bright = clip(brighter_.at(i, j));
                seen += bright;
                edges += size_of(bright - clip(brighter_.at(std::max(i - 2, 0), std::max(j - 2, 0))));
                ++cells;
            }
        return {light / cells, seen / cells, edges / cells};
    }

    // What a cell of the darker exposure shows, as bright as the brighter one knows it to be. Takes as much from the
    // difference to the `found` colour, and between the greens, as noise explains.
    BayerCell without_noise(BayerCell shown, BayerCell seen, BayerCell found) const {
        const BayerCell own = fit(shown, seen, shown);
        const BayerCell wanted = fit(found, seen, own), noise = noise_of(wanted);
        BayerCell calm = own + most(least(wanted - own, noise), -noise);
        const int green = places_[kGreenOnRed], other = places_[kGreenOnBlue];
        const float grid = std::clamp((calm[green] - calm[other]) / 2, -noise[green], noise[green]);
        calm[green] -= grid;
        calm[other] += grid;
        return calm;
    }

    cv::Mat samples_; // of the darker exposure
    float white_;     // of the brighter one
    CellView darker_, brighter_;
    float noise_;
    std::array<int, 4> places_;
    LightAreas areas_;
};

} // namespace

void complete_lights(const Exposure& darker, const Exposure& brighter, float noise, int bayer) {
    Completion(darker, brighter, noise, bayer).write(darker.gain, darker.bits);
}

cv::Mat moved_lights(const Exposure& darker, const Exposure& brighter, float noise, int bayer) {
    return Completion(darker, brighter, noise, bayer).find_moved();
}

} // namespace nyxe
