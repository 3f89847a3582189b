#include "nyxa/fusion/exposure_blend.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/fusion/exposure_rows.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Exactly the brighter sample where it has the whole share, whatever the darker one says.
float mix_samples(float dark, float bright, float share) {
    return share >= 1 ? bright : dark + share * (bright - dark);
}

// Mixes rows of samples that are on one scale already. `unsure` is 1 where the brighter sample is clipped: it says how
// bright the spot is at least, so there the darker one counts, unless it shows less.
struct Mixer {
    float dark_gain;
    float bright_gain;
    Clipping clipping; // of the brighter exposure

    template <class T>
    void mix(const std::uint16_t* dark, const std::uint16_t* bright, const float* share, int width, T* out) const {
        for (int x = 0; x < width; ++x) {
            const float p = static_cast<float>(dark[x]) * dark_gain;
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float mixed = mix_samples(p, r, clipping.taken(share[x], bright[x], p, r + 1));
            const float still = clipping.unsure(bright[x]) * (std::max(p, r) - mixed);
            out[x] = static_cast<T>(static_cast<int>(mixed + still + 0.5f));
        }
    }

    // The same where things have moved. There the weights alone say which exposure counts, since the other one shows
    // something else, and a lamp is as bright as it was nearby. `lamps` says for each cell how far it is one.
    template <class T>
    void mix_moved(const std::uint16_t* dark, const std::uint16_t* bright, const BlendRow& row, const float* lamps,
                   int width, T* out) const {
        for (int x = 0; x < width; ++x) {
            const float p = static_cast<float>(dark[x]) * dark_gain;
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float mixed = mix_samples(p, r, clipping.taken(row.share[x], bright[x], p, r + 1));
            const float still = clipping.unsure(bright[x]) * (std::max(p, r) - mixed);
            const float lit =
                lamps[x / 2] * std::max(row.share[x] * (2.0f / 128) - 1, 0.0f) * std::max(row.light[x] - mixed, 0.0f);
            const float moved = row.moved[x] * (1.0f / 255);
            out[x] = static_cast<T>(static_cast<int>(mixed + still + moved * (lit - still) + 0.5f));
        }
    }

    // Lamps are clipped in all colours: what is clipped in green alone may be a leaf.
    void find_lamps(const std::uint16_t* even, const std::uint16_t* odd, std::vector<float>& lamps) const {
        for (std::size_t i = 0; i < lamps.size(); ++i)
            lamps[i] = clipping.unsure(std::min({even[2 * i], even[2 * i + 1], odd[2 * i], odd[2 * i + 1]}));
    }
};

template <class T> void blend(const Exposure& darker, const Exposure& brighter, const BlendMaps& maps, cv::Mat& mixed) {
    const Mixer mixer = {darker.gain, brighter.gain, Clipping(brighter)};
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        BlendRow row(maps, mixed.cols);
        std::vector<float> lamps(static_cast<std::size_t>(mixed.cols / 2));
        for (int y = 2 * begin; y < 2 * end; ++y) {
            const auto* dark = darker.samples.ptr<std::uint16_t>(y);
            const auto* bright = brighter.samples.ptr<std::uint16_t>(y);
            // `mixed` may be the brighter frame: a cell is read before it is written.
            if (maps.moving && y % 2 == 0) mixer.find_lamps(bright, brighter.samples.ptr<std::uint16_t>(y + 1), lamps);
            row.read(y);
            if (row.moved != nullptr)
                mixer.mix_moved(dark, bright, row, lamps.data(), mixed.cols, mixed.ptr<T>(y));
            else
                mixer.mix(dark, bright, row.share, mixed.cols, mixed.ptr<T>(y));
        }
    });
}

constexpr int kReduction = 8; // from thumbnails to maps of brightness

