#include "nyxa/denoise/lost_patterns.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/lanes.h"
#include "base/parallel.h"
#include "base/view.h"
#include "nyxa/denoise/sample_lanes.h"
#include "raw/waves.h"

namespace nyxe {

namespace {

using raw::kWaves, raw::Waves;

constexpr int kHalf = kWaves / 2; // patches begin so many cells apart

// The first of the sines is the fastest wave, which looks like noise.
constexpr Lanes8 kSines = {0, 1, 1, 1, 1, 1, 1, 1};

// Of the waves that run down and across by 0 to 7 periods a patch.
struct WavePower {
    std::array<Lanes8, kHalf> rows{};

    WavePower() = default;
    explicit WavePower(const Waves& waves) {
        constexpr Lanes8 kParts = {2, 4, 4, 4, 4, 4, 4, 4}; // sines and cosines that make up a wave
        const auto squares = [&](std::size_t y) {
            const Lanes8 cosines = load_lanes(waves.values[y]), sines = load_lanes(waves.values[y] + kHalf);
            return cosines * cosines + kSines * sines * sines;
        };
        rows[0] = squares(0) * 2 / kParts;
        for (std::size_t y = 1; y < kHalf; ++y) rows[y] = (squares(y) + squares(y + kHalf)) / kParts;
    }

    // 1 for the waves that may be patterns. Slower ones are light and shade, of which noise has some, too.
    static Lanes8 counted(std::size_t down) {
        return down == 0 ? Lanes8{0, 0, 1, 1, 1, 1, 1, 1} : down == 1 ? Lanes8{0, 1, 1, 1, 1, 1, 1, 1} : Lanes8{} + 1;
    }

    // Patterns are few among the waves: what is far above the others doesn't count.
    float noise() const {
        constexpr int kRounds = 6, kWavesCounted = kHalf * kHalf - 3;
        constexpr float kFar = 2, kRounding = 0.01f;
        float level = 1e9f;
        for (int i = 0; i < kRounds; ++i) {
            Lanes8 sum{};
            for (std::size_t down = 0; down < kHalf; ++down)
                sum += limited(rows[down], 0, kFar * level) * counted(down);
            level = 0;
            for (int across = 0; across < kHalf; ++across) level += sum[across] / kWavesCounted;
        }
        return level + kRounding;
    }
};

class Patterns {
public:
    Patterns(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised)
        : frame_(denoised), cols_(denoised.width / 2), rows_(denoised.height / 2), across_(cols_ / kHalf + 2),
          down_(rows_ / kHalf + 2), taken_(static_cast<std::size_t>(cols_) * static_cast<std::size_t>(rows_)) {
        const auto black = 4 * static_cast<int>(noisy.black_level[0]);
        parallel_rows(rows_, 2 * frame_.width, [&](int y) {
            std::int16_t* out = taken_.data() + y * cols_;
            const auto sum_of = [&](const _tag_RAWImage& frame, int x) {
                const std::uint16_t *upper = frame.view().row(2 * y) + 2 * x,
                                    *lower = frame.view().row(2 * y + 1) + 2 * x;
                return upper[0] + upper[1] + lower[0] + lower[1];
            };
            for (int x = 0; x < cols_; ++x)
                out[x] = static_cast<std::int16_t>(
                    std::clamp(sum_of(noisy, x) - black - sum_of(denoised, x), -32767, 32767));
        });
    }

    void restore() const {
        constexpr int kGrain = 16; // each range reads three more rows of patches
        parallel_ranges(down_ - 1, kGrain, [&](int begin, int end) { restore_rows(begin, end); });
    }

private:
    struct Patch {
        Waves waves;
        WavePower power; // as shares of the noise
    };
    using PatchRow = std::vector<Patch>;

    // Patches begin half a patch before the picture. Beyond its border there is nothing.
    void read(int column, int row, Waves& waves) const {
        const int left = (column - 1) * kHalf, top = (row - 1) * kHalf;
        Waves samples{};
        for (int y = std::max(top, 0); y < std::min(top + kWaves, rows_); ++y) {
            const std::int16_t* line = taken_.data() + y * cols_;
            float* to = samples.values[y - top];
            if (left >= 0 && left + kWaves <= cols_)
                for (int x = 0; x < kWaves; x += kHalf) store_lanes(to_lanes(line + left + x), to + x);
            else
                for (int x = std::max(left, 0); x < std::min(left + kWaves, cols_); ++x)
                    to[x - left] = static_cast<float>(line[x]);
        }
        raw::to_waves(samples, waves);
    }

    // Of patches beyond the last row the last ones are read.
    void read_row(int row, PatchRow& patches) const {
        for (int column = 0; column < across_; ++column) {
            Patch& patch = patches[static_cast<std::size_t>(column)];
            read(column, std::clamp(row, 0, down_ - 1), patch.waves);
            patch.power = WavePower(patch.waves);
            const float noise = patch.power.noise();
            for (Lanes8& line : patch.power.rows) line /= noise;
        }
    }

