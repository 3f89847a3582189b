/*
 * Moves red and blue samples towards what green and the areas around them predict, in place; green
 * stays as it is. calm_colours() measures the areas first, then shares out the rows of cells among
 * threads. For each, Rows copies two frame rows into longer buffers, fetches the facts of the
 * areas there, works from one area's centre to the next and copies the rows back.
 */
#include "nyxa/denoise/colour_noise.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

#include "base/bayer.h"
#include "base/parallel.h"
#include "nyxa/denoise/colour_areas.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kArea = ColourAreas::kSide;

Lanes8 least(Lanes8 a, Lanes8 b) { return a < b ? a : b; }
Lanes8 most(Lanes8 a, Lanes8 b) { return a > b ? a : b; }

// The part of a difference that may be noise. What is far larger is none at all.
Lanes8 doubtful(Lanes8 difference, Lanes8 noise) {
    // Up to `noise` the whole difference counts, then ever less, down to nothing at four times the
    // noise. With noise 6, a difference of 3 gives 3, 12 gives (24 - 12) / 3 = 4 and 24 gives 0.
    const Lanes8 size = size_of(difference);
    const Lanes8 part = least(least(size, noise), most((4 * noise - size) * (1.0f / 3), Lanes8{}));
    return most(least(difference, part), -part);
}

// The rows of the frame's cells, one after the other.
class Rows {
public:
    Rows(const _tag_RAWImage& frame, const ColourAreas& areas)
        : frame_(frame), areas_(areas), positions_(bayer_positions(frame.bayer)) {
        for (auto& line : lines_) line.resize(static_cast<std::size_t>(2 * kArea * (areas.cols() + 1)));
        // calm_area() reads entries i and i + 1, with i up to cols().
        for (auto& fact : facts_) fact.resize(static_cast<std::size_t>(areas.cols() + 2));
    }

    void calm_row(int y) {
        const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(frame_.width);
        for (int i = 0; i < 2; ++i) std::memcpy(lines_[i].data() + kArea, frame_.view().row(2 * y + i), bytes);
        for (int i = 0; i < kColourFacts; ++i) areas_.along(y, static_cast<ColourFact>(i), facts_[i].data());
        // The first step begins half an area before the picture. What the buffers' ends hold has
        // no effect: cells don't mix, and the ends are not copied back.
        for (std::size_t i = 0; i <= static_cast<std::size_t>(areas_.cols()); ++i) calm_area(i);
        for (int i = 0; i < 2; ++i) std::memcpy(frame_.view().row(2 * y + i), lines_[i].data() + kArea, bytes);
    }

private:
    static constexpr float kLeft = 0.4f; // noise, as a share of what the denoiser took away

    // From the centre of one area to the next.
    void calm_area(std::size_t i) {
        std::uint16_t* const upper = lines_[0].data() + 2 * kArea * i;
        std::uint16_t* const lower = lines_[1].data() + 2 * kArea * i;
        // Each load takes 16 samples, so kArea must be 8 for the steps to meet.
        const uint16x8x2_t rows[2] = {vld2q_u16(upper), vld2q_u16(lower)};
        uint16x8_t cells[4] = {rows[0].val[0], rows[0].val[1], rows[1].val[0], rows[1].val[1]};
        const Lanes8 green = to_lanes(vhaddq_u16(cells[positions_[kGreenOnRed]], cells[positions_[kGreenOnBlue]]));
        const auto fact = [&](ColourFact which) { return between_areas(facts_[which][i], facts_[which][i + 1]); };
        const Lanes8 wave = green - fact(kGreenMean);
        const auto white = static_cast<float>((1 << frame_.depth) - 1);
        const auto calm_colour = [&](BayerChannel channel, ColourFact mean, ColourFact slope, ColourFact noise) {
            uint16x8_t& samples = cells[positions_[channel]];
            // With mean 50, slope 0.5 and green 20 above its mean, 60 is wanted. If the sample is
            // 54 and the noise 10, the limit is 4 and the sample rises by (16 - 6) / 3 = 3.3.
            const Lanes8 own = to_lanes(samples), wanted = fact(mean) + wave * fact(slope);
            samples = to_samples(limited(own + doubtful(wanted - own, kLeft * fact(noise)), 0, white));
        };
        calm_colour(kRed, kRedMean, kRedSlope, kRedNoise);
        calm_colour(kBlue, kBlueMean, kBlueSlope, kBlueNoise);
        const uint16x8x2_t calmed[2] = {{{cells[0], cells[1]}}, {{cells[2], cells[3]}}};
        vst2q_u16(upper, calmed[0]);
        vst2q_u16(lower, calmed[1]);
    }

    const _tag_RAWImage& frame_;
    const ColourAreas& areas_;
    std::array<int, 4> positions_;
    std::array<std::vector<std::uint16_t>, 2> lines_; // half an area longer at both ends
    std::array<std::vector<float>, kColourFacts> facts_;
};

} // namespace

void calm_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const ColourAreas areas(noisy, denoised);
    parallel_ranges(denoised.height / 2, 16, [&](int begin, int end) {
        // One for each range, since threads can't share its buffers.
        Rows rows(denoised, areas);
        for (int y = begin; y < end; ++y) rows.calm_row(y);
    });
}

} // namespace nyxe
