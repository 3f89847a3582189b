/*
 * Cuts the picture into bands of rows that run in parallel, and each band into tiles. Where the
 * brighter exposure has no highlights, a tile is filled from it directly. The others are
 * demosaiced in both exposures, split row by row into brightness and sample ratios, mixed there by
 * the weights, and multiplied back into Bayer samples. Each band writes rows of its own.
 */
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

// Cut off at the borders of the frame: a tile at x = 128 is read from 126 on, but one at 0 from 0
// on. Both are even, so the cut-out starts with the same Bayer colour as the frame.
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
};

// Refers to the exposure instead of owning it, so the exposure has to outlive the tile.
class ColourTile {
public:
    ColourTile(const Exposure& exposure, int bayer, const cv::Rect& tile)
        : exposure_(exposure), tile_(tile), corner_(with_surroundings(tile, exposure.samples).tl()),
          colours_(demosaic(exposure.samples(with_surroundings(tile, exposure.samples)), bayer,
                            DemosaicMethod::kBilinear)) {}

    void bayerCvtYRatio(int y, YRatioRow& row) const {
        const auto* samples = exposure_.samples.ptr<std::uint16_t>(y) + tile_.x;
        // `y` counts rows of the frame, but the colours begin at `corner_`, up to kReach before
        // the tile, with three values for each place.
        const auto* rgb = colours_.ptr<std::uint16_t>(y - corner_.y) + 3 * (tile_.x - corner_.x);
        const auto white = static_cast<float>(white_level(exposure_.bits));
        const float gain = exposure_.gain;
        const auto width = static_cast<std::size_t>(tile_.width);
        for (std::size_t x = 0; x < width; ++x) {
            const float r = rgb[3 * x], g = rgb[3 * x + 1], b = rgb[3 * x + 2];
            const float light = seen_light(r, g, b, white) + 1; // never 0
            // Only luma carries the gain, so luma times ratio is the sample times the gain. A
            // sample of 600 in a light of 400 at gain 4 gives 1600 and 1.5, and together 2400
            // again.
            row.luma[x] = light * gain;
            row.ratio[x] = static_cast<float>(samples[x]) / light;
            row.brightest[x] = std::max(std::max(r, g), b);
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
void mix(YRatioRow& dark, const YRatioRow& bright, const Clipping& clipping, const float* weights, int width) {
    for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x) {
        // The brightest colour decides, so one that clips counts for all three. With 0.25 taken,
        // lumas of 1000 and 3000 give 1500, ratios of 1.2 and 0.8 give 1.1, and the sample becomes
        // 1650.
        const float taken = clipping.taken(weights[x], bright.brightest[x]);
        dark.luma[x] += taken * (bright.luma[x] - dark.luma[x]);
        dark.ratio[x] += taken * (bright.ratio[x] - dark.ratio[x]);
    }
}

template <class T> void YRatioCvtBayer(const YRatioRow& row, float white, int width, T* out) {
    // Limited before the cast, as luma and ratio are mixed apart and their product can exceed
    // white. Adding 0.5 makes the cast round.
    for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x)
        out[x] = static_cast<T>(static_cast<int>(std::min(row.luma[x] * row.ratio[x], white) + 0.5f));
}

template <class T> class ColourBlend {
public:
    ColourBlend(const Exposure& darker, const Exposure& brighter, const EnlargedPlane<std::uint8_t>& weights,
                float white, int bayer, cv::Mat& mixed)
        : darker_(darker), brighter_(brighter), clipping_(brighter), weights_(weights), white_(white), bayer_(bayer),
          mixed_(mixed) {}

    void run() const {
        // Rounds up, so the last band may be lower: 100 rows make 4 bands, the last of 4 rows.
        parallel_ranges((mixed_.rows + kHeight - 1) / kHeight, 1, [&](int begin, int end) {
            // One for each range, so that ranges running at once do not share it.
            WeightRow row(weights_, mixed_.cols);
            for (int i = begin; i < end; ++i) blend_band(i * kHeight, std::min((i + 1) * kHeight, mixed_.rows), row);
        });
    }

private:
    void blend_band(int top, int bottom, WeightRow& row) const {
        std::vector<cv::Rect> tiles;
        for (int x = 0; x < mixed_.cols; x += kWidth) {
            const cv::Rect tile(x, top, std::min(kWidth, mixed_.cols - x), bottom - top);
            // Looks at the surroundings, too: demosaicing would carry a clipped sample just
            // outside into the colours of the tile.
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
            // Covers the whole width of the frame, hence the offset by the tile's x below.
            const float* weights = row.at(y);
            for (std::size_t i = 0; i < tiles.size(); ++i) {
                dark[i].bayerCvtYRatio(y, p);
                bright[i].bayerCvtYRatio(y, r);
                mix(p, r, clipping_, weights + tiles[i].x, tiles[i].width);
                YRatioCvtBayer(p, white_, tiles[i].width, mixed_.ptr<T>(y) + tiles[i].x);
            }
        }
    }

    const Exposure& darker_;
    const Exposure& brighter_;
    const Clipping clipping_;
    const EnlargedPlane<std::uint8_t>& weights_;
    const float white_;
    const int bayer_;
    cv::Mat& mixed_;
};

} // namespace

void blend_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, int bayer,
                   cv::Mat& mixed) {
    // White of the darker exposure on the common scale, the upper limit of mixed samples.
    const float white = darker.gain * static_cast<float>(white_level(darker.bits));
    const EnlargedPlane<std::uint8_t> shares(weights, mixed.cols, mixed.rows);
    // Demosaicing reads rows that others write.
    if (mixed.data == darker.samples.data || mixed.data == brighter.samples.data)
        mixed = cv::Mat(mixed.size(), mixed.type());
    if (mixed.depth() == CV_32S)
        ColourBlend<std::int32_t>(darker, brighter, shares, white, bayer, mixed).run();
    else
        ColourBlend<std::uint16_t>(darker, brighter, shares, white, bayer, mixed).run();
}

} // namespace nyxe