cv::Mat linear_light(const cv::Mat& codes) {
    cv::Mat light(codes.size(), CV_32FC1);
    for (int y = 0; y < codes.rows; ++y)
        for (int x = 0; x < codes.cols; ++x)
            light.at<float>(y, x) =
                static_cast<float>(dro_degamma_lut()[std::size_t{4} * codes.at<std::uint8_t>(y, x) + 3]) / 4095;
    return light;
}

cv::Mat brightest_around(const cv::Mat& thumbnail, int reach) {
    cv::Mat brightest;
    cv::dilate(thumbnail, brightest, cv::Mat::ones(kReduction + 1, kReduction + 1, CV_8U));
    cv::resize(brightest, brightest, {}, 1.0 / kReduction, 1.0 / kReduction, cv::INTER_NEAREST);
    cv::dilate(brightest, brightest, cv::Mat::ones(2 * reach + 1, 2 * reach + 1, CV_8U));
    cv::Mat light = linear_light(brightest);
    cv::blur(light, light, {reach + 1, reach + 1}); // one lamp, one brightness
    return light;
}

// Near windows their mean brightness takes the place of the brightest.
void take_from_windows(const cv::Mat& thumbnail, const cv::Mat& windows, int reach, cv::Mat& brightness) {
    constexpr float kNear = 0.1f; // a share of windows in the surroundings that is enough
    if (cv::countNonZero(windows) == 0) return;
    cv::Mat share, small, light;
    windows.convertTo(share, CV_32F, 1.0 / 255);
    cv::resize(share, share, brightness.size(), 0, 0, cv::INTER_AREA);
    cv::resize(thumbnail, small, brightness.size(), 0, 0, cv::INTER_AREA);
    cv::blur(linear_light(small).mul(share), light, {reach + 1, reach + 1});
    cv::blur(share, share, {reach + 1, reach + 1});
    for (int y = 0; y < brightness.rows; ++y)
        for (int x = 0; x < brightness.cols; ++x) {
            const float near = share.at<float>(y, x);
            if (near <= 0) continue;
            float& out = brightness.at<float>(y, x);
            out += std::min(near / kNear, 1.0f) * (light.at<float>(y, x) / near - out);
        }
}

} // namespace

MovedLights measure_moved_lights(const cv::Mat& ghosts, const cv::Mat& windows, const cv::Mat& darkest) {
    if (cv::countNonZero(ghosts) == 0) return {};
    MovedLights lights;
    cv::boxFilter(ghosts & ~windows, lights.places, CV_8U, {9, 9});
    const int reach = darkest.cols / kReduction / 12; // a twelfth of the picture to each side
    lights.brightness = brightest_around(darkest, reach);
    take_from_windows(darkest, windows, reach, lights.brightness);
    return lights;
}

void blend_exposures(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights,
                     const MovedLights& lights, int /*bayer*/, cv::Mat& mixed) {
    const BlendMaps maps(weights, lights, darker.gain * static_cast<float>(white_level(darker.bits)), mixed.size());
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, maps, mixed);
    else
        blend<std::uint16_t>(darker, brighter, maps, mixed);
}

void whiten_lamps(cv::Mat& frame, int bayer, int bits) {
    const auto white = static_cast<float>(white_level(bits));
    const float colourful = 0.75f * white;
    const int green = bayer_positions(bayer)[kGreenOnRed];
    parallel_rows(frame.rows / 2, 2 * frame.cols, [&](int cell_row) {
        std::int32_t* rows[2] = {frame.ptr<std::int32_t>(2 * cell_row), frame.ptr<std::int32_t>(2 * cell_row + 1)};
        const std::int32_t* greens = rows[green / 2] + green % 2;
        for (int x = 0; x + 1 < frame.cols; x += 2) {
            const float excess = (static_cast<float>(greens[x]) - colourful) / (white - colourful);
            if (excess <= 0) continue;
            for (std::int32_t* row : rows)
                for (std::int32_t* sample : {row + x, row + x + 1})
                    *sample += static_cast<std::int32_t>(excess * excess *
                                                         static_cast<float>(std::max(greens[x] - *sample, 0)));
        }
    });
}

} // namespace nyxe
