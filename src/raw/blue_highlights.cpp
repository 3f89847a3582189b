/*
 * Tones down glaring blue lights and warms blue areas in a raw Bayer frame. Both corrections rate
 * the thumbnail's pixels from 0 to 255, soften that mask, enlarge it to a mark for each 2 x 2 cell
 * and rewrite the marked cells by as much as the mark says. The first one needs whole colours, so
 * it demosaics the frame before it changes a sample; the second one scales each sample by itself.
 */
#include "raw/blue_highlights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/enlarged_rows.h"
#include "base/log.h"
#include "base/parallel.h"
#include "raw/demosaic.h"
#include "raw/display_colours.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// 1 from `centre` on, less and less below it.
float rising(float value, float centre, float width) {
    // Half a bell curve with `width` as its standard deviation: one width below the centre gives
    // exp(-0.5), about 0.61.
    const float distance = std::min(value - centre, 0.0f) / width;
    return std::exp(-distance * distance / 2);
}

float falling(float value, float centre, float width) { return rising(-value, -centre, width); }

// 0 for gray, 255 for a colour that lacks one of the three.
float saturation(const cv::Vec3f& colour, float white) {
    // The colour matrix can make a channel zero or negative. Held to at least 1, it can't upset
    // the ratio, and black counts as gray.
    const auto [least, most] = std::minmax({colour[0], colour[1], colour[2]});
    return 255 * (1 - std::clamp(least, 1.0f, white) / std::clamp(most, 1.0f, white));
}

// How much of a glaring blue light a pixel is: 0..255.
std::uint8_t glare(const cv::Vec3b& bgr) {
    const int b = bgr[0], g = bgr[1], r = bgr[2];
    if (b < g || g < r) return 0;
    // The added 1 and 2 keep the divisors above zero for grays. B, G, R of 250, 150, 100 has a hue
    // of 86, pure 1 and colourful 153, which neither curve lowers, so it rates 250 - 10 = 240.
    const float hue = 255 * static_cast<float>(g - r + 1) / static_cast<float>(b - r + 2); // up to cyan
    const float pure =
        g - r < 11 ? 1 : std::clamp(static_cast<float>(b - g + 1) / static_cast<float>(g - r + 1), 0.5f, 1.0f);
    const float colourful = 255 * (1 - static_cast<float>(std::max(r, 1)) / static_cast<float>(std::max(b, 1)));
    return cv::saturate_cast<std::uint8_t>(pure * static_cast<float>(b - 10) * rising(hue, 64, 28) *
                                           falling(colourful, 192, 28));
}

std::uint8_t blueness(const cv::Vec3b& bgr) {
    // Gray ends at 0, and a surplus of 51 is enough for 255.
    return cv::saturate_cast<std::uint8_t>(5 * (2 * bgr[0] - bgr[1] - bgr[2]));
}

template <class Rate> cv::Mat soft_mask(const cv::Mat& thumbnail, Rate&& rate) {
    cv::Mat mask(thumbnail.size(), CV_8UC1);
    parallel_rows(mask.rows, mask.cols, [&](int y) {
        const auto* bgr = thumbnail.ptr<cv::Vec3b>(y);
        std::transform(bgr, bgr + mask.cols, mask.ptr<std::uint8_t>(y), rate);
    });
    // A lone pixel of 255 becomes 28 and spreads to its neighbours, so that a correction fades out
    // instead of ending at an edge.
    cv::blur(mask, mask, {3, 3});
    return mask;
}

// Calls change(samples of the two rows, x, mask value) for the marked 2 x 2 cells of the frame, a row of cells at a
// time.
template <class Change> void for_each_marked(cv::Mat& frame, const cv::Mat& mask, float least, Change&& change) {
    // change() runs on several threads at once, so it may write only to the cell it is given.
    const EnlargedPlane<std::uint8_t> marks(mask, frame.cols / 2, frame.rows / 2);
    parallel_ranges(frame.rows / 2, 16, [&](int begin, int end) {
        std::vector<float> scratch, row(static_cast<std::size_t>(frame.cols / 2));
        for (int y = begin; y < end; ++y) {
            marks.row(y, scratch, row.data());
            for (int x = 0; x < frame.cols / 2; ++x)
                if (row[static_cast<std::size_t>(x)] >= least) change(2 * x, 2 * y, row[static_cast<std::size_t>(x)]);
        }
    });
}

