#include "nyxa/denoise/clouds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/between.h"
#include "base/parallel.h"
#include "nyxa/denoise/noisy_areas.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kSide = 8; // samples of an area, and those of a vector

// Of an area's samples, by their place in the Bayer cell.
struct Means {
    Means(const _tag_RAWImage& noisy, View<const std::uint16_t> denoised, int left, int top) {
        const auto black = static_cast<float>(noisy.black_level[0]);
        Lanes8 samples[2] = {}, squares[2] = {}, sums[2] = {};
        for (int y = 0; y < kSide; ++y) {
            const Lanes8 row = to_lanes(vld1q_u16(denoised.row(top + y) + left));
            const Lanes8 above = to_lanes(vld1q_u16(noisy.view().row(top + y) + left)) - black - row;
            samples[y % 2] += row;
            squares[y % 2] += above * above;
            sums[y % 2] += above;
        }
        for (std::size_t place = 0; place < 4; ++place)
            for (std::size_t x = place % 2; x < kSide; x += 2) {
                light[place] += samples[place / 2][x] / kCount;
                noise[place] += squares[place / 2][x] / (kCount * kCount);
                taken[place] += sums[place / 2][x] / kCount;
            }
    }

    static constexpr float kCount = kSide * kSide / 4.0f;
    std::array<float, 4> light = {};
    std::array<float, 4> noise = {}; // the variance of that mean, by what the denoiser took away
    std::array<float, 4> taken = {}; // the mean of that
};

class Clouds {
public:
    Clouds(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, float black_doubt)
        : cols_((denoised.width + kSide - 1) / kSide), rows_((denoised.height + kSide - 1) / kSide),
          light_(cols_, rows_), red_(cols_, rows_), blue_(cols_, rows_), gains_(3, light_.value),
          drift_(rows_, cols_, CV_32FC(kFacts)) {
        const std::array<int, 4> places = bayer_positions(denoised.bayer);
        parallel_each(rows_, [&](int y) {
            // The last areas reach back into those before them.
            const int top = std::min(y * kSide, denoised.height - kSide);
            for (int x = 0; x < cols_; ++x)
                set(x, y, Means(noisy, denoised.view(), std::min(x * kSide, denoised.width - kSide), top), places);
        });
        constexpr int kWide = 17; // areas: over fewer of them the noise shows
        cv::blur(drift_, wide_drift_, {kWide, kWide}, {-1, -1}, cv::BORDER_CONSTANT); // nothing beyond the frame tells
        parallel_each(rows_, [&](int y) { set_light(y, kBlack + black_doubt); });
        constexpr float kFarthest = 2; // deviations squared: faint textures differ by little more
        calm_light(light_, cols_, rows_, kFarthest);
        calm_colours();
        parallel_each(rows_, [&](int y) { choose_gains(y); });
    }

    // What the light of a row is multiplied by, for eight samples at a time.
    auto gains_of(int y, int bayer) const {
        constexpr int kColours[] = {0, 1, 2};
        const std::array<int, 4> colours = bayer_spread(kColours, bayer);
        const auto [above, below, share] = Between(y, rows_ * kSide, rows_);
        const auto gain_of = [&, above = above, below = below, share = share](int place) {
            const NoisyAreas::Plane& gains = gains_[static_cast<std::size_t>(colours[static_cast<std::size_t>(place)])];
            return [upper = gains.row(above), lower = gains.row(below), share](int i) {
                return upper[i] + share * (lower[i] - upper[i]);
            };
        };
        return [even = gain_of(y % 2 * 2), odd = gain_of(y % 2 * 2 + 1)](int i) {
            constexpr Lanes8 kOdd = {0, 1, 0, 1, 0, 1, 0, 1};
            const Lanes8 evens = between_areas(even(i - 1), even(i));
            return evens + kOdd * (between_areas(odd(i - 1), odd(i)) - evens);
        };
    }

private:
    void set(int x, int y, const Means& means, const std::array<int, 4>& places) {
        const auto at = [&](const std::array<float, 4>& values, BayerChannel channel) {
            return values[static_cast<std::size_t>(places[channel])];
        };
        constexpr float kRounding = 0.1f;
        const float green = (at(means.light, kGreenOnRed) + at(means.light, kGreenOnBlue)) / 2;
        const float red = at(means.light, kRed), blue = at(means.light, kBlue);
        const float light = (red + 2 * green + blue) / 4 + kBlack;
        light_.noise.row(y)[x] = (means.noise[0] + means.noise[1] + means.noise[2] + means.noise[3]) / 16 + kRounding;
        red_.noise.row(y)[x] = (at(means.noise, kRed) + kRounding) / (light * light);
        blue_.noise.row(y)[x] = (at(means.noise, kBlue) + kRounding) / (light * light);
        gains_[0].row(y)[x] = red + kBlack;
        gains_[1].row(y)[x] = green + kBlack;
        gains_[2].row(y)[x] = blue + kBlack;

        float* const drift = drift_.ptr<float>(y, x);
        std::fill_n(drift, kFacts, 0.0f);
        for (const auto& [channel, colour] : {std::pair{kRed, 0}, {kGreenOnRed, 1}, {kGreenOnBlue, 1}, {kBlue, 2}}) {
            const float part = colour == 1 ? 0.5f : 1;
            const auto place = static_cast<std::size_t>(places[channel]);
            constexpr float kDeviations = 4; // above black: noise hardly reaches down from there
            const float deviation = std::sqrt(Means::kCount * means.noise[place] + 1);
            const float share = std::clamp(kDeviations - means.light[place] / deviation, 0.0f, 1.0f);
            drift[2 * colour] += part * share * means.taken[place];
            drift[2 * colour + 1] += part * share;
        }
    }

