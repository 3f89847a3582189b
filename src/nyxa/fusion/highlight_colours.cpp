#include "nyxa/fusion/highlight_colours.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/bayer.h"
#include "base/parallel.h"
#include "nyxa/fusion/exposure_rows.h"

namespace nyxe {

namespace {

// The samples of a Bayer cell, by their place in it.
using Cell = float __attribute__((vector_size(16)));

Cell size_of(Cell a) { return a > 0 ? a : -a; }
Cell most(Cell a, Cell b) { return a > b ? a : b; }
Cell least(Cell a, Cell b) { return a < b ? a : b; }
Cell share(Cell a) { return most(least(a, Cell{} + 1), Cell{}); }
Cell root(Cell a) { return Cell{std::sqrt(a[0]), std::sqrt(a[1]), std::sqrt(a[2]), std::sqrt(a[3])}; }
float highest(Cell a) { return std::max(std::max(a[0], a[1]), std::max(a[2], a[3])); }
float sum(Cell a) { return a[0] + a[1] + a[2] + a[3]; }

// The highlights among the cells of a small area: their means.
struct Area {
    Cell light = {}; // as the darker exposure shows them
    Cell seen = {};  // as the brighter one does
    float cells = 0;
    bool apart = false; // the two show something else, and the means say nothing
};

constexpr int kSide = 8; // samples

class HighlightColours {
public:
    HighlightColours(const Exposure& darker, const Exposure& brighter, const LightNoise& noise, int bayer)
        : darker_(darker), brighter_(brighter), noise_(noise),
          white_(brighter.gain * static_cast<float>(white_level(brighter.bits))),
          highlight_(brighter.gain * Clipping(brighter).right_up_to()),
          darker_white_(darker.gain * static_cast<float>(white_level(darker.bits))),
          green_(bayer_positions(bayer)[kGreenOnRed]), other_green_(bayer_positions(bayer)[kGreenOnBlue]),
          rows_((darker.samples.rows + kSide - 1) / kSide), columns_((darker.samples.cols + kSide - 1) / kSide),
          areas_(static_cast<std::size_t>(rows_ * columns_)) {}

    void calm(cv::Mat& samples) {
        constexpr int kRounds = 3;
        each_area([&](int x, int y) { at(x, y) = read_area(x, y); });
        std::vector<Cell> calmer(areas_.size());
        for (int round = 0; round < kRounds; ++round) {
            each_area([&](int x, int y) {
                if (at(x, y).cells > 0) calmer[index(x, y)] = light_around(x, y, round);
            });
            each_area([&](int x, int y) {
                if (at(x, y).cells > 0) at(x, y).light = calmer[index(x, y)];
            });
        }
        each_area([&](int x, int y) {
            if (at(x, y).cells > 0 || at(x, y).apart) rewrite_area(x, y, samples);
        });
        // One after the other: each reads the other one's samples alone.
        for (const int green : {green_, other_green_})
            each_area([&](int x, int y) {
                if (at(x, y).cells > 0) calm_greens(x, y, green, samples);
            });
    }

private:
    template <class Body> void each_area(Body&& body) const {
        parallel_rows(rows_, kSide * darker_.samples.cols, [&](int y) {
            for (int x = 0; x < columns_; ++x) body(x, y);
        });
    }

    std::size_t index(int x, int y) const { return static_cast<std::size_t>(y * columns_ + x); }
    Area& at(int x, int y) { return areas_[index(x, y)]; }
    const Area& at(int x, int y) const { return areas_[index(x, y)]; }

    // Calls body(x, y, what the brighter exposure shows) for an area's highlights.
    template <class Body> void each_highlight(int column, int row, Body&& body) const {
        const int right = std::min(kSide * (column + 1), darker_.samples.cols) - 1;
        const int bottom = std::min(kSide * (row + 1), darker_.samples.rows) - 1;
        for (int y = kSide * row; y < bottom; y += 2)
            for (int x = kSide * column; x < right; x += 2)
                if (const Cell seen = cell(brighter_, x, y); highest(seen) > highlight_) body(x, y, seen);
    }

    static Cell cell(const Exposure& exposure, int x, int y) {
        const auto* even = exposure.samples.ptr<std::uint16_t>(y) + x;
        const auto* odd = exposure.samples.ptr<std::uint16_t>(y + 1) + x;
        return exposure.gain * Cell{static_cast<float>(even[0]), static_cast<float>(even[1]),
                                    static_cast<float>(odd[0]), static_cast<float>(odd[1])};
    }

    Cell noise_of(Cell light) const {
        const Cell photon = light < noise_.limit ? Cell{} + noise_.below : Cell{} + noise_.above;
        return photon * (light + 2 * photon); // reading a sample adds some of its own
    }

