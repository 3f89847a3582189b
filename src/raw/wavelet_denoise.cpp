#include "raw/wavelet_denoise.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Tiles keep the work in the processor's cache. A tile owns 48 x 48 Bayer cells and reads 12 more on every side.
constexpr int kOwned = 48;
constexpr int kMargin = 12;
constexpr int kTile = kOwned + 2 * kMargin;

// White noise of strength 1 has this much left in each level of detail.
constexpr std::array<float, 4> kLevelNoise = {0.8002f, 0.2735f, 0.1202f, 0.0585f};
constexpr int kMaxReach = 1 << (kLevelNoise.size() - 1);

using Row = std::array<std::uint16_t, kTile>;
using Plane = std::array<Row, kTile>;
using NoiseRow = std::array<std::int16_t, kTile>;

// (a + 2 centre + b) / 4, rounded down. Samples have 15 bits at most, so that every sum fits 16 bits.
std::uint16_t hat(std::uint16_t a, std::uint16_t centre, std::uint16_t b) {
    const auto sides = static_cast<std::uint16_t>(a + b);
    return static_cast<std::uint16_t>(static_cast<std::uint16_t>(centre + (sides >> 1)) >> 1);
}

int mirrored(int index) { return index < 0 ? -index : index < kTile ? index : 2 * kTile - 2 - index; }

// The four colours of a tile.
class TileFilter {
public:
    TileFilter(const std::array<int, 4>& thresholds, int white, NoiseTest test)
        : thresholds_(thresholds), white_(white), test_(test) {}

    using Planes = std::array<Plane, 4>;
    Planes planes;

    // Leaves in `planes` what is not noise.
    void run() {
        noise_ = {};
        split(planes, low_[0], 0);
        split(low_[0], low_[1], 1);
        split(low_[1], low_[0], 2);
        split(low_[0], low_[1], 3);
        for (std::size_t i = 0; i < 4; ++i)
            for (int y = 0; y < kTile; ++y)
                for (int x = 0; x < kTile; ++x)
                    planes[i][y][x] =
                        static_cast<std::uint16_t>(std::clamp(planes[i][y][x] - noise_[y][i][x], 0, white_));
    }

private:
    using CellNoise = std::array<NoiseRow, 4>; // of a row of cells

    // Smooths `from` into `low` and adds the weak part of what that takes away to the noise.
    void split(const Planes& from, Planes& low, std::size_t level) {
        const int reach = 1 << level;
        for (std::size_t i = 0; i < 4; ++i) {
            for (int y = 0; y < kTile; ++y) smooth_row(from[i][y], rows_[y], reach);
            for (int y = 0; y < kTile; ++y)
                smooth_column(rows_[mirrored(y - reach)], rows_[y], rows_[mirrored(y + reach)], low[i][y]);
        }
        for (int y = 0; y < kTile; ++y) {
            CellNoise details;
            for (std::size_t i = 0; i < 4; ++i)
                for (int x = 0; x < kTile; ++x) details[i][x] = static_cast<std::int16_t>(from[i][y][x] - low[i][y][x]);
            const int threshold = thresholds_[level];
            test_ == NoiseTest::kTogether ? collect_noise(details, threshold, noise_[y])
                                          : collect_weak(details, threshold, noise_[y]);
        }
    }

    static void smooth_column(const Row& above, const Row& centre, const Row& below, Row& low) {
        Row result;
        for (int x = 0; x < kTile; ++x) result[x] = hat(above[x], centre[x], below[x]);
        low = result;
    }

    static std::int16_t cap(std::int16_t value, std::int16_t limit) {
        const std::int16_t below = value < limit ? value : limit;
        const auto floor = static_cast<std::int16_t>(-limit);
        return below > floor ? below : floor;
    }

    // What is twice as strong as the limit is no noise and stays as it is: edges keep their height.
    static std::int16_t noise_in(std::int16_t detail, std::int16_t limit) {
        const std::int16_t weak = cap(detail, limit);
        return static_cast<std::int16_t>(weak - cap(static_cast<std::int16_t>(detail - weak), limit));
    }

    // All details lose as much, whatever they are.
    static void collect_weak(const CellNoise& details, int threshold, CellNoise& noise) {
        const auto limit = static_cast<std::int16_t>(threshold);
        for (std::size_t i = 0; i < 4; ++i)
            for (int x = 0; x < kTile; ++x)
                noise[i][x] = static_cast<std::int16_t>(noise[i][x] + cap(details[i][x], limit));
    }