// The colour that a light shall have, as displays take it.
cv::Vec3f calmer(const cv::Vec3f& sensor, const cv::Vec3f& shown, float mark, float white) {
    // A mark of 64 takes half from the sensor's colour and 128 nearly all, 255 / 256, unless the
    // shown colour is more saturated than 192.
    const float own = std::min(2 * falling(saturation(shown, white), 192, 28) * mark, 255.0f) / 256;
    const cv::Vec3f mixed = own * sensor + (1 - own) * shown;
    const float mean = (mixed[0] + mixed[1] + mixed[2]) / 3;
    // Bright lights turn gray first: with `own` near 1 and a saturation up to 64, a mean of half
    // of white is enough for full gray.
    const float gray = std::clamp(2 * falling(saturation(mixed, white), 64, 192) * mean * own / white, 0.0f, 1.0f);
    return mixed + gray * (cv::Vec3f::all(mean) - mixed);
}

} // namespace

void reduce_hl_blue(cv::Mat& frame, const cv::Mat& thumbnail, int bayer, int bits) {
    constexpr float kLeastMark = 5;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "reduce_hl_blue_with_ccm=%d", 1);
    const cv::Mat mask = soft_mask(thumbnail, glare);
    if (cv::countNonZero(mask) == 0) return;
    const cv::Matx33f to_display(&raw::kDisplayColours[0][0]);
    const cv::Matx33f to_sensor = to_display.inv();
    const auto white = static_cast<float>(white_level(bits));
    constexpr int kColours[3] = {0, 1, 2};
    const std::array<int, 4> colours = bayer_spread(kColours, bayer);
    const cv::Mat rgb = demosaic(frame, bayer, DemosaicMethod::kPpg);
    for_each_marked(frame, mask, kLeastMark, [&](int x, int y, float mark) {
        for (int i = 0; i < 4; ++i) {
            const cv::Vec3f sensor = rgb.at<cv::Vec3w>(y + i / 2, x + i % 2);
            // calmer() answers in display colours while the frame holds the sensor's, hence the
            // way back through the inverse.
            const cv::Vec3f wanted = to_sensor * calmer(sensor, to_display * sensor, mark, white);
            // The inverse may lead below 0 or above white, so the clamp has to come before the
            // cast to 16 bits. The 0.5 rounds.
            frame.at<std::uint16_t>(y + i / 2, x + i % 2) = static_cast<std::uint16_t>(
                std::clamp(wanted[colours[static_cast<std::size_t>(i)]] + 0.5f, 0.0f, white));
        }
    });
}

void warm_blue(cv::Mat& frame, const cv::Mat& thumbnail, int bayer, int bits) {
    constexpr float kGains[3] = {1.1f, 1, 0.92f};
    const std::array<float, 4> gains = bayer_spread(kGains, bayer);
    const auto white = static_cast<float>(white_level(bits));
    for_each_marked(frame, soft_mask(thumbnail, blueness), 1, [&](int x, int y, float mark) {
        for (int i = 0; i < 4; ++i) {
            auto& sample = frame.at<std::uint16_t>(y + i / 2, x + i % 2);
            // The gain grows with the mark: 51 is a fifth, so 1.1 becomes 1.02 and 0.92 becomes
            // 0.984.
            const float gain = 1 + mark / 255 * (gains[static_cast<std::size_t>(i)] - 1);
            sample = static_cast<std::uint16_t>(std::min(static_cast<float>(sample) * gain + 0.5f, white));
        }
    });
}

} // namespace nyxe
