/*
 * Darkens the planes of the reference by a gain, then rebuilds them in those bands of rows where
 * the reference has highlights. There the two frames are mixed cell by cell as Bayer samples, and
 * the mixture is split into luma and ratio again, which replace the band in both planes. Other
 * bands keep the darkened planes. The bands run in parallel, and each writes its own rows alone.
 */
#include "nyxa/demosaiced/completed_exposure.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/bayer.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/demosaiced/luma_ratio.h"
#include "nyxa/fusion/exposure_rows.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr float kWhite = white_level(kLumaBits);

float ramp(float value, float from, float to) { return std::clamp((value - from) / (to - from), 0.0f, 1.0f); }

// A Bayer cell. Its samples belong together: lamps flicker, and colours from two exposures would not fit each other.
struct Cell {
    // `x` is the even column where the cell begins. mix_frames relies on this order when it writes
    // sample i to row i / 2 and column x + i % 2.
    Cell(const std::uint16_t* const* rows, int x)
        : samples{static_cast<float>(rows[0][x]), static_cast<float>(rows[0][x + 1]), static_cast<float>(rows[1][x]),
                  static_cast<float>(rows[1][x + 1])} {}

    float brightest() const { return std::max(std::max(samples[0], samples[1]), std::max(samples[2], samples[3])); }

    std::array<float, 4> samples;
};

// A lamp that is clipped in green even in the darker frame has lost its colour there: it is white. What has hardly any
// red is a green sign or a traffic light, and stays green.
void whiten_lamp(const std::array<int, 4>& at, Cell& cell) {
    const float green = cell.samples[static_cast<std::size_t>(at[kGreenOnRed])];
    const float red = cell.samples[static_cast<std::size_t>(at[kRed])];
    // Both ramps have to agree. With green at 16000, beyond 0.97 of white, and red at 5600, which
    // is 0.35 of green, the share is 1 * 0.5. A blue of 10000 then rises halfway to green, to
    // 13000.
    const float share = ramp(green, 0.85f * kWhite, 0.97f * kWhite) * ramp(red, 0.2f * green, 0.5f * green);
    if (share <= 0) return;
    for (float& sample : cell.samples) sample += share * std::max(green - sample, 0.0f);
}

// Both frames begin with a whole cell.
cv::Mat mix_frames(const cv::Mat& reference, float reference_gain, const DarkerFrame& darker, const Clipping& clipping,
                   int bayer) {
    const std::array<int, 4> at = bayer_positions(bayer);
    cv::Mat result(reference.size(), CV_16UC1);
    for (int y = 0; y < result.rows; y += 2) {
        const std::uint16_t* const bright[2] = {reference.ptr<std::uint16_t>(y), reference.ptr<std::uint16_t>(y + 1)};
        const std::uint16_t* const dark[2] = {darker.samples.ptr<std::uint16_t>(y),
                                              darker.samples.ptr<std::uint16_t>(y + 1)};
        std::uint16_t* const out[2] = {result.ptr<std::uint16_t>(y), result.ptr<std::uint16_t>(y + 1)};
        for (int i = 0; i < 2; ++i)
            for (int x = 0; x < result.cols; ++x)
                out[i][x] = static_cast<std::uint16_t>(
                    static_cast<int>(static_cast<float>(bright[i][x]) * reference_gain + 0.5f));
        for (int x = 0; x < result.cols; x += 2) {
            // The samples before the gain decide, as that is where clipping shows. The brightest
            // of the four sets one share for the whole cell, and it grows gradually so that no
            // hard edge appears where the darker frame takes over.
            const float share = ramp(Cell(bright, x).brightest(), clipping.right_up_to(), 0.94f * kWhite);
            if (share <= 0) continue;
            Cell cell(dark, x);
            whiten_lamp(at, cell);
            for (int i = 0; i < 4; ++i) {
                std::uint16_t& value = out[i / 2][x + i % 2];
                const auto own = static_cast<float>(value);
                const float other = std::min(cell.samples[static_cast<std::size_t>(i)] * darker.gain, kWhite);
                value = static_cast<std::uint16_t>(static_cast<int>(own + share * (other - own) + 0.5f));
            }
        }
    }
    return result;
}

} // namespace

LumaRatio complete_exposure(const cv::Mat& samples, const LumaRatio& reference, float gain, const DarkerFrame& darker,
                            int bayer) {
    constexpr int kBand = 32; // rows; most have no highlights, and need no demosaicing
    constexpr int kReach = 2; // of demosaicing; keeps the Bayer order
    const Clipping clipping({samples, gain, kLumaBits});
    const LumaRatio planes = {expose_luma(reference.luma, gain), spare_copy(reference.ratio)};
    parallel_each((samples.rows + kBand - 1) / kBand, [&](int band) {
        const cv::Range rows(band * kBand, std::min((band + 1) * kBand, samples.rows));
        // Band 1 covers rows 32 to 63 and reads 30 to 65; `inner` is then rows 2 to 33 of the
        // mixture. Both constants are even so that every area begins with a whole cell.
        const cv::Range around(std::max(rows.start - kReach, 0), std::min(rows.end + kReach, samples.rows));
        const cv::Mat area = samples.rowRange(around);
        // The border counts too, since a highlight just outside the band alters the demosaicing of
        // its edge rows.
        if (!has_highlights(area, clipping)) return;
        const DarkerFrame dark = {darker.samples.rowRange(around), darker.gain};
        const LumaRatio mixed = bayerCvtYRatio(mix_frames(area, gain, dark, clipping, bayer), bayer);
        const cv::Range inner(rows.start - around.start, rows.end - around.start);
        mixed.luma.rowRange(inner).copyTo(planes.luma.rowRange(rows));
        mixed.ratio.rowRange(inner).copyTo(planes.ratio.rowRange(rows));
    });
    return planes;
}

} // namespace nyxe
