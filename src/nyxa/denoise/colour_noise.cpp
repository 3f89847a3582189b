#include "nyxa/denoise/colour_noise.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <limits>
#include <vector>

#include "base/bayer.h"
#include "base/between.h"
#include "base/convert.h"
#include "base/lanes.h"
#include "base/neon.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kArea = 8; // Bayer cells on each side, and those of a vector

// What is known of each area: its mean colour, how far a sample's colour may be off by noise, and by how much red and
// blue change where green does.
enum Fact { kRedMean, kGreenMean, kBlueMean, kRedNoise, kBlueNoise, kRedSlope, kBlueSlope, kFacts };

using Whole8 = std::int32_t __attribute__((vector_size(32)));
using Samples8 = std::uint16_t __attribute__((vector_size(16)));

Lanes8 to_lanes(const uint16x8_t& samples) {
    Samples8 from;
    std::memcpy(&from, &samples, sizeof from);
    return __builtin_convertvector(__builtin_convertvector(from, Whole8), Lanes8);
}

uint16x8_t to_samples(Lanes8 lanes) {
    const Samples8 whole = __builtin_convertvector(__builtin_convertvector(lanes + 0.5f, Whole8), Samples8);
    uint16x8_t samples;
    std::memcpy(&samples, &whole, sizeof samples);
    return samples;
}

float total(Lanes8 lanes) {
    float sum = 0;
    for (int i = 0; i < kArea; ++i) sum += lanes[i];
    return sum;
}

Lanes8 least(Lanes8 a, Lanes8 b) { return a < b ? a : b; }
Lanes8 most(Lanes8 a, Lanes8 b) { return a > b ? a : b; }
Lanes8 size_of(Lanes8 lanes) { return most(lanes, -lanes); }

// The colours of eight cells side by side.
struct Cells {
    Lanes8 red, green, blue;
    Lanes8 light() const { return red + 2 * green + blue; }
};

// Those outside of the frame are black.
Cells cells_at(const _tag_RAWImage& frame, const std::array<int, 4>& positions, int x, int y) {
    const auto load = [&](int row) {
        const std::uint16_t* from = frame.view().row(row) + 2 * x;
        const int count = frame.width - 2 * x;
        if (count >= 2 * kArea) return vld2q_u16(from);
        std::uint16_t cut[2 * kArea] = {};
        std::memcpy(cut, from, sizeof *cut * static_cast<std::size_t>(count));
        return vld2q_u16(cut);
    };
    const uint16x8x2_t rows[2] = {load(2 * y), load(2 * y + 1)};
    const auto samples = [&](BayerChannel channel) { return rows[positions[channel] / 2].val[positions[channel] % 2]; };
    return {to_lanes(samples(kRed)), to_lanes(vhaddq_u16(samples(kGreenOnRed), samples(kGreenOnBlue))),
            to_lanes(samples(kBlue))};
}

// From here on cells belong to a lamp in the area, not to what surrounds it, whose colour is another. `columns`: the
// mean light of each.
float least_of_lamp(Lanes8 columns, int count) {
    constexpr float kLamp = 4;   // times as bright as the rest
    constexpr float kBlack = 64; // of four samples: as good as nothing
    float dimmest = columns[0], brightest = dimmest;
    for (int i = 1; i < count; ++i) {
        dimmest = std::min(dimmest, columns[i]);
        brightest = std::max(brightest, columns[i]);
    }
    const bool even = 2 * brightest <= 3 * dimmest + kBlack;
    return even ? std::numeric_limits<float>::max() : kLamp * (dimmest + kBlack);
}

// The area's facts from the cells that are no lamp.
std::array<float, kFacts> measure(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised,
                                  const std::array<int, 4>& positions, int left, int top) {
    constexpr float kLeft = 0.4f; // noise, as a share of what the denoiser took away on average
    constexpr Lanes8 kColumns = {0, 1, 2, 3, 4, 5, 6, 7};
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
    const float share = 1 / std::max(total(count), 1.0f);
    const float off[3] = {share * total(sums[0]), share * total(sums[1]), share * total(sums[2])};
    const auto with_green = [&](int colour) { return share * total(products[colour]) - off[colour] * off[1]; };
    const float green_alone = std::max(with_green(1), 0.0f) + 1;
    return {red + off[0],
            green + off[1],
            blue + off[2],
            kLeft * share * total(noise[0]),
            kLeft * share * total(noise[1]),
            with_green(0) / green_alone,
            with_green(2) / green_alone};
}

