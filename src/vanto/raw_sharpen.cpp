// Detail and brightness are measured on 12 bits, which the tables were made for; samples keep all the bits they have.
#include "vanto/raw_sharpen.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "base/bayer.h"
#include "base/guard.h"
#include "base/parallel.h"
#include "vanto/recent_rows.h"

namespace nyxe {

namespace {

using Plane = View<std::uint16_t>;
using ConstPlane = View<const std::uint16_t>;
using vanto::RecentRows;
using vanto::SharpenTables;

constexpr int kSmallestSide = 16;
constexpr int kTile = 128; // the border's strengths turn within one of these
constexpr int kWhite = vanto::kSharpenLevels - 1;

// How far a Bayer cell belongs to the middle of the frame, along one side: 0 within an eighth of the frame's border, 1
// further in, with a slope of `slope` samples before that.
std::vector<float> inside(int size, int slope) {
    constexpr int kMargin = 4; // of a tile
    // For 4000 samples and a slope of 64, near is 500 and far 3500: the share rises from sample
    // 436 to 500 and falls from 3500 to 3564, which is cells 218 to 250 and 1750 to 1782.
    const int near = size / 8, far = size / 8 * 8 - near;
    const int tile = far / kTile * kTile;
    const int tile_end = tile + kTile >= size ? size : tile + kTile;
    const auto rise = [](int place, int from, int to) {
        // A tile's margin can leave no room for the slope, as when far lies 126 samples into its
        // tile and the end is held at 124. The share then turns in one step, and equal ends do not
        // divide by zero.
        if (from >= to) return place < from ? 0.0f : 1.0f;
        return std::clamp(static_cast<float>(place - from) / static_cast<float>(to - from), 0.0f, 1.0f);
    };
    std::vector<float> shares(static_cast<std::size_t>(size / 2));
    for (int i = 0; i < size / 2; ++i) {
        // The tile cuts the slope short: with near at 130 and a slope of 64 it would start at 66,
        // but the tile starts at 128, so the rise begins at 124.
        const int rise_from = std::max(near - slope, near / kTile * kTile - kMargin) / 2;
        const int fall_to = std::min(far + slope, tile_end - kMargin) / 2;
        shares[static_cast<std::size_t>(i)] = std::min(rise(i, rise_from, near / 2), 1 - rise(i, far / 2, fall_to));
    }
    return shares;
}

// What is the same for the whole frame.
struct Job {
    Job(ConstPlane source, int bits, int bayer, const SharpenTuning& wanted)
        : frame(source), depth(bits), tuning(wanted), green(bayer_positions(bayer)[kGreenOnRed]),
          tables(wanted, green) {
        constexpr int kColours[3] = {216, 117, 62}; // of 512, with two greens
        weights = bayer_spread(kColours, bayer);
        if (!tuning.edgeFalloff) return;
        across = inside(frame.width(), 64);
        down = inside(frame.height(), 48);
    }

    // The lower share wins, so being near one edge is enough to count as border. Without falloff
    // both vectors are empty and must not be read.
    float middle(int x, int y) const {
        if (!tuning.edgeFalloff) return 1;
        return std::min(across[static_cast<std::size_t>(x)], down[static_cast<std::size_t>(y)]);
    }

    ConstPlane frame;
    int depth;
    const SharpenTuning& tuning;
    int green; // a position of that colour
    // Built from green, which therefore has to stay declared above it.
    SharpenTables tables;
    std::array<int, 4> weights;
    std::vector<float> across, down;
};

// Some rows of Bayer cells.
class Strip {
public:
    // The strengths of row y take cells from y - 2 to y + 2, hence five rows of light and ten of
    // samples. columns_ has two more places at each end for the sums beyond the row.
    explicit Strip(const Job& job)
        : job_(job), width_(job.frame.width()), extra_(std::max(job.depth, 12) - 12),
          missing_(std::max(12 - job.depth, 0)), samples_(10, width_, 2), light_(5, width_ / 2, 1),
          columns_(static_cast<std::size_t>(width_) + 4), strengths_(static_cast<std::size_t>(width_)) {}

