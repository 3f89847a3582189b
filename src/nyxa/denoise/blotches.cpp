/*
 * Scales the samples of the denoised frame by smooth gains, so that neighbouring areas alike but
 * for noise get one brightness. The constructor measures the light and noise of the areas, lets
 * calm_areas even the light out, and keeps the ratio of new light to old. Then even_out multiplies
 * a row by gains interpolated between the centres of the areas. All gains must be ready before the
 * first row is written, because measuring reads the same frame.
 */
#include "nyxa/denoise/blotches.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

#include "base/between.h"
#include "base/parallel.h"
#include "nyxa/denoise/noisy_areas.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kSide = 8; // samples of an area, and those of a vector

class Blotches {
public:
    Blotches(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
        : cols_((denoised.width + kSide - 1) / kSide), rows_((denoised.height + kSide - 1) / kSide),
          light_(cols_, rows_), gain_(cols_, rows_) {
        parallel_each(rows_, [&](int y) {
            for (int x = 0; x < cols_; ++x) measure(noisy.view(), denoised.view(), x, y);
            light_.end_row(y);
        });
        // Keeps the means as measured, since calm_areas works on light_ itself and the ratio below
        // needs both.
        gain_ = light_.value;
        const auto alike = [&](int x, int y, int other_x, int other_y, float farthest) {
            return limited(1 - light_.apart(x, y, other_x, other_y) / farthest, 0, 1);
        };
        constexpr int kRounds = 3;
        constexpr float kFarthest = 2; // deviations squared: faint textures differ by little more
        calm_areas<1>({&light_}, cols_, rows_, kRounds, kFarthest, alike);
        parallel_each(rows_, [&](int y) {
            for (int x = 0; x < cols_; ++x) gain_.row(y)[x] = light_.value.row(y)[x] / gain_.row(y)[x];
            gain_.end_row(y);
        });
    }

    // `line` has room for half an area more at both ends.
    void even_out(const _tag_RAWImage& frame, int y, std::vector<std::uint16_t>& line) const {
        const auto [above, below, share] = Between(y, rows_ * kSide, rows_);
        // Shifted by one, so that gain(0) lies a column before the first area and gain(cols_ + 1)
        // one behind the last.
        const float *upper = gain_.row(above) - 1, *lower = gain_.row(below) - 1;
        const auto gain = [&](int i) { return upper[i] + share * (lower[i] - upper[i]); };
        std::uint16_t* const samples = frame.view().row(y);
        const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(frame.width);
        // The offset of half an area puts vector i between the centres of areas i - 1 and i:
        // vector 1 holds samples 4 to 11. What lies in the margins is not copied back.
        std::memcpy(line.data() + kSide / 2, samples, bytes);
        const auto white = static_cast<float>((1 << frame.depth) - 1);
        for (int i = 0; i <= cols_; ++i) {
            std::uint16_t* const eight = line.data() + i * kSide;
            const Lanes8 evened = to_lanes(vld1q_u16(eight)) * between_areas(gain(i), gain(i + 1));
            vst1q_u16(eight, to_samples(limited(evened, 0, white)));
        }
        std::memcpy(samples, line.data() + kSide / 2, bytes);
    }

    std::size_t line_length() const { return static_cast<std::size_t>((cols_ + 1) * kSide); }

private:
    // The last areas reach back into those before them.
    void measure(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, int x, int y) {
        constexpr float kBlack = 16, kRounding = 0.1f; // of 14 bits
        // In a frame 20 wide the third area starts at 12 instead of 16. Width and height must be
        // at least 8, or the start would be negative.
        const int left = std::min(x * kSide, denoised.width() - kSide);
        const int top = std::min(y * kSide, denoised.height() - kSide);
        Lanes8 sums = {}, squares = {};
        for (int line = top; line < top + kSide; ++line) {
            const Lanes8 samples = to_lanes(vld1q_u16(denoised.row(line) + left));
            const Lanes8 noise = to_lanes(vld1q_u16(noisy.row(line) + left)) - samples;
            sums += samples;
            squares += noise * noise;
        }
        float light = 0, noise = 0;
        for (int i = 0; i < kSide; ++i) {
            light += sums[i] / (kSide * kSide);
            noise += squares[i] / (kSide * kSide);
        }
        // kBlack damps the gain in the dark: from a mean of 4 to one of 8 it is 24 / 20 = 1.2, not
        // 2.
        light_.value.row(y)[x] = light + kBlack;
        // The mean square, divided by the 64 samples once more, is the variance of their mean: 256
        // becomes 4. kRounding keeps it above zero.
        light_.noise.row(y)[x] = noise / (kSide * kSide) + kRounding;
    }

    int cols_;
    int rows_;
    NoisyAreas light_;
    NoisyAreas::Plane gain_;
};

} // namespace

void even_out_blotches(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Blotches blotches(noisy, denoised);
    parallel_ranges(denoised.height, 32, [&](int begin, int end) {
        // Each range has its own buffer, while the gains are shared and only read.
        std::vector<std::uint16_t> line(blotches.line_length());
        for (int y = begin; y < end; ++y) blotches.even_out(denoised, y, line);
    });
}

} // namespace nyxe
