#include "nyxa/fusion/colour_blend.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "base/parallel.h"
#include "nyxa/fusion/exposure_rows.h"
#include "raw/demosaic.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// From the camera's colours to those that the eye sees. Every row adds up to 1, so that gray stays gray.
std::array<float, 3> linear_srgb(float r, float g, float b, float white) {
    const auto limit = [=](float value) { return std::clamp(value, 0.0f, white); };
    return {limit(1.6328125f * r - 0.6171875f * g - 0.015625f * b),
            limit(-0.171875f * r + 1.3828125f * g - 0.2109375f * b),
            limit(0.125f * r - 0.6046875f * g + 1.4796875f * b)};
}

// Some rows of an exposure as brightness and colour.
class YRatioRows {
public:
    YRatioRows(const Exposure& exposure, int bayer, int top, int bottom)
        : exposure_(exposure), first_(std::max(top - kReach, 0)),
          colours_(demosaic(exposure.samples.rowRange(first_, std::min(bottom + kReach, exposure.samples.rows)), bayer,
                            DemosaicMethod::kBilinear)) {
        for (std::vector<float>* row : {&luma, &ratio, &green, &brightest})
            row->resize(static_cast<std::size_t>(exposure.samples.cols));
    }

    void bayerCvtYRatio(int y) {
        const auto* samples = exposure_.samples.ptr<std::uint16_t>(y);
        const auto* rgb = colours_.ptr<std::uint16_t>(y - first_);
        const auto white = static_cast<float>(white_level(exposure_.bits));
        const float gain = exposure_.gain;
        const int width = colours_.cols;
        for (int x = 0; x < width; ++x) {
            const float r = rgb[3 * x], g = rgb[3 * x + 1], b = rgb[3 * x + 2];
            const std::array<float, 3> seen = linear_srgb(r, g, b, white);
            const float most = std::max(std::max(seen[0], seen[1]), seen[2]);
            // It leans toward the brightest colour, which clips first, and is never 0.
            const float light = (7 * most + 3 * (seen[0] + seen[1] + seen[2])) * (1.0f / 16) + 1;
            luma[static_cast<std::size_t>(x)] = light * gain;
            ratio[static_cast<std::size_t>(x)] = static_cast<float>(samples[x]) / light;
            green[static_cast<std::size_t>(x)] = g;
            brightest[static_cast<std::size_t>(x)] = std::max(std::max(r, g), b);
        }
    }

    std::vector<float> luma;      // on the scale that the exposures share
    std::vector<float> ratio;     // of the Bayer samples to it
    std::vector<float> green;     // these two as the sensor saw them
    std::vector<float> brightest; // of the three colours

private:
    static constexpr int kReach = 2; // of demosaicing; keeps the Bayer order

    const Exposure& exposure_;
    int first_;
    cv::Mat colours_;
};

// Works as the mix of single samples does (exposure_blend.cpp), but decides for all colours of a place at once. Leaves
// the result in `dark`.
void mix(YRatioRows& dark, const YRatioRows& bright, const Clipping& clipping, const BlendRow& row) {
    for (std::size_t x = 0; x < dark.luma.size(); ++x) {
        const float p = dark.luma[x];
        const float r = bright.luma[x];
        const float taken = clipping.taken(row.share[x], bright.brightest[x]);
        const float unsure = clipping.unsure(bright.brightest[x]);
        const float mixed = p + taken * (r - p);
        const float still = unsure * (std::max(p, r) - mixed);
        const float dimmer = std::clamp(4 * (1 - p / r), 0.0f, 1.0f); // the darker exposure shows something else
        const float colour = taken + unsure * (dimmer - taken);
        if (row.moved == nullptr) {
            dark.luma[x] = mixed + still;
            dark.ratio[x] += colour * (bright.ratio[x] - dark.ratio[x]);
            continue;
        }
        const float moved = row.moved[x] * (1.0f / 255);
        const float lamp = clipping.unsure(bright.green[x]) * std::max(row.share[x] * (2.0f / 128) - 1, 0.0f);
        const float lit = lamp * std::max(row.light[x] - mixed, 0.0f);
        const float ratio = dark.ratio[x] + (colour + moved * (taken - colour)) * (bright.ratio[x] - dark.ratio[x]);
        dark.luma[x] = mixed + still + moved * (lit - still);
        dark.ratio[x] = ratio + moved * lamp * (1 - ratio); // lamps are white
    }
}

template <class T> void YRatioCvtBayer(const YRatioRows& rows, float white, T* out) {
    for (std::size_t x = 0; x < rows.luma.size(); ++x)
        out[x] = static_cast<T>(static_cast<int>(std::min(rows.luma[x] * rows.ratio[x], white) + 0.5f));
}

template <class T>
void blend(const Exposure& darker, const Exposure& brighter, const BlendMaps& maps, float white, int bayer,
           cv::Mat& mixed) {
    const Clipping clipping(brighter);
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        BlendRow row(maps, mixed.cols);
        YRatioRows dark(darker, bayer, 2 * begin, 2 * end), bright(brighter, bayer, 2 * begin, 2 * end);
        for (int y = 2 * begin; y < 2 * end; ++y) {
            row.read(y);
            dark.bayerCvtYRatio(y);
            bright.bayerCvtYRatio(y);
            mix(dark, bright, clipping, row);
            YRatioCvtBayer(dark, white, mixed.ptr<T>(y));
        }
    });
}

} // namespace

void blend_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, const MovedLights& lights,
                   int bayer, cv::Mat& mixed) {
    const float white = darker.gain * static_cast<float>(white_level(darker.bits));
    const BlendMaps maps(weights, lights, white, mixed.size());
    // Demosaicing reads rows that others write.
    if (mixed.data == darker.samples.data || mixed.data == brighter.samples.data)
        mixed = cv::Mat(mixed.size(), mixed.type());
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, maps, white, bayer, mixed);
    else
        blend<std::uint16_t>(darker, brighter, maps, white, bayer, mixed);
}

} // namespace nyxe