    void sharpen_cells(int begin, int end, Plane result) {
        for (int y = begin - 2; y < begin + 2; ++y) read_cells(y);
        for (int y = begin; y < end; ++y) {
            read_cells(y + 2);
            choose_strengths(y);
            for (const int line : {0, 1}) sharpen_row(2 * y + line, result.row(2 * y + line));
        }
    }

private:
    // Beyond the frame its last cells are repeated.
    void read_cells(int y) {
        const int inside = std::clamp(y, 0, job_.frame.height() / 2 - 1);
        std::uint16_t* const rows[2] = {samples_[2 * y], samples_[2 * y + 1]};
        for (const int line : {0, 1}) {
            const std::uint16_t* from = job_.frame.row(2 * inside + line);
            for (int x = 0; x < width_; ++x) rows[line][x] = static_cast<std::uint16_t>(from[x] << missing_);
        }
        // Light is measured before dark samples change, since it decides how far they move. The
        // margins come last, so that they repeat the changed samples.
        measure_light(rows, light_[y]);
        if (job_.tuning.darkLevel > 0) neutralise_dark(rows, light_[y]);
        samples_.end_row(2 * y);
        samples_.end_row(2 * y + 1);
        light_.end_row(y);
    }

    void measure_light(const std::uint16_t* const* rows, std::uint16_t* light) const {
        const SharpenTuning& tuning = job_.tuning;
        const float scale = 1.0f / static_cast<float>(1 << extra_);
        std::array<float, 4> black, most, weights;
        for (std::size_t i = 0; i < 4; ++i) {
            black[i] = static_cast<float>(tuning.blackLevel[i]);
            most[i] = static_cast<float>(tuning.whiteLevel[i]) - black[i];
            weights[i] = static_cast<float>(job_.weights[i]) / 512;
        }
        // Starting at green's black puts light on green's scale. With all blacks at 64, gains of 1
        // and four 12-bit samples of 264, the weighted shares of 200 add up to 200 again, and the
        // light is 264.
        const auto own_black = static_cast<float>(tuning.blackLevel[static_cast<std::size_t>(job_.green)]) + 0.5f;
        for (int x = 0; x < width_ / 2; ++x) {
            float sum = own_black;
            for (std::size_t i = 0; i < 4; ++i) {
                const float above = static_cast<float>(rows[i / 2][2 * x + static_cast<int>(i % 2)]) * scale - black[i];
                sum += weights[i] * std::min(std::max(above, 0.0f) * tuning.wbGain[i], most[i]);
            }
            light[x] = static_cast<std::uint16_t>(std::min(static_cast<int>(sum), kWhite));
        }
    }

    // The darker a cell is, the closer its colours move to the gray of its own light.
    void neutralise_dark(std::uint16_t* const* rows, const std::uint16_t* light) const {
        const SharpenTuning& tuning = job_.tuning;
        for (int x = 0; x < width_ / 2; ++x) {
            const int gray = job_.tables.gray[light[x]];
            if (gray == 0) continue;
            const int above = light[x] - tuning.blackLevel[static_cast<std::size_t>(job_.green)];
            for (std::size_t i = 0; i < 4; ++i) {
                std::uint16_t& sample = rows[i / 2][2 * x + static_cast<int>(i % 2)];
                // Dividing by the gain gives the sample that white balance turns into the cell's
                // gray. With light 20 above green's black, gain 2, black 64 and 14 bits, the
                // target is (10 + 64) * 4 = 296; a gray of 512 moves a sample of 320 halfway
                // there, to 308.
                const auto target = static_cast<int>(
                    (static_cast<float>(above) / tuning.wbGain[i] + static_cast<float>(tuning.blackLevel[i])) *
                        static_cast<float>(1 << extra_) +
                    0.5f);
                sample = static_cast<std::uint16_t>(sample + (((target - sample) * gray + 512) >> 10));
            }
        }
    }