    // How well the brighter exposure knows what it shows. Noise clips before the light does.
    Cell known(Cell seen) const {
        constexpr float kClipped = 0.94f, kRight = 0.8f;
        Cell sure = share((kClipped - seen / white_) / (kClipped - kRight));
        sure[green_] = sure[other_green_] = std::min(sure[green_], sure[other_green_]);
        return sure;
    }

    // Few areas have any.
    bool has_highlights(int column, int row) const {
        const int left = kSide * column, width = std::min(kSide, darker_.samples.cols - left);
        std::uint16_t most = 0;
        for (int y = kSide * row; y < std::min(kSide * (row + 1), darker_.samples.rows); ++y) {
            const auto* samples = brighter_.samples.ptr<std::uint16_t>(y) + left;
            for (int x = 0; x < width; ++x) most = std::max(most, samples[x]);
        }
        return brighter_.gain * static_cast<float>(most) > highlight_;
    }

    Area read_area(int column, int row) const {
        Area area;
        if (!has_highlights(column, row)) return area;
        each_highlight(column, row, [&](int x, int y, Cell seen) {
            area.seen += seen;
            area.light += cell(darker_, x, y);
            ++area.cells;
        });
        if (area.cells == 0) return area;
        area.seen /= area.cells;
        area.light /= area.cells;
        area.light[green_] = area.light[other_green_] = (area.light[green_] + area.light[other_green_]) / 2;
        if (!shows_the_same(area)) {
            area.cells = 0;
            area.apart = true;
        }
        return area;
    }

    // Lamps may flicker, and the darker exposure knows how much brighter than white they are.
    bool shows_the_same(const Area& area) const {
        constexpr float kFlicker = 0.3f;
        const Cell allowed = kFlicker * area.seen + 3 * root(noise_of(area.seen) / area.cells);
        const Cell excess = area.light - area.seen;
        return highest(-excess - allowed) < 0 && highest(known(area.seen) > 0.5f ? excess - allowed : Cell{} - 1) < 0;
    }

    // 0 where two lights differ by such a share of their mean.
    float alike(Cell a, Cell b, float different) const {
        return std::max(1 - highest(size_of(a - b) / (a + b + 0.1f * white_)) * 2 / different, 0.0f);
    }

    // The same for what the darker exposure shows, where noise makes no difference.
    float alike(const Area& a, const Area& b, float noise_left) const {
        constexpr float kGradient = 0.25f;
        const Cell noise = noise_left * (noise_of(a.light) / a.cells + noise_of(b.light) / b.cells);
        const Cell difference = a.light - b.light, mean = (a.light + b.light) / 2;
        const Cell allowed = kGradient * kGradient * mean * mean + 16 * noise + 1;
        return std::max(1 - highest(difference * difference / allowed), 0.0f);
    }

    // The light of an area with less noise, by those around it that show the same.
    Cell light_around(int x, int y, int round) const {
        const Area& own = at(x, y);
        const int step = 1 + round;
        const float noise_left = 1 / static_cast<float>(1 << round);
        Cell light = {};
        float total = 0;
        for (const int down : {-step, 0, step})
            for (const int right : {-step, 0, step}) {
                const int i = x + right, j = y + down;
                if (i < 0 || j < 0 || i >= columns_ || j >= rows_ || at(i, j).cells == 0) continue;
                const Area& other = at(i, j);
                const float weight = other.cells * alike(own.seen, other.seen, 0.3f) * alike(own, other, noise_left);
                light += weight * other.light;
                total += weight;
            }
        return light / total;
    }

    void rewrite_area(int column, int row, cv::Mat& samples) const {
        const auto white = static_cast<float>(white_level(darker_.bits));
        each_highlight(column, row, [&](int x, int y, Cell seen) {
            const Cell light = without_noise(cell(darker_, x, y), seen, colour_at(x, y, seen)) / darker_.gain + 0.5f;
            for (int i = 0; i < 4; ++i)
                samples.at<std::uint16_t>(y + i / 2, x + i % 2) =
                    static_cast<std::uint16_t>(std::clamp(light[i], 0.0f, white));
        });
    }

    // A green sample that stands out from all others around it is a dot, as far as noise explains it.
    void calm_greens(int column, int row, int green, cv::Mat& samples) const {
        constexpr float kMostNoise = 2; // deviations
        each_highlight(column, row, [&](int left, int top, Cell) {
            const int x = left + green % 2, y = top + green / 2;
            if (x == 0 || y == 0 || x + 1 == samples.cols || y + 1 == samples.rows) return;
            const auto *above = samples.ptr<std::uint16_t>(y - 1) + x, *below = samples.ptr<std::uint16_t>(y + 1) + x;
            const auto [least, most] = std::minmax({above[-1], above[1], below[-1], below[1]});
            auto& sample = samples.at<std::uint16_t>(y, x);
            const int fitting = std::clamp(sample, least, most);
            if (fitting == sample) return;
            const float noise = std::sqrt(noise_of(Cell{} + darker_.gain * static_cast<float>(fitting))[0]);
            const int allowed = static_cast<int>(kMostNoise * noise / darker_.gain);
            sample = static_cast<std::uint16_t>(sample + std::clamp(fitting - sample, -allowed, allowed));
        });
    }

