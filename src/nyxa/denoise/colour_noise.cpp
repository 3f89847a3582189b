#include "nyxa/denoise/colour_noise.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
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

// What is known of each area: its mean colour, and how far a sample's colour may be off by noise.
enum Fact { kRedMean, kGreenMean, kBlueMean, kRedNoise, kBlueNoise, kFacts };

// Sums over one row of areas, by column of the frame and for its even and odd rows.
struct RowSums {
    explicit RowSums(const _tag_RAWImage& frame)
        : width(static_cast<std::size_t>(frame.width)), positions(bayer_positions(frame.bayer)), light(2 * width),
          noise(2 * width) {}

    void add(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int y) {
        const std::uint16_t *before = noisy.view().row(y), *after = denoised.view().row(y);
        std::uint32_t* lights = light.data() + static_cast<std::size_t>(y % 2) * width;
        std::uint32_t* changes = noise.data() + static_cast<std::size_t>(y % 2) * width;
        const std::size_t count = width;
        for (std::size_t x = 0; x < count; ++x) {
            lights[x] += after[x];
            changes[x] += static_cast<std::uint32_t>(std::abs(before[x] - after[x]));
        }
    }

    // Of one colour in the cells from `left` to `right`.
    float total(const std::vector<std::uint32_t>& sums, BayerChannel channel, int left, int right) const {
        const int position = positions[channel];
        const std::uint32_t* line = sums.data() + static_cast<std::size_t>(position / 2) * width + position % 2;
        std::uint32_t sum = 0;
        for (int x = left; x < right; ++x) sum += line[2 * x];
        return static_cast<float>(sum);
    }

    // Of all colours in a column of cells.
    std::uint32_t column(int x) const {
        const std::uint32_t *upper = light.data() + 2 * x, *lower = upper + width;
        return upper[0] + upper[1] + lower[0] + lower[1];
    }

    std::size_t width;
    std::array<int, 4> positions;
    std::vector<std::uint32_t> light, noise; // the latter is what the denoiser changed
};

struct Cells {
    int left, top, right, bottom;
};

// Of red, green and blue in an area, over its cells.
struct Means {
    float light[3] = {};
    float noise[3] = {};
};

Means mean_of(const RowSums& sums, const Cells& cells) {
    const float share = 1 / static_cast<float>((cells.right - cells.left) * (cells.bottom - cells.top));
    const auto mean = [&](const std::vector<std::uint32_t>& of, BayerChannel channel) {
        return share * sums.total(of, channel, cells.left, cells.right);
    };
    Means means;
    means.light[0] = mean(sums.light, kRed);
    means.light[1] = (mean(sums.light, kGreenOnRed) + mean(sums.light, kGreenOnBlue)) / 2;
    means.light[2] = mean(sums.light, kBlue);
    means.noise[0] = mean(sums.noise, kRed);
    means.noise[2] = mean(sums.noise, kBlue);
    return means;
}

// From here on cells belong to a lamp in the area, not to what surrounds it; 0 when the area is too even to hold one.
int least_of_lamp(const RowSums& sums, const Cells& cells) {
    constexpr std::uint32_t kLamp = 4;   // times as bright as the rest
    constexpr std::uint32_t kBlack = 64; // of four samples: as good as nothing
    std::uint32_t dimmest = sums.column(cells.left), brightest = dimmest;
    for (int x = cells.left; x < cells.right; ++x) {
        dimmest = std::min(dimmest, sums.column(x));
        brightest = std::max(brightest, sums.column(x));
    }
    const auto height = static_cast<std::uint32_t>(cells.bottom - cells.top);
    if (2 * brightest <= 3 * dimmest + kBlack * height) return 0;
    return static_cast<int>(kLamp * (dimmest / height + kBlack));
}

// Without the cells from `limit` on: the lamp's colour is not that of the wall beside it.
Means mean_beside_lamp(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, const std::array<int, 4>& positions,
                       const Cells& cells, int limit) {
    Means means;
    int count = 0;
    for (int y = 2 * cells.top; y < 2 * cells.bottom; y += 2)
        for (int x = 2 * cells.left; x < 2 * cells.right; x += 2) {
            const auto sample = [&](const _tag_RAWImage& frame, BayerChannel channel) {
                return int{frame.view().at(x + positions[channel] % 2, y + positions[channel] / 2)};
            };
            const int red = sample(denoised, kRed), blue = sample(denoised, kBlue);
            const int greens = sample(denoised, kGreenOnRed) + sample(denoised, kGreenOnBlue);
            if (red + greens + blue >= limit) continue;
            means.light[0] += static_cast<float>(red);
            means.light[1] += static_cast<float>(greens) / 2;
            means.light[2] += static_cast<float>(blue);
            means.noise[0] += static_cast<float>(std::abs(sample(noisy, kRed) - red));
            means.noise[2] += static_cast<float>(std::abs(sample(noisy, kBlue) - blue));
            ++count;
        }
    for (int i = 0; i < 3; ++i) {
        means.light[i] /= static_cast<float>(std::max(count, 1));
        means.noise[i] /= static_cast<float>(std::max(count, 1));
    }
    return means;
}

