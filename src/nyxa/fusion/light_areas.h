// How bright the lights are that an exposure clips, by what looks alike in a darker one.
#pragma once

#include <array>
#include <vector>

#include <opencv2/core.hpp>

#include "base/parallel.h"
#include "nyxa/fusion/bayer_cell.h"

namespace nyxe {

// How far the brighter exposure is right: 0 where it clips.
inline BayerCell known(BayerCell seen) { return most(clip((0.94f - seen) / 0.14f), BayerCell{}); }

// `light`, but as bright as the brighter exposure shows it, where it does not clip; `shown` tells a little, too.
inline BayerCell fit(BayerCell light, BayerCell seen, BayerCell shown) {
    constexpr float kDarker = 0.03f;
    const BayerCell sure = known(seen);
    return light * (sum(sure * seen + kDarker * shown) / (sum((sure + kDarker) * light) + 1e-3f));
}

constexpr float kHighlight = 0.75f; // of white: clipped, or nearly so

class LightAreas {
public:
    // Both on one scale, on which white of the brighter exposure is 1.
    LightAreas(const CellView& darker, const CellView& brighter, cv::Size size, int bayer);

    // Has to come before light_at. `same` is 255 for the cells where the darker exposure shows the same.
    void find_lights(const cv::Mat& same);

    // The light of the cell at (x, y), where the brighter exposure shows `seen`.
    BayerCell light_at(int x, int y, BayerCell seen) const;

    // Calls body(x, y, what the brighter exposure shows) for all cells that are clipped or nearly so. In parallel.
    template <class Body> void each_highlight(Body&& body) const {
        parallel_rows(rows_, side_ * size_.width, [&](int row) {
            for (int column = 0; column < columns_; ++column)
                if (at(column, row).highlights > 0)
                    each_cell(column, row, [&](int x, int y) {
                        if (const BayerCell seen = clip(brighter_.at(x, y)); highest(seen) > kHighlight)
                            body(x, y, seen);
                    });
        });
    }

private:
    struct Area {
        float highlights = 0;                // cells of the brighter exposure
        BayerCell seen = {};                 // their mean
        BayerCell light = {};                // the mean of the darker exposure
        BayerCell darkest = BayerCell{} + 1; // of its cells there, or white
        bool still = false;                  // the darker exposure shows the same
        float whole = 0;                     // how far that shows the inside of a light alone
        BayerCell found = {};                // the light of the highlights
        float certainty = 0;                 // 0 when none was found
    };

    bool inside(int x, int y) const { return x >= 0 && y >= 0 && x < columns_ && y < rows_; }
    Area& at(int x, int y) { return areas_[static_cast<std::size_t>(y * columns_ + x)]; }
    const Area& at(int x, int y) const { return areas_[static_cast<std::size_t>(y * columns_ + x)]; }

    template <class Body> void each_area(Body&& body);
    template <class Body> void each_cell(int column, int row, Body&& body) const {
        const int right = std::min(side_ * (column + 1), size_.width) - 1;
        const int bottom = std::min(side_ * (row + 1), size_.height) - 1;
        for (int y = side_ * row; y < bottom; y += 2)
            for (int x = side_ * column; x < right; x += 2) body(x, y);
    }

    Area read_area(int column, int row) const;
    float rate(int x, int y) const;
    void find_light(int x, int y);
    void continue_light(int x, int y);
    BayerCell likely_light(BayerCell seen) const;

    CellView darker_, brighter_;
    cv::Size size_; // of the frames
    std::array<int, 4> places_;
    int side_; // of an area, in samples
    int rows_, columns_;
    std::vector<Area> areas_;
};

} // namespace nyxe
