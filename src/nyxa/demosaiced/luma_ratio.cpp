/*
 * Splits a Bayer frame into an encoded luma and the ratio of each sample to the linear light at
 * its place, and joins the two again. The light comes from a demosaiced copy of the frame, while
 * the ratio is taken from the original samples, so the way back returns nearly the same samples as
 * long as luma and ratio are unchanged. Both directions use tables that are built once and undo
 * each other up to rounding.
 */
#include "nyxa/demosaiced/luma_ratio.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "base/spare_memory.h"
#include "raw/colour_matrix.h"
#include "raw/demosaic.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kWhite = white_level(kLumaBits);
constexpr int kEqual = 1 << 14; // a ratio of 1

constexpr double kGamma = 2.3;
constexpr double kStraight = 0.0031308; // up to here, in linear light

double power(double linear) { return 1.055 * std::pow(linear, 1 / kGamma) - 0.055; }

// The straight part ends at power(kStraight), about 0.031, where the curve takes over, so there is
// no jump. White stays white, and half the light is encoded as about 0.73.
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

// From the camera's colours to those that the eye sees. Every row adds up to 1 so that gray stays gray.
constexpr float kSeenColours[] = {1.6328125f,  -0.6171875f, -0.015625f,  -0.171875f, 1.3828125f,
                                  -0.2109375f, 0.125f,      -0.6046875f, 1.4796875f};

// How bright a pixel is. It leans toward its brightest colour, which clips first.
int seen_light(const std::uint16_t* rgb) {
    const int r = rgb[0], g = rgb[1], b = rgb[2];
    // The factors add up to 16 for gray, which therefore keeps its value. Pure red at 16383 gives
    // 10 * 16383 / 16 = 10239. Colours within 14 bits thus never give an index beyond the gamma
    // table.
    return (7 * std::max(std::max(r, g), b) + 3 * (r + g + b)) >> 4;
}

void split_row(const std::uint16_t* samples, const std::uint16_t* rgb, int width, std::int16_t* luma,
               std::int16_t* ratio) {
    const std::uint16_t* const codes = build_gamma_lut().data();
    for (int x = 0; x < width; ++x) {
        const int light = seen_light(rgb + 3 * x);
        // The 1 prevents a division by zero in black, and YRatioCvtBayer adds it again: a sample
        // of 3000 in a light of 3999 has the ratio 12288, and 4000 * 12288 >> 14 is 3000. The cap
        // keeps the ratio just below 2, the most that 16 signed bits hold.
        ratio[x] = static_cast<std::int16_t>(static_cast<int>(
            std::min(static_cast<float>(samples[x]) * kEqual / static_cast<float>(light + 1), 32767.0f)));
        luma[x] = static_cast<std::int16_t>(light);
    }
    // Encoded only now, since the ratios need the linear light.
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
        // Band 1 demosaics rows 14 to 33 for its rows 16 to 31, so row 16 is row 2 of `rgb`.
        cv::Mat rgb = demosaic(frame.rowRange(first, last), bayer, DemosaicMethod::kBilinear);
        linear_srgb(rgb, kSeenColours, kLumaBits);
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
        // Luma serves as an index and must lie within 0 to 16383. The product then fits an int,
        // and the result is capped because a ratio above 1 can exceed white.
        for (int x = 0; x < frame.cols; ++x)
            out[x] = static_cast<std::uint16_t>(std::min(((light[luma[x]] + 1) * ratio[x]) >> 14, kWhite));
    });
}

} // namespace nyxe