    // Rows of cells between the beginnings of patches: the last patches that cover them begin there.
    void restore_rows(int begin, int end) const {
        std::array<PatchRow, 3> patches;
        for (PatchRow& row : patches) row.resize(static_cast<std::size_t>(across_));
        const auto row_of = [&](int row) -> PatchRow& { return patches[static_cast<std::size_t>((row + 3) % 3)]; };
        const auto pitch = static_cast<std::size_t>((across_ + 1) * kHalf);
        std::vector<float> light(kWaves * pitch);
        read_row(begin - 1, row_of(begin - 1));
        read_row(begin, row_of(begin));
        for (int row = begin; row <= end; ++row) {
            read_row(row + 1, row_of(row + 1));
            for (int column = 0; column < across_; ++column)
                add_patterns(row_of(row - 1), row_of(row), row_of(row + 1), column, light.data() + column * kHalf,
                             pitch);
            if (row > begin) add_light((row - 1) * kHalf, light.data() + kHalf, pitch);
            std::copy(light.begin() + static_cast<std::ptrdiff_t>(kHalf * pitch), light.end(), light.begin());
            std::fill(light.begin() + static_cast<std::ptrdiff_t>(kHalf * pitch), light.end(), 0.0f);
        }
    }

    // The waves of a row that stand out from the noise all around a patch, as shares of it. Beside an edge they do so
    // on one side alone.
    Lanes8 patterns(const PatchRow& above, const PatchRow& here, const PatchRow& below, int column,
                    std::size_t down) const {
        constexpr float kNoise = 2.5f, kPattern = 4.5f; // powers
        const std::size_t columns[] = {static_cast<std::size_t>(std::max(column - 1, 0)),
                                       static_cast<std::size_t>(column),
                                       static_cast<std::size_t>(std::min(column + 1, across_ - 1))};
        const PatchRow* const rows[] = {&above, &here, &below};
        Lanes8 sums[6]{}; // of each row and column
        for (std::size_t j = 0; j < 3; ++j)
            for (std::size_t i = 0; i < 3; ++i) {
                const Lanes8 power = (*rows[j])[columns[i]].power.rows[down];
                sums[j] += power;
                sums[3 + i] += power;
            }
        Lanes8 least = sums[0];
        for (const Lanes8& sum : sums) least = least < sum ? least : sum;
        return limited((least / 3 - kNoise) / (kPattern - kNoise), 0, 1) * WavePower::counted(down);
    }

    void add_patterns(const PatchRow& above, const PatchRow& here, const PatchRow& below, int column, float* light,
                      std::size_t pitch) const {
        const Waves& waves = here[static_cast<std::size_t>(column)].waves;
        Waves shown{};
        float most = 0;
        for (std::size_t down = 0; down < kHalf; ++down) {
            const Lanes8 share = patterns(above, here, below, column, down);
            for (int x = 0; x < kHalf; ++x) most = std::max(most, share[x]);
            for (std::size_t y = down; y < (down == 0 ? 1 : kWaves); y += kHalf) {
                store_lanes(share * load_lanes(waves.values[y]), shown.values[y]);
                store_lanes(kSines * share * load_lanes(waves.values[y] + kHalf), shown.values[y] + kHalf);
            }
        }
        if (most == 0) return;
        Waves samples;
        raw::from_waves(shown, samples);
        for (std::size_t y = 0; y < kWaves; ++y)
            for (std::size_t x = 0; x < kWaves; x += kHalf)
                add_lanes(load_lanes(samples.values[y] + x), light + y * pitch + x);
    }

    // All colours of a cell change alike.
    void add_light(int top, const float* light, std::size_t pitch) const {
        const auto white = static_cast<float>((1 << frame_.depth) - 1);
        for (int y = top; y < std::min(top + kHalf, rows_); ++y, light += pitch) {
            std::uint16_t *upper = frame_.view().row(2 * y), *lower = frame_.view().row(2 * y + 1);
            for (int x = 0; x < cols_; ++x) {
                if (light[x] == 0) continue;
                const auto sum = static_cast<float>(upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]);
                const float gain = std::clamp(1 + light[x] / (sum + 4 * kBlack), 0.5f, 2.0f);
                for (std::uint16_t* sample : {upper + 2 * x, upper + 2 * x + 1, lower + 2 * x, lower + 2 * x + 1})
                    *sample = static_cast<std::uint16_t>(
                        std::clamp((static_cast<float>(*sample) + kBlack) * gain - kBlack + 0.5f, 0.0f, white));
            }
        }
    }

    const _tag_RAWImage& frame_;
    int cols_, rows_;                 // cells
    int across_, down_;               // patches
    std::vector<std::int16_t> taken_; // by the denoiser, the sum of each cell
};

} // namespace

void restore_patterns(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    Patterns(noisy, denoised).restore();
}

} // namespace nyxe