    // What all colours show is light, and half as much of it is enough to be no noise; what tells them apart is colour.
    // Each alone would keep a fine line that the next one loses, and dots would remain of it.
    static void collect_noise(const CellNoise& details, int threshold, CellNoise& noise) {
        const auto light_limit = static_cast<std::int16_t>(threshold / 2); // as the mean of four has half the noise
        const auto colour_limit = static_cast<std::int16_t>(threshold * 7 / 8);
        NoiseRow light, light_noise;
        for (int x = 0; x < kTile; ++x) {
            const int sum = details[0][x] + details[1][x] + details[2][x] + details[3][x];
            light[x] = static_cast<std::int16_t>(sum >> 2);
            light_noise[x] = noise_in(light[x], light_limit);
        }
        for (std::size_t i = 0; i < 4; ++i)
            for (int x = 0; x < kTile; ++x) {
                const auto colour = static_cast<std::int16_t>(details[i][x] - light[x]);
                noise[i][x] = static_cast<std::int16_t>(noise[i][x] + light_noise[x] + noise_in(colour, colour_limit));
            }
    }

    static void smooth_row(const Row& in, Row& out, int reach) {
        std::array<std::uint16_t, kTile + 2 * kMaxReach> padded;
        std::uint16_t* line = padded.data() + kMaxReach;
        std::memcpy(line, in.data(), sizeof in);
        for (int i = 1; i <= reach; ++i) {
            line[-i] = in[i];
            line[kTile - 1 + i] = in[kTile - 1 - i];
        }
        for (int x = 0; x < kTile; ++x) out[x] = hat(line[x - reach], line[x], line[x + reach]);
    }

    std::array<int, 4> thresholds_;
    int white_;
    NoiseTest test_;
    std::array<Planes, 2> low_;
    Plane rows_;
    std::array<CellNoise, kTile> noise_;
};

// One Bayer position of a frame as an image of its own, continued beyond its edges.
struct Position {
    View<const std::uint16_t> from;
    View<std::uint16_t> to;
    int dx, dy;
    std::uint16_t white;

    int cols() const { return to.width() / 2; }
    int rows() const { return to.height() / 2; }

    void load(int left, int top, Plane& plane) const {
        for (int y = 0; y < kTile; ++y) {
            const std::uint16_t* row = from.row(2 * std::clamp(top + y, 0, rows() - 1) + dy) + dx;
            if (left >= 0 && left + kTile <= cols())
                for (int x = 0; x < kTile; ++x) plane[y][x] = row[2 * (left + x)];
            else
                for (int x = 0; x < kTile; ++x) plane[y][x] = row[2 * std::clamp(left + x, 0, cols() - 1)];
            for (std::uint16_t& sample : plane[y]) sample = std::min(sample, white);
        }
    }

    // The cells that the tile owns.
    void store(int left, int top, const Plane& plane) const {
        const int right = std::min(kTile - kMargin, cols() - left);
        const int bottom = std::min(kTile - kMargin, rows() - top);
        for (int y = kMargin; y < bottom; ++y) {
            std::uint16_t* row = to.row(2 * (top + y) + dy) + dx + 2 * left;
            for (int x = kMargin; x < right; ++x) row[2 * x] = plane[y][x];
        }
    }
};

std::array<int, 4> level_thresholds(float threshold) {
    std::array<int, 4> thresholds;
    for (std::size_t level = 0; level < thresholds.size(); ++level)
        thresholds[level] = static_cast<int>(kLevelNoise[level] * threshold);
    return thresholds;
}

} // namespace

void wavelet_denoise_raw(cv::Mat& frame, float strength, int bits, NoiseTest test) {
    QV_ASSERT(bits >= 10 && bits <= 15);
    // Fits 16 bits together with the noise of all levels.
    const int threshold = std::clamp(truncate<int>(8.0f * static_cast<float>(1 << (bits - 10)) * strength), 0, 16384);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "wavelet threshold=%d", threshold);
    const std::array<int, 4> thresholds = level_thresholds(static_cast<float>(threshold));
    const auto white = static_cast<std::uint16_t>(white_level(bits));
    const cv::Mat original = spare_copy(frame); // tiles read into their neighbours
    const int across = (frame.cols / 2 + kOwned - 1) / kOwned;
    const int down = (frame.rows / 2 + kOwned - 1) / kOwned;
    parallel_each(across * down, [&](int tile) {
        const int left = tile % across * kOwned - kMargin;
        const int top = tile / across * kOwned - kMargin;
        const auto position = [&](std::size_t i) {
            return Position{view_of<const std::uint16_t>(original), view_of<std::uint16_t>(frame),
                            static_cast<int>(i % 2), static_cast<int>(i / 2), white};
        };
        TileFilter filter(thresholds, white, test);
        for (std::size_t i = 0; i < 4; ++i) position(i).load(left, top, filter.planes[i]);
        filter.run();
        for (std::size_t i = 0; i < 4; ++i) position(i).store(left, top, filter.planes[i]);
    });
}

} // namespace nyxe