    void choose_strengths(int y) {
        constexpr int kBonusBelow = 60; // detail
        const int width = width_ / 2;
        int* const sums = columns_.data() + 2;
        for (int x = -2; x < width + 2; ++x)
            sums[x] = light_[y - 2][x] + light_[y - 1][x] + light_[y][x] + light_[y + 1][x] + light_[y + 2][x];
        const std::uint16_t* here = light_[y];
        for (int x = 0; x < width; ++x) {
            const int sum = sums[x - 2] + sums[x - 1] + sums[x] + sums[x + 1] + sums[x + 2];
            const int mean = std::min((sum * 163 + 2048) >> 12, kWhite); // of 25
            const auto level = static_cast<std::size_t>(mean);
            // The factor counts in quarters. A cell 10 away from its mean has a detail of 30 at a
            // mean of 400, where the factor is 12, but only 3 at a mean of 2000, where it is 1.
            const int detail = (std::abs(here[x] - mean) * job_.tables.detail_factor[level] + 2) >> 2;
            const auto index = static_cast<std::size_t>(std::min(detail, 127));
            const float middle = job_.middle(x, y);
            int strength =
                static_cast<int>(middle * job_.tables.inner[index] + (1 - middle) * job_.tables.outer[index]);
            // Gains run from 1024 to 1536, so this adds 0 to 48.
            if (detail < kBonusBelow) strength += ((job_.tables.gain[level] * 96) >> 10) - 96;
            strengths_[static_cast<std::size_t>(2 * x)] = strengths_[static_cast<std::size_t>(2 * x + 1)] = strength;
        }
    }

    void sharpen_row(int y, std::uint16_t* out) {
        constexpr int kMostApart = 150; // on 12 bits
        // Samples two rows or two columns apart share a colour, so the nine in each mean do too.
        // They come from the strip's own copy, so no sharpened sample feeds the next one.
        const std::uint16_t *above = samples_[y - 2], *here = samples_[y], *below = samples_[y + 2];
        int* const sums = columns_.data() + 2;
        for (int x = -2; x < width_ + 2; ++x) sums[x] = above[x] + here[x] + below[x];
        int most[2];
        // The cap holds for differences after white balance, so it shrinks with the gain: at gain
        // 2 it is 75 on 12 bits and 300 on 14.
        for (int i = 0; i < 2; ++i)
            most[i] = static_cast<int>(kMostApart / job_.tuning.wbGain[static_cast<std::size_t>(y % 2 * 2 + i)] + 0.5f)
                      << extra_;
        const int white = (vanto::kSharpenLevels << extra_) - 1, full = (1 << job_.depth) - 1;
        const int* strengths = strengths_.data();
        const int half = (1 << missing_) >> 1;
        for (int x = 0; x < width_; ++x) {
            const int mean = ((sums[x - 2] + sums[x] + sums[x + 2]) * 455 + 2048) >> 12; // of 9
            const int limit = x % 2 == 0 ? most[0] : most[1];
            const int apart = std::max(std::min(here[x] - mean, limit), -limit);
            // A sample of 1000 over a mean of 960 with strength 64 gains half of the 40 and
            // becomes 1020.
            const int sharp = std::max(std::min((here[x] * 128 + apart * strengths[x]) >> 7, white), 0);
            // Rounding back to fewer bits can step over the top: at 10 bits 4095 becomes 4097 >> 2
            // = 1024, which full cuts to 1023. From 12 bits on nothing is shifted.
            out[x] = static_cast<std::uint16_t>(std::min((sharp + half) >> missing_, full));
        }
    }

    const Job& job_;
    int width_;
    int extra_;   // bits beyond 12
    int missing_; // bits to 12
    RecentRows samples_;
    RecentRows light_;
    std::vector<int> columns_;
    std::vector<int> strengths_;
};

} // namespace

int KVANTO_RawSharpen(ConstPlane source, Plane result, int depth, int bayer, const SharpenTuning& tuning) {
    // Nothing is written here, since a copy needs two planes of one size. Frames that match but
    // cannot be sharpened are copied below.
    if (source.empty() || result.empty() || source.width() != result.width() || source.height() != result.height())
        return KEL_NYXE_ERR_INVALID_PARAM;
    if (std::min(source.width(), source.height()) < kSmallestSide || (source.width() | source.height()) % 2 != 0 ||
        depth < 10 || depth > 14 || !is_bayer_order(bayer)) {
        copy_plane(source, result);
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    const int code = guarded([&] {
        const Job job(source, depth, bayer, tuning);
        // Ranges count rows of cells, so none splits a cell. Each has its own Strip, and all read
        // the same unchanging job. A strip also reads source rows from its neighbours' ranges,
        // which is why result needs memory of its own.
        parallel_ranges(source.height() / 2, 32,
                        [&](int begin, int end) { Strip(job).sharpen_cells(begin, end, result); });
        return KEL_NYXE_OK;
    });
    // Some strips may have written their rows before the failure; the copy keeps the frame from
    // staying half sharpened.
    if (code != KEL_NYXE_OK) copy_plane(source, result);
    return code;
}

} // namespace nyxe
