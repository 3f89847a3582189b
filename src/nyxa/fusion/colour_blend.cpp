#include "nyxa/fusion/colour_blend.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "base/parallel.h"
#include "nyxa/fusion/exposure_rows.h"
#include "nyxa/fusion/seen_light.h"
#include "raw/demosaic.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// The picture is mixed in tiles, of which only those with highlights need demosaicing.
constexpr int kWidth = 128;
constexpr int kHeight = 32;
constexpr int kReach = 2; // of demosaicing; keeps the Bayer order

cv::Rect with_surroundings(const cv::Rect& tile, const cv::Mat& frame) {
    return cv::Rect(tile.tl() - cv::Point(kReach, kReach), tile.br() + cv::Point(kReach, kReach)) &
           cv::Rect({0, 0}, frame.size());
}

// A row of a tile as brightness and colour.
struct YRatioRow {
    using Values = std::array<float, kWidth>;

    Values luma;      // on the scale that the exposures share
    Values ratio;     // of the Bayer samples to it
    Values brightest; // of the three colours, as the sensor saw them
    Values dimmest;
};

class ColourTile {
public:
    ColourTile(const Exposure& exposure, int bayer, const cv::Rect& tile)
        : exposure_(exposure), tile_(tile), corner_(with_surroundings(tile, exposure.samples).tl()),
          colours_(demosaic(exposure.samples(with_surroundings(tile, exposure.samples)), bayer,
                            DemosaicMethod::kBilinear)) {}

    void bayerCvtYRatio(int y, YRatioRow& row) const {
        const auto* samples = exposure_.samples.ptr<std::uint16_t>(y) + tile_.x;
        const auto* rgb = colours_.ptr<std::uint16_t>(y - corner_.y) + 3 * (tile_.x - corner_.x);
        const auto white = static_cast<float>(white_level(exposure_.bits));
        const float gain = exposure_.gain;
        const auto width = static_cast<std::size_t>(tile_.width);
        for (std::size_t x = 0; x < width; ++x) {
            const float r = rgb[3 * x], g = rgb[3 * x + 1], b = rgb[3 * x + 2];
            const float light = seen_light(r, g, b, white) + 1; // never 0
            row.luma[x] = light * gain;
            row.ratio[x] = static_cast<float>(samples[x]) / light;
            row.brightest[x] = std::max(std::max(r, g), b);
            row.dimmest[x] = std::min(std::min(r, g), b);
        }
    }

private:
    const Exposure& exposure_;
    cv::Rect tile_;
    cv::Point corner_; // of the colours
    cv::Mat colours_;
};

// Works as the mix of single samples does (exposure_blend.cpp), but decides for all colours of a place at once. Leaves
// the result in `dark`.
void mix(YRatioRow& dark, const YRatioRow& bright, const Clipping& clipping, const BlendRow& row, int left, int width) {
    const float* share = row.share + left;
    for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x) {
        const float p = dark.luma[x];
        const float r = bright.luma[x];
        const float taken = clipping.taken(share[x], bright.brightest[x], p, r);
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
        const float moved = row.moved[static_cast<std::size_t>(left) + x] * (1.0f / 255);
        const float lamp = clipping.unsure(bright.dimmest[x]) * std::max(share[x] * (2.0f / 128) - 1, 0.0f);
        const float lit = lamp * std::max(row.light[static_cast<std::size_t>(left) + x] - mixed, 0.0f);
        const float ratio = dark.ratio[x] + (colour + moved * (taken - colour)) * (bright.ratio[x] - dark.ratio[x]);
        dark.luma[x] = mixed + still + moved * (lit - still);
        dark.ratio[x] = ratio + moved * lamp * (1 - ratio); // lamps are white
    }
}

template <class T> void YRatioCvtBayer(const YRatioRow& row, float white, int width, T* out) {
    for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x)
        out[x] = static_cast<T>(static_cast<int>(std::min(row.luma[x] * row.ratio[x], white) + 0.5f));
}

template <class T> class ColourBlend {
public:
    ColourBlend(const Exposure& darker, const Exposure& brighter, const BlendMaps& maps, float white, int bayer,
                cv::Mat& mixed)
        : darker_(darker), brighter_(brighter), clipping_(brighter), maps_(maps), white_(white), bayer_(bayer),
          mixed_(mixed) {}

    void run() const {
        parallel_ranges((mixed_.rows + kHeight - 1) / kHeight, 1, [&](int begin, int end) {
            BlendRow row(maps_, mixed_.cols);
            for (int i = begin; i < end; ++i) blend_band(i * kHeight, std::min((i + 1) * kHeight, mixed_.rows), row);
        });
    }

private:
    void blend_band(int top, int bottom, BlendRow& row) const {
        std::vector<cv::Rect> tiles;
        for (int x = 0; x < mixed_.cols; x += kWidth) {
            const cv::Rect tile(x, top, std::min(kWidth, mixed_.cols - x), bottom - top);
            if (has_highlights(brighter_.samples(with_surroundings(tile, brighter_.samples)), clipping_))
                tiles.push_back(tile);
            else
                take_brighter<T>(brighter_, tile, mixed_);
        }
        if (tiles.empty()) return;
        std::vector<ColourTile> dark, bright;
        for (const cv::Rect& tile : tiles) {
            dark.emplace_back(darker_, bayer_, tile);
            bright.emplace_back(brighter_, bayer_, tile);
        }
        YRatioRow p, r;
        for (int y = top; y < bottom; ++y) {
            row.read(y);
            for (std::size_t i = 0; i < tiles.size(); ++i) {
                dark[i].bayerCvtYRatio(y, p);
                bright[i].bayerCvtYRatio(y, r);
                mix(p, r, clipping_, row, tiles[i].x, tiles[i].width);
                YRatioCvtBayer(p, white_, tiles[i].width, mixed_.ptr<T>(y) + tiles[i].x);
            }
        }
    }

    const Exposure& darker_;
    const Exposure& brighter_;
    const Clipping clipping_;
    const BlendMaps& maps_;
    const float white_;
    const int bayer_;
    cv::Mat& mixed_;
};

} // namespace

void blend_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, const MovedLights& lights,
                   int bayer, cv::Mat& mixed) {
    const float white = darker.gain * static_cast<float>(white_level(darker.bits));
    const BlendMaps maps(weights, lights, white, mixed.size());
    // Demosaicing reads rows that others write.
    if (mixed.data == darker.samples.data || mixed.data == brighter.samples.data)
        mixed = cv::Mat(mixed.size(), mixed.type());
    if (mixed.depth() == CV_32S)
        ColourBlend<std::int32_t>(darker, brighter, maps, white, bayer, mixed).run();
    else
        ColourBlend<std::uint16_t>(darker, brighter, maps, white, bayer, mixed).run();
}

} // namespace nyxe
