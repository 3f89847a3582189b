#include "nyxa/demosaiced/luma_ratio.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "base/spare_memory.h"
#include "raw/demosaic.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kWhite = white_level(kLumaBits);
constexpr int kEqual = 1 << 14; // a ratio of 1

constexpr double kGamma = 2.3;
constexpr double kStraight = 0.0031308; // up to here, in linear light

double power(double linear) { return 1.055 * std::pow(linear, 1 / kGamma) - 0.055; }

double encode(double linear) { return linear < kStraight ? linear / kStraight * power(kStraight) : power(linear); }

double decode(double encoded) {
    const double straight = power(kStraight);
    return encoded < straight ? encoded / straight * kStraight : std::pow((encoded + 0.055) / 1.055, kGamma);
}

GammaTable make_table(double (*curve)(double)) {
    GammaTable table(kWhite + 1);
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<std::uint16_t>(std::lround(kWhite * curve(static_cast<double>(i) / kWhite)));
    return table;
}

// How bright a pixel is. From the camera's colours to those that the eye sees, in which every row adds up to 1 so that
// gray stays gray. The brightness leans toward the brightest of them, which clips first.
float seen_light(float r, float g, float b) {
    const auto limit = [](float value) { return std::min(std::max(value, 0.0f), static_cast<float>(kWhite)); };
    const float red = limit(1.6328125f * r - 0.6171875f * g - 0.015625f * b);
    const float green = limit(-0.171875f * r + 1.3828125f * g - 0.2109375f * b);
    const float blue = limit(0.125f * r - 0.6046875f * g + 1.4796875f * b);
    return (7 * std::max(std::max(red, green), blue) + 3 * (red + green + blue)) * (1.0f / 16);
}

void split_row(const std::uint16_t* samples, const std::uint16_t* rgb, int width, std::int16_t* luma,
               std::int16_t* ratio) {
    const std::uint16_t* const codes = build_gamma_lut().data();
    for (int x = 0; x < width; ++x) {
        const float light = seen_light(rgb[3 * x], rgb[3 * x + 1], rgb[3 * x + 2]);
        ratio[x] = static_cast<std::int16_t>(
            static_cast<int>(std::min(static_cast<float>(samples[x]) * kEqual / (light + 1), 32767.0f)));
        luma[x] = static_cast<std::int16_t>(light + 0.5f);
    }
    for (int x = 0; x < width; ++x) luma[x] = static_cast<std::int16_t>(codes[luma[x]]);
}

} // namespace

const GammaTable& build_gamma_lut() {
    static const GammaTable table = make_table(encode);
    return table;
}

const GammaTable& build_inverse_gamma_lut() {
    static const GammaTable table = make_table(decode);
    return table;
}

LumaRatio bayerCvtYRatio(const cv::Mat& frame, int bayer) {
    constexpr int kBand = 16;
    constexpr int kReach = 2; // of demosaicing; keeps the Bayer order
    LumaRatio planes = {spare_mat(frame.rows, frame.cols, CV_16SC1), spare_mat(frame.rows, frame.cols, CV_16SC1)};
    parallel_each((frame.rows + kBand - 1) / kBand, [&](int band) {
        const int top = band * kBand, bottom = std::min(top + kBand, frame.rows);
        const int first = std::max(top - kReach, 0), last = std::min(bottom + kReach, frame.rows);
        const cv::Mat rgb = demosaic(frame.rowRange(first, last), bayer, DemosaicMethod::kBilinear);
        for (int y = top; y < bottom; ++y)
            split_row(frame.ptr<std::uint16_t>(y), rgb.ptr<std::uint16_t>(y - first), frame.cols,
                      planes.luma.ptr<std::int16_t>(y), planes.ratio.ptr<std::int16_t>(y));
    });
    return planes;
}

void YRatioCvtBayer(const LumaRatio& planes, cv::Mat& frame) {
    const std::uint16_t* const light = build_inverse_gamma_lut().data();
    parallel_rows(frame.rows, frame.cols, [&](int y) {
        const auto *luma = planes.luma.ptr<std::int16_t>(y), *ratio = planes.ratio.ptr<std::int16_t>(y);
        auto* out = frame.ptr<std::uint16_t>(y);
        for (int x = 0; x < frame.cols; ++x)
            out[x] = static_cast<std::uint16_t>(std::min(((light[luma[x]] + 1) * ratio[x]) >> 14, kWhite));
    });
}

cv::Mat expose_luma(const cv::Mat& luma, float gain) {
    GammaTable table(kWhite + 1);
    for (std::size_t i = 0; i < table.size(); ++i) {
        const double exposed = std::min(gain * decode(static_cast<double>(i) / kWhite), 1.0);
        table[i] = static_cast<std::uint16_t>(std::lround(kWhite * encode(exposed)));
    }
    cv::Mat result = spare_mat(luma.rows, luma.cols, CV_16SC1);
    parallel_rows(luma.rows, luma.cols, [&](int y) {
        const auto* from = luma.ptr<std::int16_t>(y);
        auto* to = result.ptr<std::int16_t>(y);
        for (int x = 0; x < luma.cols; ++x) to[x] = static_cast<std::int16_t>(table[static_cast<std::size_t>(from[x])]);
    });
    return result;
}

} // namespace nyxe
