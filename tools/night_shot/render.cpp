/*
 * Makes viewable pictures from Bayer samples. A captured frame first goes through
 * correct_single_frame, which changes it in place; develop then stretches the samples to 16 bits
 * with their white balance, interpolates the colours and looks up the display code of each value.
 * The loops over rows share only data that they read, and each call writes a row of its own.
 */
#include "night_shot/render.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/lens_shading.h"

namespace nyxe::tools {
namespace {

// The display's curve for linear light, both from 0 to 1.
float display_code(float light) {
    // The sRGB curve: a straight piece near black and a power above it, which meet at a code of
    // about 0.04.
    return light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
}

} // namespace

void correct_single_frame(_tag_RAWImage& frame, const _tag_KEL_LenshadingTable& lens) {
    // Keeps white balance out of the gain map, because develop applies it later and it would
    // otherwise count twice.
    constexpr float kNoWhiteBalance[3] = {1, 1, 1};
    cv::Mat gain_map(frame.height, frame.width, CV_16UC1);
    lsc_resize(lens, gain_map, frame.bayer, kNoWhiteBalance);
    apply_lsc_digitalgain(frame, gain_map);
}

cv::Mat develop(const cv::Mat& raw, int depth, int bayer, const float* wb_gains) {
    constexpr float kWhite = 65535;
    const std::array<float, 4> gains = bayer_spread(wb_gains, bayer);
    const float scale = kWhite / static_cast<float>((1 << depth) - 1);
    cv::Mat balanced(raw.size(), CV_16UC1);
    parallel_rows(raw.rows, raw.cols, [&](int y) {
        const std::uint16_t* from = raw.ptr<std::uint16_t>(y);
        std::uint16_t* to = balanced.ptr<std::uint16_t>(y);
        for (int x = 0; x < raw.cols; ++x) {
            // The parities of row and column pick one of the four gains: row 5, column 2 gives
            // index 2.
            const float gain = gains[static_cast<std::size_t>((y & 1) * 2 + (x & 1))];
            // At 10 bits, a sample of 800 with a gain of 2 comes to about 102,500 and is cut to
            // 65535; unclipped, it would not fit the 16-bit type.
            to[x] = static_cast<std::uint16_t>(std::min(from[x] * gain * scale, kWhite));
        }
    });

    // OpenCV names the pattern by its second row and column.
    constexpr int kConversions[4] = {cv::COLOR_BayerBG2BGR_EA, cv::COLOR_BayerGB2BGR_EA, cv::COLOR_BayerGR2BGR_EA,
                                     cv::COLOR_BayerRG2BGR_EA};
    cv::Mat colours;
    // `bayer` must lie from 0 to 3; 0 is the pattern with red at the top left, which OpenCV calls
    // BG.
    cv::cvtColor(balanced, colours, kConversions[bayer]);

    // One entry for each 16-bit value saves a power per sample. The middle, 32768, becomes 188.
    std::vector<std::uint8_t> codes(65536);
    for (std::size_t i = 0; i < codes.size(); ++i)
        codes[i] = static_cast<std::uint8_t>(std::lround(255 * display_code(static_cast<float>(i) / kWhite)));
    cv::Mat picture(raw.size(), CV_8UC3);
    parallel_rows(raw.rows, raw.cols, [&](int y) {
        const std::uint16_t* from = colours.ptr<std::uint16_t>(y);
        std::uint8_t* to = picture.ptr<std::uint8_t>(y);
        for (int i = 0; i < 3 * raw.cols; ++i) to[i] = codes[from[i]];
    });
    return picture;
}

} // namespace nyxe::tools
