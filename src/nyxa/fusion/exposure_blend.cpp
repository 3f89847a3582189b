#include "nyxa/fusion/exposure_blend.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/fusion/enlarged_rows.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

int green_column(int bayer, int y) {
    const std::array<int, 4> positions = bayer_positions(bayer);
    const int on_even_rows = std::min(positions[kGreenOnRed], positions[kGreenOnBlue]);
    return y % 2 == 0 ? on_even_rows : 1 - on_even_rows;
}

float white_of(const Exposure& exposure) { return static_cast<float>(white_level(exposure.bits)); }

// One row of a plane at frame size.
template <class T> struct PlaneRow {
    PlaneRow(const EnlargedPlane<T>& plane, int width) : plane_(plane), values(static_cast<std::size_t>(width)) {}
    const float* at(int y) {
        plane_.row(y, scratch_, values.data());
        return values.data();
    }

private:
    const EnlargedPlane<T>& plane_;
    std::vector<float> scratch_;
    std::vector<float> values;
};

// Mixes rows of samples that are on one scale already. `unsure` is 1 where the brighter sample is clipped: it says how
// bright the spot is at least, so there the darker one counts, unless it shows less.
struct Mixer {
    float dark_gain;
    float bright_gain;
    float unclipped; // of the brighter exposure
    float clipped;

    template <class T>
    void mix(const std::uint16_t* dark, const std::uint16_t* bright, const float* share, int width, T* out) const {
        for (int x = 0; x < width; ++x) {
            const float p = static_cast<float>(dark[x]) * dark_gain;
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float mixed = p + share[x] * (1.0f / 128) * (r - p);
            out[x] = static_cast<T>(static_cast<int>(mixed + unsure(bright[x]) * (std::max(p, r) - mixed) + 0.5f));
        }
    }

    // The same where things have moved by the share `moved` (0..255). There the weights alone say which exposure
    // counts, since the other one shows something else, and a lamp is as bright as it was nearby: white, when its green
    // is clipped. `green` is the first column with a green sample.
    template <class T>
    void mix_moved(const std::uint16_t* dark, const std::uint16_t* bright, const float* share, const float* moved,
                   const float* light, int green, int width, T* out) const {
        float lamp = 0;
        for (int x = 0; x < width; ++x) {
            // `out` may be `bright`: the pair's green is read before it is written.
            if (x % 2 == 0) lamp = unsure(bright[x + green]);
            const float p = static_cast<float>(dark[x]) * dark_gain;
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float taken = share[x] * (1.0f / 128);
            const float mixed = p + taken * (r - p);
            const float still = unsure(bright[x]) * (std::max(p, r) - mixed);
            const float lit = lamp * std::max(2 * taken - 1, 0.0f) * std::max(light[x] - mixed, 0.0f);
            out[x] = static_cast<T>(static_cast<int>(mixed + still + moved[x] * (1.0f / 255) * (lit - still) + 0.5f));
        }
    }

private:
    float unsure(std::uint16_t sample) const {
        return std::clamp((static_cast<float>(sample) - unclipped) / (clipped - unclipped), 0.0f, 1.0f);
    }
};

template <class T>
void blend(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, const MovedLights& lights,
           int bayer, cv::Mat& mixed) {
    const int width = mixed.cols;
    const bool moving = !lights.places.empty();
    const Mixer mixer = {darker.gain, brighter.gain, 0.94f * white_of(brighter), 0.99f * white_of(brighter)};
    const EnlargedPlane<std::uint8_t> shares(weights, width, mixed.rows);
    const cv::Mat brightness = moving ? cv::Mat(lights.brightness * (darker.gain * white_of(darker))) : cv::Mat();
    const EnlargedPlane<std::uint8_t> places(moving ? lights.places : weights, width, mixed.rows);
    const EnlargedPlane<float> levels(moving ? brightness : cv::Mat(1, 1, CV_32FC1), width, mixed.rows);
    parallel_ranges(mixed.rows, 32, [&](int begin, int end) {
        PlaneRow share(shares, width), moved(places, width);
        PlaneRow light(levels, width);
        for (int y = begin; y < end; ++y) {
            const auto* dark = darker.samples.ptr<std::uint16_t>(y);
            const auto* bright = brighter.samples.ptr<std::uint16_t>(y);
            const float* place = moving ? moved.at(y) : nullptr;
            if (moving && std::any_of(place, place + width, [](float share_moved) { return share_moved > 0; }))
                mixer.mix_moved(dark, bright, share.at(y), place, light.at(y), green_column(bayer, y), width,
                                mixed.ptr<T>(y));
            else
                mixer.mix(dark, bright, share.at(y), width, mixed.ptr<T>(y));
        }
    });
}

} // namespace

MovedLights find_moved_lights(const cv::Mat& ghosts, const cv::Mat& darkest) {
    constexpr int kReduction = 8;
    if (cv::countNonZero(ghosts) == 0) return {};
    MovedLights lights;
    cv::boxFilter(ghosts, lights.places, CV_8U, {9, 9});

    cv::Mat brightest;
    cv::dilate(darkest, brightest, cv::Mat::ones(kReduction + 1, kReduction + 1, CV_8U));
    cv::resize(brightest, brightest, {}, 1.0 / kReduction, 1.0 / kReduction, cv::INTER_NEAREST);
    const int reach = darkest.cols / kReduction / 12; // a twelfth of the picture to each side
    cv::dilate(brightest, brightest, cv::Mat::ones(2 * reach + 1, 2 * reach + 1, CV_8U));
    lights.brightness.create(brightest.size(), CV_32FC1);
    for (int y = 0; y < brightest.rows; ++y)
        for (int x = 0; x < brightest.cols; ++x)
            lights.brightness.at<float>(y, x) =
                static_cast<float>(dro_degamma_lut()[std::size_t{4} * brightest.at<std::uint8_t>(y, x) + 3]) / 4095;
    cv::blur(lights.brightness, lights.brightness, {reach + 1, reach + 1}); // one lamp, one brightness
    return lights;
}

void blend_exposures(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights,
                     const MovedLights& lights, int bayer, cv::Mat& mixed) {
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, weights, lights, bayer, mixed);
    else
        blend<std::uint16_t>(darker, brighter, weights, lights, bayer, mixed);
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
