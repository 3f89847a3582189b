// A strip of the frame at a time, so that all it needs stays in the processor's cache.
#include "vanto/structure_sharpen.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/buffer.h"
#include "base/guard.h"
#include "base/neon.h"
#include "base/parallel.h"
#include "vanto/frame_noise.h"
#include "vanto/recent_rows.h"

namespace nyxe {

namespace {

using Plane = View<std::uint16_t>;
using ConstPlane = View<const std::uint16_t>;
using vanto::RecentRows;

constexpr int kSmallestSide = 16;
constexpr int kVector = 8; // samples

// Calls body(x) with the first of every `step` values of a row; the last steps overlap.
template <class Body> void each_step(int width, int step, Body&& body) {
    for (int x = 0; x + step < width; x += step) body(x);
    body(width - step);
}

// How much brighter sharpening makes each Bayer cell, or darker, as a share of its surroundings' light: not at all
// where it stands out from its neighbours no more than by noise. All colours of a cell change alike, since they share
// the structure, while each has noise of its own.
class Changes {
public:
    Changes(ConstPlane frame, int depth, int sharpness)
        : noise_(vanto::measure_noise(frame, {14 - depth, {}})), strength_(strength(sharpness)),
          width_(frame.width() / 2) {}

    // `light` has the brightness of the cells in 14 bits. Writes shares of 1 / 32768.
    void choose(const RecentRows& light, int y, std::int16_t* changes) const {
        const std::uint16_t *above = light[y - 1], *here = light[y], *below = light[y + 1];
        auto* steps = reinterpret_cast<std::uint16_t*>(changes);
        each_step(width_, kVector, [&](int x) { vst1q_u16(steps + x, steps_around(above + x, here + x, below + x)); });
        for (int x = 0; x < width_; ++x) {
            const float noise = noise_.slope * here[x] + noise_.offset;
            const float step = static_cast<float>(steps[x]) + 1;
            const float certain = std::max(1 - kFaintest * noise / (step * step), 0.0f);
            const int sum = above[x - 1] + above[x] + above[x + 1] + here[x - 1] + here[x + 1] + below[x - 1] +
                            below[x] + below[x + 1];
            const float around = static_cast<float>(sum) / 8 + 1;
            // Dark cells differ most beside lights, and there it is noise.
            const float most = std::min(kMostApart, static_cast<float>(here[x]) / 2);
            const float apart = std::max(std::min(here[x] - around, most), -most);
            // The stronger structure is, the less of it the denoiser has taken.
            const float change = strength_ * certain * apart / (around + std::abs(apart));
            changes[x] = static_cast<std::int16_t>(32767 * std::max(std::min(change, 1.0f), -1.0f));
        }
    }

private:
    static constexpr float kMostApart = 2400;

    // Noise makes the eight steps from a cell to its neighbours add up to 4.5 deviations of a sample. Structure counts
    // from 3.6 times that on: in the corners noise is stronger, since the lens takes light from there.
    static constexpr float kFaintest = 4.5f * 4.5f * 3.6f * 3.6f;

    // Of what a cell differs by from those around it.
    static float strength(int sharpness) {
        // Levels above 70 count five times, so that the caller's 0..107 spans the whole range.
        const int level = std::clamp(sharpness < 70 ? sharpness : 5 * sharpness - 280, 0, 255);
        return static_cast<float>(level) / 95;
    }

    static uint16x8_t steps_around(const std::uint16_t* above, const std::uint16_t* here, const std::uint16_t* below) {
        const uint16x8_t middle = vld1q_u16(here);
        uint16x8_t sum = vdupq_n_u16(0);
        for (const std::uint16_t* other :
             {above - 1, above, above + 1, here - 1, here + 1, below - 1, below, below + 1})
            sum = vqaddq_u16(sum, vabdq_u16(middle, vld1q_u16(other)));
        return sum;
    }