class Areas {
public:
    Areas(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
        : cols_((denoised.width / 2 + kArea - 1) / kArea), rows_((denoised.height / 2 + kArea - 1) / kArea),
          facts_(static_cast<std::size_t>(kFacts * cols_ * rows_)) {
        parallel_each(rows_, [&](int row) {
            const int top = row * kArea, bottom = std::min(top + kArea, denoised.height / 2);
            RowSums sums(denoised);
            for (int y = 2 * top; y < 2 * bottom; ++y) sums.add(noisy, denoised, y);
            for (int col = 0; col < cols_; ++col) {
                const int left = col * kArea, right = std::min(left + kArea, denoised.width / 2);
                const Cells cells = {left, top, right, bottom};
                const int limit = least_of_lamp(sums, cells);
                const Means means =
                    limit > 0 ? mean_beside_lamp(noisy, denoised, sums.positions, cells, limit) : mean_of(sums, cells);
                fact(kRedMean, row)[col] = means.light[0];
                fact(kGreenMean, row)[col] = means.light[1];
                fact(kBlueMean, row)[col] = means.light[2];
                fact(kRedNoise, row)[col] = kLeft * means.noise[0];
                fact(kBlueNoise, row)[col] = kLeft * means.noise[2];
            }
        });
    }

    int cols() const { return cols_; }

    // Along a row of cells, between the centres of the areas. The outer ones count once more at both ends.
    void along(int y, Fact which, float* values) const {
        const auto [above, below, share] = Between(y, rows_ * kArea, rows_);
        const float *upper = fact(which, above), *lower = fact(which, below);
        const float part = share;
        for (int i = 0; i < cols_; ++i) values[i + 1] = upper[i] + part * (lower[i] - upper[i]);
        values[0] = values[1];
        values[cols_ + 1] = values[cols_];
    }

private:
    static constexpr float kLeft = 0.3f; // noise, as a share of what the denoiser took away on average

    float* fact(Fact which, int row) { return facts_.data() + (row * kFacts + which) * cols_; }
    const float* fact(Fact which, int row) const { return facts_.data() + (row * kFacts + which) * cols_; }

    int cols_;
    int rows_;
    std::vector<float> facts_;
};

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

Lanes8 least(Lanes8 a, Lanes8 b) { return a < b ? a : b; }
Lanes8 most(Lanes8 a, Lanes8 b) { return a > b ? a : b; }

// The part of a difference that may be noise. What is far larger is none at all.
Lanes8 doubtful(Lanes8 difference, Lanes8 noise) {
    const Lanes8 size = most(difference, -difference);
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
    // From the centre of one area to the next. Red and blue follow what green shows, but less than half of its
    // noise.
    void calm_area(std::size_t i) {
        constexpr float kDoubt = 0.6f;
        std::uint16_t* const upper = lines_[0].data() + 2 * kArea * i;
        std::uint16_t* const lower = lines_[1].data() + 2 * kArea * i;
        const uint16x8x2_t rows[2] = {vld2q_u16(upper), vld2q_u16(lower)};
        uint16x8_t cells[4] = {rows[0].val[0], rows[0].val[1], rows[1].val[0], rows[1].val[1]};
        const Lanes8 green = to_lanes(vhaddq_u16(cells[positions_[kGreenOnRed]], cells[positions_[kGreenOnBlue]]));
        const Lanes8 wave = green - between(facts_[kGreenMean].data() + i);
        const auto calm_colour = [&](BayerChannel channel, Fact mean, Fact noise) {
            uint16x8_t& samples = cells[positions_[channel]];
            const Lanes8 own = to_lanes(samples), off = between(facts_[noise].data() + i);
            const Lanes8 wanted = between(facts_[mean].data() + i) + wave - kDoubt * doubtful(wave, 2 * off);
            samples = to_samples(most(own + doubtful(wanted - own, off), Lanes8{}));
        };
        calm_colour(kRed, kRedMean, kRedNoise);
        calm_colour(kBlue, kBlueMean, kBlueNoise);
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
