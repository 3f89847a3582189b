#include "nyxa/fusion/exposure_blend.h"

#include <algorithm>
#include <array>
#include <atomic>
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

// Two rows of a frame: one of Bayer cells.
struct CellRow {
    CellRow(const cv::Mat& frame, int y) : rows{frame.ptr<std::uint16_t>(y), frame.ptr<std::uint16_t>(y + 1)} {}
    std::array<float, 4> at(std::size_t cell) const {
        const std::uint16_t* even = rows[0] + 2 * cell;
        const std::uint16_t* odd = rows[1] + 2 * cell;
        return {static_cast<float>(even[0]), static_cast<float>(even[1]), static_cast<float>(odd[0]),
                static_cast<float>(odd[1])};
    }

    const std::uint16_t* rows[2];
};

// How to mix the samples of a cell.
struct CellMix {
    float taken;  // share of the brighter exposure
    float raised; // gain of the darker one
    float moved;  // share of the brighter one where things have moved
    float lamp;   // how far all of it is clipped: what is clipped in green alone may be a leaf
    float before; // 1 where the brighter exposure shows something before a light that the darker one sees
};

// Mixes exposures that are on one scale already. The highlights of a cell are mixed alike: lamps flicker, and the
// camera's shutters are not exact, so colours from both exposures would not fit each other. What is well below white in
// the brighter one stays as it is there: else a light's rim, a little beside its place in the darker one, had teeth.
struct Mixer {
    float dark_gain;
    float bright_gain;
    Clipping clipping; // of the brighter exposure
    float white;       // of the darker one, which nothing is raised above

    // A clipped sample says how bright the spot is at least: the darker exposure counts there, raised if it shows less.
    void judge(const CellRow& dark, const CellRow& bright, const float* share, std::vector<CellMix>& cells) const {
        for (std::size_t i = 0; i < cells.size(); ++i) {
            const std::array<float, 4> p = dark.at(i), r = bright.at(i);
            float dark_light = 0, bright_light = 1, clipped_dark = 1, clipped_bright = 1, known_dark = 0,
                  known_bright = 1, known = 0;
            for (std::size_t j = 0; j < 4; ++j) {
                const float unsure = clipping.unsure(r[j]);
                dark_light += dark_gain * p[j];
                bright_light += bright_gain * r[j];
                clipped_dark += unsure * dark_gain * p[j];
                clipped_bright += unsure * bright_gain * r[j];
                known += 1 - unsure;
                known_dark += (1 - unsure) * dark_gain * p[j];
                known_bright += (1 - unsure) * bright_gain * r[j];
            }
            const float most = std::max(std::max(r[0], r[1]), std::max(r[2], r[3]));
            const float least = std::min(std::min(r[0], r[1]), std::min(r[2], r[3]));
            const float unclipped = 1 - clipping.unsure(most);
            // One sample alone may lie on the light's edge.
            const float before =
                std::clamp(known_dark / known_bright - 1.5f, 0.0f, 1.0f) * std::clamp(known - 1, 0.0f, 1.0f);
            // Raised for one colour, the others would show more than the brighter exposure knows: it is another thing.
            const float raised = std::max(clipped_bright / clipped_dark, 1.0f);
            const float other = std::clamp(3 * raised * known_dark / known_bright - 3.6f, 0.0f, 1.0f) *
                                std::clamp(4 * raised - 4.4f, 0.0f, 1.0f) * std::clamp(known - 1, 0.0f, 1.0f);
            cells[i] = {std::max(clipping.taken(unclipped * share[2 * i], most, dark_light, bright_light), other),
                        raised, std::max(clipping.taken(share[2 * i], most, dark_light, bright_light), before),
                        clipping.unsure(least), before};
        }
    }

    template <class T>
    void mix(const std::uint16_t* dark, const std::uint16_t* bright, const std::vector<CellMix>& cells, int width,
             T* out) const {
        for (int x = 0; x < width; ++x) {
            const CellMix& cell = cells[static_cast<std::size_t>(x / 2)];
            const float p = std::min(static_cast<float>(dark[x]) * dark_gain * cell.raised, white);
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float taken = std::max(cell.taken, clipping.beside_light(bright[x]));
            out[x] = static_cast<T>(static_cast<int>(p + taken * (r - p) + 0.5f));
        }
    }