    vanto::FrameNoise noise_;
    float strength_;
    int width_; // cells
};

// Eight samples and those of their colour around them. Sharpening moves them away from their surroundings' mean, by no
// more than they differ from it, and not freely: beside a lamp they would turn black. They stay within the range of
// their neighbours, or a little beyond it where they stand out from two that lie opposite each other, as hairs, threads
// and the gaps between leaves do.
uint16x8_t sharpen(const std::uint16_t* above, const std::uint16_t* row, const std::uint16_t* below, int16x8_t change) {
    const uint16x8_t here = vld1q_u16(row);
    const std::uint16_t* const opposite[4][2] = {
        {above - 2, below + 2}, {above, below}, {above + 2, below - 2}, {row - 2, row + 2}};
    uint16x8_t lowest = here, highest = here, sums[4];
    uint16x8_t gap = vdupq_n_u16(0), ridge = vdupq_n_u16(0); // how far it stands out
    for (int i = 0; i < 4; ++i) {
        const uint16x8_t a = vld1q_u16(opposite[i][0]), b = vld1q_u16(opposite[i][1]);
        const uint16x8_t low = vminq_u16(a, b), high = vmaxq_u16(a, b);
        sums[i] = vaddq_u16(a, b);
        lowest = vminq_u16(lowest, low);
        highest = vmaxq_u16(highest, high);
        gap = vmaxq_u16(gap, vqsubq_u16(low, here));
        ridge = vmaxq_u16(ridge, vqsubq_u16(here, high));
    }
    const uint16x8_t mean =
        vrhaddq_u16(vshrq_n_u16(vaddq_u16(sums[0], sums[1]), 2), vshrq_n_u16(vaddq_u16(sums[2], sums[3]), 2));

    const int16x8_t apart = vreinterpretq_s16_u16(vsubq_u16(here, mean)), none = vdupq_n_s16(0);
    const int16x8_t wanted = vqrdmulhq_s16(vreinterpretq_s16_u16(mean), change);
    const int16x8_t own = vminq_s16(vmaxq_s16(wanted, vminq_s16(apart, none)), vmaxq_s16(apart, none));

    // An eighth of the range's end at most: more would show as black gaps between lights.
    const uint16x8_t least = vsubq_u16(lowest, vminq_u16(vshrq_n_u16(gap, 2), vshrq_n_u16(lowest, 3)));
    const uint16x8_t largest = vaddq_u16(highest, vminq_u16(vshrq_n_u16(ridge, 2), vshrq_n_u16(highest, 3)));
    const int16x8_t sharp = vaddq_s16(vreinterpretq_s16_u16(here), own);
    return vreinterpretq_u16_s16(
        vminq_s16(vmaxq_s16(sharp, vreinterpretq_s16_u16(least)), vreinterpretq_s16_u16(largest)));
}

// Some rows of Bayer cells.
class Strip {
public:
    Strip(ConstPlane frame, int depth, const Changes& changes)
        : frame_(frame), changes_(changes), shift_(vdupq_n_s16(static_cast<std::int16_t>(12 - depth))),
          white_(vdupq_n_u16(static_cast<std::uint16_t>((1 << depth) - 1))), samples_(6, frame.width(), 2),
          light_(3, frame.width() / 2, 1), change_(static_cast<std::size_t>(frame.width() / 2)) {
        if (!change_) throw std::bad_alloc();
    }

    void sharpen_cells(int begin, int end, Plane result) const {
        for (int y = begin - 1; y <= begin; ++y) read_cells(y);
        for (int y = begin; y < end; ++y) {
            read_cells(y + 1);
            changes_.choose(light_, y, change_.data());
            for (const int line : {2 * y, 2 * y + 1}) sharpen_row(line, result.row(line));
        }
    }

private:
    // Beyond the frame its last cells are repeated.
    void read_cells(int y) const {
        const int inside = std::clamp(y, 0, frame_.height() / 2 - 1);
        const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(frame_.width());
        for (const int line : {0, 1}) {
            std::memcpy(samples_[2 * y + line], frame_.row(2 * inside + line), bytes);
            samples_.end_row(2 * y + line);
        }
        const std::uint16_t *upper = samples_[2 * y], *lower = samples_[2 * y + 1];
        std::uint16_t* light = light_[y];
        each_step(frame_.width() / 2, kVector, [&](int x) {
            const uint16x8_t left = vaddq_u16(vld1q_u16(upper + 2 * x), vld1q_u16(lower + 2 * x));
            const uint16x8_t right = vaddq_u16(vld1q_u16(upper + 2 * x + 8), vld1q_u16(lower + 2 * x + 8));
            vst1q_u16(light + x, vshlq_u16(vpaddq_u16(left, right), shift_));
        });
        light_.end_row(y);
    }

    void sharpen_row(int y, std::uint16_t* out) const {
        const std::uint16_t *above = samples_[y - 2], *row = samples_[y], *below = samples_[y + 2];
        each_step(frame_.width(), 2 * kVector, [&](int x) {
            const int16x8_t cells = vld1q_s16(change_.data() + x / 2);
            const int16x8_t changes[] = {vzip1q_s16(cells, cells), vzip2q_s16(cells, cells)};
            for (const int i : {0, 1}) {
                const int at = x + kVector * i;
                const uint16x8_t sharp = sharpen(above + at, row + at, below + at, changes[i]);
                vst1q_u16(out + at, vminq_u16(sharp, white_));
            }
        });
    }

    ConstPlane frame_;
    const Changes& changes_;
    int16x8_t shift_; // from the sum of a cell to 14 bits
    uint16x8_t white_;
    RecentRows samples_;
    RecentRows light_;
    Buffer<std::int16_t> change_;
};

} // namespace

int sharpen_structure(ConstPlane source, Plane result, int depth, int sharpness) {
    if (source.empty() || result.empty() || source.width() != result.width() || source.height() != result.height())
        return KEL_NYXE_ERR_INVALID_PARAM;
    if (std::min(source.width(), source.height()) < kSmallestSide || (source.width() | source.height()) % 2 != 0 ||
        depth < 10 || depth > 14) {
        copy_plane(source, result);
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    const int code = guarded([&] {
        const Changes changes(source, depth, sharpness);
        parallel_ranges(source.height() / 2, 32,
                        [&](int begin, int end) { Strip(source, depth, changes).sharpen_cells(begin, end, result); });
        return KEL_NYXE_OK;
    });
    if (code != KEL_NYXE_OK) copy_plane(source, result);
    return code;
}

} // namespace nyxe