    // The denoiser must guess where black cuts the noise off, and errs by colour. Wide areas tell how far,
    // but what they show below `darkest` may be the error of black alone: nothing gets darker there.
    void set_light(int y, float darkest) {
        constexpr float kLeast = 0.01f; // fewer areas tell nothing
        for (int x = 0; x < cols_; ++x) {
            const float *const own = drift_.ptr<float>(y, x), *const wide = wide_drift_.ptr<float>(y, x);
            const auto mean = [&](std::size_t i) {
                const float light = gains_[i].row(y)[x];
                return std::max(light + own[2 * i + 1] * wide[2 * i] / (wide[2 * i + 1] + kLeast),
                                std::min(light, darkest));
            };
            const float red = mean(0), green = mean(1), blue = mean(2), light = (red + 2 * green + blue) / 4;
            light_.value.row(y)[x] = light;
            red_.value.row(y)[x] = (red - green) / light;
            blue_.value.row(y)[x] = (blue - green) / light;
        }
        for (NoisyAreas* areas : {&light_, &red_, &blue_}) areas->end_row(y);
    }

    // Areas of one colour may differ in their light, but those that do are seldom parts of one thing.
    void calm_colours() {
        constexpr int kRounds = 4;
        constexpr float kFarthest = 4;
        calm_areas<2>({&red_, &blue_}, cols_, rows_, kRounds, kFarthest,
                      [&](int x, int y, int other_x, int other_y, float farthest) {
                          const Lanes8 apart = red_.apart(x, y, other_x, other_y) + blue_.apart(x, y, other_x, other_y);
                          const Lanes8 light = light_.value.at(x, y), other_light = light_.value.at(other_x, other_y);
                          const Lanes8 darker = light < other_light ? light : other_light;
                          return limited(1 - apart / farthest, 0, 1) * 2 * darker / (light + other_light);
                      });
    }

    // They were the means until now.
    void choose_gains(int y) {
        for (int x = 0; x < cols_; ++x) {
            const float light = light_.value.row(y)[x];
            const float red = light * red_.value.row(y)[x], blue = light * blue_.value.row(y)[x]; // above green
            const float green = light - (red + blue) / 4;
            const float clear[] = {green + red, green, green + blue};
            for (std::size_t i = 0; i < 3; ++i) gains_[i].row(y)[x] = std::max(clear[i], kBlack) / gains_[i].row(y)[x];
        }
        for (NoisyAreas::Plane& gains : gains_) gains.end_row(y);
    }

    static constexpr int kFacts = 6; // of the three colours

    int cols_;
    int rows_;
    NoisyAreas light_;
    NoisyAreas red_, blue_;                // how far they stand above green, as shares of the light
    std::vector<NoisyAreas::Plane> gains_; // of red, green and blue
    // Of each colour: by how much the denoiser made it too dark, times how far noise reaches black; and that share.
    cv::Mat drift_, wide_drift_;
};

} // namespace

void dissolve_clouds(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, float black_doubt) {
    constexpr int kMargin = kSide / 2; // gains change from centre to centre of the areas
    const Clouds clouds(noisy, denoised, black_doubt);
    const int count = (kMargin + denoised.width + kSide - 1) / kSide;
    const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(denoised.width);
    const auto white = static_cast<float>((1 << denoised.depth) - 1);
    parallel_ranges(denoised.height, 32, [&](int begin, int end) {
        std::vector<std::uint16_t> line(static_cast<std::size_t>(kSide * count));
        for (int y = begin; y < end; ++y) {
            std::uint16_t* const row = denoised.view().row(y);
            std::memcpy(line.data() + kMargin, row, bytes);
            const auto gains = clouds.gains_of(y, denoised.bayer);
            for (int i = 0; i < count; ++i) {
                std::uint16_t* const eight = line.data() + kSide * i;
                const Lanes8 light = (to_lanes(vld1q_u16(eight)) + kBlack) * gains(i);
                vst1q_u16(eight, to_samples(limited(light - kBlack, 0, white)));
            }
            std::memcpy(row, line.data() + kMargin, bytes);
        }
    });
}

} // namespace nyxe