    // The colour of a cell's light: it lies between the centres of four areas, of which those count that look like it.
    Cell colour_at(int x, int y, Cell seen) const {
        const auto first = [](int sample, int count) {
            return std::clamp((sample - kSide / 2 + kSide) / kSide - 1, 0, count - 2);
        };
        const int left = first(x, columns_), top = first(y, rows_);
        Cell colour = {};
        for (int j = top; j <= top + 1; ++j)
            for (int i = left; i <= left + 1; ++i) {
                const Area& area = at(i, j);
                if (area.cells == 0) continue;
                const auto near = [](int sample, int place) {
                    const int distance = std::abs(sample + 1 - kSide * place - kSide / 2);
                    return std::max(1 - static_cast<float>(distance) / kSide, 0.02f);
                };
                const float weight = near(x, i) * near(y, j) * (alike(seen, area.seen, 0.3f) + 1e-3f);
                colour += weight / (sum(area.light) + 1) * area.light;
            }
        return colour;
    }

    // How certain it is that a cell has so much more than the `expected` light, or less: 0 where noise explains it.
    float beyond_noise(float difference, Cell expected) const {
        constexpr float kNoise = 2; // deviations
        return std::clamp(difference / (kNoise * std::sqrt(sum(noise_of(expected)))) - 1, 0.0f, 1.0f);
    }

    // How well a light agrees with what the brighter exposure knows.
    float fits(Cell light, Cell seen, Cell sure) const {
        constexpr float kMisfit = 0.12f;
        return std::max(1 - highest(sure * size_of(seen - light) / (light + 0.1f * white_)) / kMisfit, 0.0f);
    }

    // What swings in the wind lies elsewhere in the darker exposure, and its edges would show twice. The brighter one
    // tells how bright a cell is at least, and exactly where it isn't clipped; the colour comes from around it.
    Cell in_place(Cell light, Cell seen, Cell sure, Cell colour) const {
        const Cell least_light = colour * highest(seen / (colour + 1e-3f));
        const float missing = beyond_noise(sum(least_light - light), least_light);
        light += missing * fits(least_light, seen, sure) * (least_light - light);

        const Cell known = sure * seen, shown = sure * light;
        const float excess = beyond_noise(sum(shown - known), known) * std::clamp(sum(sure) - 1, 0.0f, 1.0f);
        if (excess <= 0) return light;
        const Cell right = colour * (sum(known) / sum(sure * colour + 1e-3f));
        const float fit = fits(right, seen, sure);
        const float other = std::clamp(5 * sum(shown) / sum(known) - 6, 0.0f, 1.0f); // no lamp flickers so much
        return light + excess * (fit * (right - light) + (1 - fit) * other * (seen - light));
    }

    // `light` without noise, given its colour. The known samples are right, and tell best how bright the others are.
    Cell without_noise(Cell light, Cell seen, Cell colour) const {
        constexpr float kDarker = 0.03f; // how much the darker exposure knows
        const bool lamp = highest(light) > 0.95f * darker_white_;
        if (lamp || sum(colour) == 0) return light;
        const Cell sure = known(seen), weights = sure + kDarker;
        light = in_place(light, seen, sure, colour);
        const float brightness = sum(sure * seen + kDarker * light);
        const auto fit = [&](Cell shown) { return shown * (brightness / (sum(weights * shown) + 1e-3f)); };
        const Cell own = fit(light), fitting = fit(colour);
        const Cell noise = root(noise_of((fitting + own) / 2));
        const Cell difference = fitting - own, part = least(size_of(difference), noise);
        const float real = highest((1 - sure) * size_of(difference) / (noise + 1)) / 4; // from 1 on it is no noise
        const float trust = std::clamp((1 - real) * 4 / 3, 0.0f, 1.0f);
        const Cell calm = own + trust * (difference > 0 ? part : -part);
        // An edge runs through a cell whose known samples don't fit the colour.
        Cell change = fits(fitting, seen, sure) * (sure * seen + (1 - sure) * calm - light);
        change[green_] = change[other_green_] = (change[green_] + change[other_green_]) / 2; // or they show as a grid
        return light + change;
    }

    const Exposure& darker_;
    const Exposure& brighter_;
    LightNoise noise_;
    float white_;     // of the brighter exposure
    float highlight_; // brighter than this
    float darker_white_;
    int green_, other_green_;
    int rows_, columns_;
    std::vector<Area> areas_;
};

} // namespace

void calm_highlight_colours(const Exposure& darker, const Exposure& brighter, const LightNoise& noise, int bayer,
                            cv::Mat& calmed) {
    HighlightColours(darker, brighter, noise, bayer).calm(calmed);
}

} // namespace nyxe