    // The same where things have moved. There the weights alone say which exposure counts, since the other one shows
    // something else, and a lamp is as bright as it was nearby.
    template <class T>
    void mix_moved(const std::uint16_t* dark, const std::uint16_t* bright, const BlendRow& row,
                   const std::vector<CellMix>& cells, int width, T* out) const {
        for (int x = 0; x < width; ++x) {
            const CellMix& cell = cells[static_cast<std::size_t>(x / 2)];
            const float p = static_cast<float>(dark[x]) * dark_gain;
            const float r = static_cast<float>(bright[x]) * bright_gain;
            const float raised = std::min(p * cell.raised, white);
            const float still = raised + std::max(cell.taken, clipping.beside_light(bright[x])) * (r - raised);
            const float mixed = p + cell.moved * (r - p);
            const float lit =
                cell.lamp * std::max(row.share[x] * (2.0f / 128) - 1, 0.0f) * std::max(row.light[x] - mixed, 0.0f);
            const float moved = row.moved[x] > 0 ? std::max(row.moved[x] * (1.0f / 255), cell.before) : 0;
            out[x] = static_cast<T>(static_cast<int>(still + moved * (mixed + lit - still) + 0.5f));
        }
    }
};

template <class T>
void blend(const Exposure& darker, const Exposure& brighter, const BlendMaps& maps, float white, cv::Mat& mixed) {
    const Mixer mixer = {darker.gain, brighter.gain, Clipping(brighter), white};
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        BlendRow row(maps, mixed.cols);
        std::vector<CellMix> cells(static_cast<std::size_t>(mixed.cols / 2));
        for (int y = 2 * begin; y < 2 * end; y += 2) {
            if (!has_highlights(brighter.samples.rowRange(y, y + 2), mixer.clipping)) {
                take_brighter<T>(brighter, {0, y, mixed.cols, 2}, mixed);
                continue;
            }
            const CellRow dark(darker.samples, y), bright(brighter.samples, y);
            row.read(y);
            mixer.judge(dark, bright, row.share, cells); // `mixed` may be the brighter frame
            for (int i = 0; i < 2; ++i)
                if (row.moved != nullptr)
                    mixer.mix_moved(dark.rows[i], bright.rows[i], row, cells, mixed.cols, mixed.ptr<T>(y + i));
                else
                    mixer.mix(dark.rows[i], bright.rows[i], cells, mixed.cols, mixed.ptr<T>(y + i));
        }
    });
}

constexpr int kReduction = 8; // from thumbnails to maps of brightness

cv::Mat linear_light(const cv::Mat& codes) {
    cv::Mat light(codes.size(), CV_32FC1);
    for (int y = 0; y < codes.rows; ++y)
        for (int x = 0; x < codes.cols; ++x) light.at<float>(y, x) = light_of(codes.at<std::uint8_t>(y, x));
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

} // namespace

MovedLights measure_moved_lights(const cv::Mat& ghosts, const cv::Mat& darkest) {
    if (cv::countNonZero(ghosts) == 0) return {};
    MovedLights lights;
    cv::boxFilter(ghosts, lights.places, CV_8U, {9, 9});
    const int reach = darkest.cols / kReduction / 12; // a twelfth of the picture to each side
    lights.brightness = brightest_around(darkest, reach);
    return lights;
}

void blend_exposures(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights,
                     const MovedLights& lights, int /*bayer*/, cv::Mat& mixed) {
    const float white = darker.gain * static_cast<float>(white_level(darker.bits));
    const BlendMaps maps(weights, lights, white, mixed.size());
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, maps, white, mixed);
    else
        blend<std::uint16_t>(darker, brighter, maps, white, mixed);
}

bool darker_can_show(const cv::Mat& brighter, int bits) {
    const Clipping clipping({brighter, 1, bits});
    std::atomic<bool> found = false;
    parallel_ranges(brighter.rows, 64, [&](int begin, int end) {
        if (!found && has_highlights(brighter.rowRange(begin, end), clipping)) found = true;
    });
    return found;
}

void take_brighter_alone(const Exposure& brighter, cv::Mat& mixed) {
    parallel_ranges(mixed.rows, 16, [&](int begin, int end) {
        take_brighter<std::int32_t>(brighter, {0, begin, mixed.cols, end - begin}, mixed);
    });
}

} // namespace nyxe