class Areas {
public:
    Areas(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
        : cols_((denoised.width / 2 + kArea - 1) / kArea), rows_((denoised.height / 2 + kArea - 1) / kArea),
          facts_(static_cast<std::size_t>(kFacts * cols_ * rows_)) {
        const std::array<int, 4> positions = bayer_positions(denoised.bayer);
        parallel_each(rows_, [&](int row) {
            for (int col = 0; col < cols_; ++col) {
                const auto facts = measure(noisy, denoised, positions, col * kArea, row * kArea);
                for (int i = 0; i < kFacts; ++i)
                    fact(static_cast<Fact>(i), row)[col] = facts[static_cast<std::size_t>(i)];
            }
        });
    }

    int cols() const { return cols_; }

    // Along a row of cells, between the centres of the areas. The outer ones count once more at both ends.
    void along(int y, Fact which, float* values) const {
        const auto [above, below, share] = Between(y, rows_ * kArea, rows_);
        const float *upper = fact(which, above), *lower = fact(which, below);
        for (int i = 0; i < cols_; ++i) values[i + 1] = upper[i] + share * (lower[i] - upper[i]);
        values[0] = values[1];
        values[cols_ + 1] = values[cols_];
    }

private:
    float* fact(Fact which, int row) { return facts_.data() + (row * kFacts + which) * cols_; }
    const float* fact(Fact which, int row) const { return facts_.data() + (row * kFacts + which) * cols_; }

    int cols_;
    int rows_;
    std::vector<float> facts_;
};

// The part of a difference that may be noise. What is far larger is none at all.
Lanes8 doubtful(Lanes8 difference, Lanes8 noise) {
    const Lanes8 size = size_of(difference);
    const Lanes8 part = least(least(size, noise), most((4 * noise - size) * (1.0f / 3), Lanes8{}));
    return most(least(difference, part), -part);
}

// From the centre of an area to the next.
Lanes8 between(const float* values) {
    constexpr Lanes8 kShares = {0.0625f, 0.1875f, 0.3125f, 0.4375f, 0.5625f, 0.6875f, 0.8125f, 0.9375f};
    return values[0] + kShares * (values[1] - values[0]);
}

// The rows of the frame's cells, one after the other.
class Rows {
public:
    Rows(const _tag_RAWImage& frame, const Areas& areas)
        : frame_(frame), areas_(areas), positions_(bayer_positions(frame.bayer)) {
        for (auto& line : lines_) line.resize(static_cast<std::size_t>(2 * kArea * (areas.cols() + 1)));
        for (auto& fact : facts_) fact.resize(static_cast<std::size_t>(areas.cols() + 2));
    }

    void calm_row(int y) {
        const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(frame_.width);
        for (int i = 0; i < 2; ++i) std::memcpy(lines_[i].data() + kArea, frame_.view().row(2 * y + i), bytes);
        for (int i = 0; i < kFacts; ++i) areas_.along(y, static_cast<Fact>(i), facts_[i].data());
        for (std::size_t i = 0; i <= static_cast<std::size_t>(areas_.cols()); ++i) calm_area(i);
        for (int i = 0; i < 2; ++i) std::memcpy(frame_.view().row(2 * y + i), lines_[i].data() + kArea, bytes);
    }

private:
    // From the centre of one area to the next.
    void calm_area(std::size_t i) {
        std::uint16_t* const upper = lines_[0].data() + 2 * kArea * i;
        std::uint16_t* const lower = lines_[1].data() + 2 * kArea * i;
        const uint16x8x2_t rows[2] = {vld2q_u16(upper), vld2q_u16(lower)};
        uint16x8_t cells[4] = {rows[0].val[0], rows[0].val[1], rows[1].val[0], rows[1].val[1]};
        const Lanes8 green = to_lanes(vhaddq_u16(cells[positions_[kGreenOnRed]], cells[positions_[kGreenOnBlue]]));
        const Lanes8 wave = green - between(facts_[kGreenMean].data() + i);
        const auto calm_colour = [&](BayerChannel channel, Fact mean, Fact slope, Fact noise) {
            uint16x8_t& samples = cells[positions_[channel]];
            const Lanes8 own = to_lanes(samples), off = between(facts_[noise].data() + i);
            const Lanes8 wanted = between(facts_[mean].data() + i) + wave * between(facts_[slope].data() + i);
            samples = to_samples(most(own + doubtful(wanted - own, off), Lanes8{}));
        };
        calm_colour(kRed, kRedMean, kRedSlope, kRedNoise);
        calm_colour(kBlue, kBlueMean, kBlueSlope, kBlueNoise);
        const uint16x8x2_t calmed[2] = {{{cells[0], cells[1]}}, {{cells[2], cells[3]}}};
        vst2q_u16(upper, calmed[0]);
        vst2q_u16(lower, calmed[1]);
    }

    const _tag_RAWImage& frame_;
    const Areas& areas_;
    std::array<int, 4> positions_;
    std::array<std::vector<std::uint16_t>, 2> lines_; // half an area longer at both ends
    std::array<std::vector<float>, kFacts> facts_;
};

} // namespace

void calm_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Areas areas(noisy, denoised);
    parallel_ranges(denoised.height / 2, 16, [&](int begin, int end) {
        Rows rows(denoised, areas);
        for (int y = begin; y < end; ++y) rows.calm_row(y);
    });
}

} // namespace nyxe
