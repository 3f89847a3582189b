/*
 * Measures how far a blended level strays out of range and corrects it with a gain and an offset.
 * axb_adjustFusion derives both from one pass over the level, then mixes a compressed and a merely
 * raised version of each pixel by brightness and face mask. The gain it returns lets the caller
 * shrink finer detail to match, and calc_transition_region marks places where such shrinking can
 * apply.
 */
#include "nyxa/blend/level_correction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr float kFineLimit = 0.05f; // most compression below level 4
constexpr int kFineLevels = 4;

struct Excess {
    float below = 0; // share of pixels below black
    float above = 0; // how far the pixels close to white reach into the last tenth
};

Excess measure(const cv::Mat& level, float white) {
    const float high = 0.9f * white;
    int negative = 0;
    int bright = 0;
    float sum = 0;
    for (int y = 0; y < level.rows; ++y) {
        const auto* row = level.ptr<std::int16_t>(y);
        for (int x = 0; x < level.cols; ++x) {
            negative += row[x] < 0;
            if (row[x] > high) {
                ++bright;
                sum += row[x] - high;
            }
        }
    }
    // `above` is the mean overshoot of the bright pixels over 1.33 * white, so their number hardly
    // matters: if all of them sit at white it is about 0.075. The 0.01 keeps the division defined
    // when there are none.
    return {static_cast<float>(negative) / static_cast<float>(level.total()),
            static_cast<float>(sum / (static_cast<double>(1.33f * white * static_cast<float>(bright)) + 0.01))};
}

// 256 = a pixel of this 8-bit brightness takes the full compression.
std::array<int, 256> compression_by_brightness(const CompressionRules& rules) {
    std::array<int, 256> share;
    for (int i = 0; i < 256; ++i) {
        // From the centre up the distance is 0 and the share 256. With centre 128 and falloff
        // 3200, brightness 72 gives exp(-3136 / 3200) * 256, which is 96. The falloff must be
        // positive.
        const auto distance = static_cast<float>(std::max(rules.protection_centre - i, 0));
        share[static_cast<std::size_t>(i)] =
            static_cast<int>(std::exp(-distance * distance / rules.protection_falloff) * 256);
    }
    return share;
}

// Central differences read all four neighbours, so x and y must stay one pixel away from the
// borders.
int edge(const cv::Mat& mat, int x, int y) {
    return std::abs(mat.at<std::int16_t>(y + 1, x) - mat.at<std::int16_t>(y - 1, x)) +
           std::abs(mat.at<std::int16_t>(y, x + 1) - mat.at<std::int16_t>(y, x - 1));
}

} // namespace

float axb_adjustFusion(cv::Mat& level, const cv::Mat& faces, int bits, int level_number,
                       const CompressionRules& rules) {
    const int white = (1 << bits) - 1;
    const Excess excess = measure(level, static_cast<float>(white));
    // With both measures capped at 0.05, the loss cannot exceed about 0.16 and the raise about
    // 0.12 of white, however bad the level is.
    const float below = std::min(excess.below, 0.05f);
    const float above = std::min(excess.above, 0.05f);
    float loss = std::pow(below, 0.8f) + std::pow(above, 0.9f);
    if (!faces.empty()) loss = std::min(loss, rules.face_limit);
    if (level_number < kFineLevels) {
        loss = std::min(loss, kFineLimit);
        if (!faces.empty()) loss = std::min(loss, rules.fine_face_limit);
    }
    const float fa = 1 - loss;
    const float fb = std::pow(below, 0.7f) * static_cast<float>(white);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "fa=%f,fb=%f", fa, fb);
    // Nothing is out of range, so the level stays untouched.
    if (fa == 1 && fb == 0) return fa;

    const int gain = static_cast<int>(fa * 4096 + 0.5);
    const int offset = static_cast<int>(fb * 4096 + 0.5);
    const std::array<int, 256> share = compression_by_brightness(rules);
    parallel_rows(level.rows, level.cols, [&](int y) {
        auto* row = level.ptr<std::int16_t>(y);
        const auto* mask = faces.empty() ? nullptr : faces.ptr<std::uint8_t>(y);
        for (int x = 0; x < level.cols; ++x) {
            // Example with fa = 0.9, fb = 50 and a pixel of 1000: raised is 1050 and compressed
            // 949; k = 128 mixes them to 999.
            const int raised = static_cast<int>(fb + static_cast<float>(row[x]));
            const int compressed = (gain * row[x] + offset) >> 12;
            int k = share[static_cast<std::size_t>(std::clamp(raised, 0, white) >> (bits - 8))];
            // A mask of 255 brings k to 0, which leaves the pixel raised only; 128 about halves
            // the compression.
            if (mask != nullptr && mask[x] != 0) k = ((255 - mask[x]) * k) >> 8;
            row[x] = static_cast<std::int16_t>((k * compressed + (256 - k) * raised) >> 8);
        }
    });
    return fa;
}

cv::Mat calc_transition_region(const cv::Mat& weights, const cv::Mat& image, int bits) {
    const int image_edge = 40 << (bits - 8);
    const int weight_edge = 50 << (bits - 8);
    cv::Mat region = cv::Mat::zeros(image.size(), CV_8UC1);
    // The count leaves out the first and last row, hence the shift by one; the border of the
    // region stays 0. Images under three rows give no work at all.
    parallel_rows(std::max(image.rows - 2, 0), image.cols, [&](int row) {
        const int y = row + 1;
        for (int x = 1; x < image.cols - 1; ++x)
            if (edge(image, x, y) > image_edge && edge(weights, x, y) > weight_edge)
                region.at<std::uint8_t>(y, x) = 255;
    });
    return region;
}

} // namespace nyxe
