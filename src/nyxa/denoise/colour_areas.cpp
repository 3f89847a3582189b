/*
 * Boils a denoised Bayer frame down to seven facts for each area of eight by eight cells: mean
 * colours, the noise taken from red and blue, and how both follow green. The constructor measures
 * all areas first, leaving out cells much brighter than the rest, and then lowers the noise where
 * neighbouring areas differ in colour. Afterwards `along` reads a fact back, interpolated for one
 * row of cells.
 */
#include "nyxa/denoise/colour_areas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <utility>

#include "base/bayer.h"
#include "base/between.h"
#include "base/parallel.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kArea = ColourAreas::kSide;

float total(Lanes8 lanes) {
    float sum = 0;
    for (int i = 0; i < kArea; ++i) sum += lanes[i];
    return sum;
}

// The colours of eight cells side by side.
struct Cells {
    Lanes8 red, green, blue;
    // A sum of four samples, so limits for it are four times those of one sample.
    Lanes8 light() const { return red + 2 * green + blue; }
};

// Those outside of the frame tell nothing.
Cells cells_at(const _tag_RAWImage& frame, const std::array<int, 4>& positions, int x, int y) {
    const auto load = [&](int row) {
        const std::uint16_t* from = frame.view().row(row) + 2 * x;
        const int count = frame.width - 2 * x;
        // In a frame 20 wide the second area has two cells left: four samples are copied and the
        // other twelve stay zero. A full load would read beyond the frame's width.
        if (count >= 2 * kArea) return vld2q_u16(from);
        std::uint16_t cut[2 * kArea] = {};
        std::memcpy(cut, from, sizeof *cut * static_cast<std::size_t>(count));
        return vld2q_u16(cut);
    };
    const uint16x8x2_t rows[2] = {load(2 * y), load(2 * y + 1)};
    // A position counts through the two rows of a cell: 3 is the odd column of the second row.
    // vld2q_u16 has already split even columns from odd ones.
    const auto samples = [&](BayerChannel channel) { return rows[positions[channel] / 2].val[positions[channel] % 2]; };
    const auto black = static_cast<float>(frame.black_level[0]);
    return {to_lanes(samples(kRed)) - black, to_lanes(vhaddq_u16(samples(kGreenOnRed), samples(kGreenOnBlue))) - black,
            to_lanes(samples(kBlue)) - black};
}

// From here on cells belong to a lamp in the area, not to what surrounds it, whose colour is another. `columns`: the
// mean light of each.
float least_of_lamp(Lanes8 columns, int count) {
    constexpr float kLamp = 4;             // times as bright as the rest
    constexpr float kNothing = 4 * kBlack; // of four samples
    float dimmest = columns[0], brightest = dimmest;
    for (int i = 1; i < count; ++i) {
        dimmest = std::min(dimmest, columns[i]);
        brightest = std::max(brightest, columns[i]);
    }
    // With kNothing left out, columns of 400 and 600 are even and set no limit; with 400 and 1000,
    // cells from 1600 on belong to a lamp.
    const bool even = 2 * brightest <= 3 * dimmest + kNothing;
    return even ? std::numeric_limits<float>::max() : kLamp * (dimmest + kNothing);
}

// The area's facts from the cells that are no lamp.
std::array<float, kColourFacts> measure(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised,
                                        const std::array<int, 4>& positions, int left, int top) {
    constexpr Lanes8 kColumns = {0, 1, 2, 3, 4, 5, 6, 7};
    // Areas at the right and bottom edges are cut short instead of reaching back into others.
    const int bottom = std::min(top + kArea, denoised.height / 2), width = std::min(kArea, denoised.width / 2 - left);
    std::array<Cells, kArea> rows;
    Cells columns = {};
    for (int y = top; y < bottom; ++y) {
        const Cells& cells = rows[static_cast<std::size_t>(y - top)] = cells_at(denoised, positions, left, y);
        columns.red += cells.red;
        columns.green += cells.green;
        columns.blue += cells.blue;
    }
    const auto height = static_cast<float>(bottom - top);
    const float limit = least_of_lamp(columns.light() / height, width), all = height * static_cast<float>(width);
    // Only a starting point: lamps and lanes beyond the frame are still in these sums. The
    // differences below count just the wanted cells, and adding their mean `off` puts the result
    // right.
    const float red = total(columns.red) / all, green = total(columns.green) / all, blue = total(columns.blue) / all;

    // Sums of what differs from these means, and of products with green.
    const Lanes8 inside = kColumns < static_cast<float>(width) ? Lanes8{} + 1 : Lanes8{};
    Lanes8 count = {}, sums[3] = {}, products[3] = {}, noise[2] = {};
    for (int y = top; y < bottom; ++y) {
        const Cells &cells = rows[static_cast<std::size_t>(y - top)], before = cells_at(noisy, positions, left, y);
        const Lanes8 counts = cells.light() < limit ? inside : Lanes8{};
        const Lanes8 differences[3] = {counts * (cells.red - red), counts * (cells.green - green),
                                       counts * (cells.blue - blue)};
        count += counts;
        for (int i = 0; i < 3; ++i) {
            sums[i] += differences[i];
            products[i] += differences[i] * differences[1];
        }
        noise[0] += counts * size_of(before.red - cells.red);
        noise[1] += counts * size_of(before.blue - cells.blue);
    }
    // At least 1, so that an area without counted cells does not divide by zero.
    const float share = 1 / std::max(total(count), 1.0f);
    const float off[3] = {share * total(sums[0]), share * total(sums[1]), share * total(sums[2])};
    // The mean product less the product of the means is the covariance with green, whatever the
    // starting point was.
    const auto with_green = [&](int colour) { return share * total(products[colour]) - off[colour] * off[1]; };
    // The 1 draws slopes in flat areas towards zero: a covariance of 50 over a variance of 99
    // gives 0.5. Rounding could push the variance below zero, hence the max.
    const float green_alone = std::max(with_green(1), 0.0f) + 1;
    // These must keep the order of ColourFact, since the constructor stores them by index.
    return {red + off[0],
            green + off[1],
            blue + off[2],
            share * total(noise[0]),
            share * total(noise[1]),
            with_green(0) / green_alone,
            with_green(2) / green_alone};
}

} // namespace

ColourAreas::ColourAreas(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
    : cols_((denoised.width / 2 + kSide - 1) / kSide), rows_((denoised.height / 2 + kSide - 1) / kSide),
      facts_(static_cast<std::size_t>(kColourFacts * cols_ * rows_)) {
    const std::array<int, 4> positions = bayer_positions(denoised.bayer);
    parallel_each(rows_, [&](int y) {
        for (int x = 0; x < cols_; ++x) {
            const auto facts = measure(noisy, denoised, positions, x * kSide, y * kSide);
            for (int i = 0; i < kColourFacts; ++i)
                row(static_cast<ColourFact>(i), y)[x] = facts[static_cast<std::size_t>(i)];
        }
    });
    // Needs the means of the rows above and below, so all must be measured by now. Rows may run
    // side by side, as each changes only its own noise and reads only means from the others.
    parallel_each(rows_, [&](int y) { spare_edges(y); });
}

// Where colours meet, each sample has one of them: what lies between would be a blurred edge.
void ColourAreas::spare_edges(int y) {
    const auto light = [&](int x, int line) {
        return (row(kRedMean, line)[x] + 2 * row(kGreenMean, line)[x] + row(kBlueMean, line)[x]) / 4 + kBlack;
    };
    const auto colour = [&](ColourFact mean, int x, int line) {
        return (row(mean, line)[x] - row(kGreenMean, line)[x]) / light(x, line);
    };
    for (int x = 0; x < cols_; ++x)
        for (const auto& [mean, noise] : {std::pair{kRedMean, kRedNoise}, {kBlueMean, kBlueNoise}}) {
            float farthest = 0;
            for (int line = std::max(y - 1, 0); line <= std::min(y + 1, rows_ - 1); ++line)
                for (int other = std::max(x - 1, 0); other <= std::min(x + 1, cols_ - 1); ++other)
                    farthest = std::max(farthest, std::abs(colour(mean, other, line) - colour(mean, x, y)));
            // Noise alone makes nine means differ by half of what it does to a sample.
            float& size = row(noise, y)[x];
            // `farthest` is a share of the light, so it is scaled back to samples. A noise of 10
            // stays 10 up to a difference of 5, becomes 6 at 7, and is 0 from 10 on.
            size = std::clamp(2 * (size - farthest * light(x, y)), 0.0f, size);
        }
}

// `values` needs cols() + 2 entries: area i goes to i + 1, which leaves room for the repeated
// ends.
void ColourAreas::along(int y, ColourFact fact, float* values) const {
    const auto [above, below, share] = Between(y, rows_ * kSide, rows_);
    const float *upper = row(fact, above), *lower = row(fact, below);
    for (int i = 0; i < cols_; ++i) values[i + 1] = upper[i] + share * (lower[i] - upper[i]);
    values[0] = values[1];
    values[cols_ + 1] = values[cols_];
}

} // namespace nyxe
