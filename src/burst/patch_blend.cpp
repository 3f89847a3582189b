#include "burst/patch_blend.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/mat.h"
#include "base/neon.h"
#include "base/parallel.h"
#include "burst/flat_cells.h"

namespace nyxe::burst {

namespace {

constexpr int kBlock = 2 * kPatchStep; // samples of a row that share their four patches
constexpr float kWhite = 16383.0f;

using Window = std::array<float, kPatch>;
using Block = std::array<float, kBlock>;

Window raised_cosine() {
    Window window{};
    for (int i = 0; i < kPatch; ++i) {
        const double s = std::sin(std::numbers::pi * (i + 0.5) / kPatch);
        window[i] = static_cast<float>(s * s);
    }
    return window;
}

// The two patches that cover the cells from 8 `block` on, in one direction. At the border both are the same patch.
std::array<int, 2> covering(int block, int patches) { return {std::max(block, 1) - 1, std::min(block, patches - 1)}; }

// In vectors: compilers unroll loops of fixed size and then find none.
void add_weighted(const std::int16_t* samples, float weight, Block& sum) {
    for (std::size_t x = 0; x < kBlock; x += 4) {
        const float32x4_t four = vcvtq_f32_s32(vmovl_s16(vld1_s16(samples + x)));
        vst1q_f32(&sum[x], vaddq_f32(vld1q_f32(&sum[x]), vmulq_n_f32(four, weight)));
    }
}

// Adds more of the frame, and less of the reference, where it is flat; `flat` begins with the block's first cell.
void add_flat(const std::int16_t* samples, const std::int16_t* own, const std::uint8_t* flat, float weight,
              float flat_weight, Block& sum) {
    const uint16x8_t cells = vmovl_u8(vld1_u8(flat));
    for (std::size_t half = 0; half < 2; ++half) {
        const uint16x4_t four = half == 0 ? vget_low_u16(cells) : vget_high_u16(cells);
        const uint16x4x2_t twice = vzip_u16(four, four); // a cell has two samples in a row
        for (std::size_t part = 0; part < 2; ++part) {
            const std::size_t x = 8 * half + 4 * part;
            const float32x4_t share = vmulq_n_f32(vcvtq_f32_u32(vmovl_u16(twice.val[part])), flat_weight / kFlat);
            const float32x4_t more = vmaxq_f32(vsubq_f32(share, vdupq_n_f32(weight)), vdupq_n_f32(0));
            const float32x4_t apart = vcvtq_f32_s32(vsubl_s16(vld1_s16(samples + x), vld1_s16(own + x)));
            vst1q_f32(&sum[x], vaddq_f32(vld1q_f32(&sum[x]), vmulq_f32(apart, more)));
        }
    }
}

class Blender {
public:
    Blender(View<std::int16_t> reference, const cv::Mat& flat, const std::vector<Candidate>& candidates)
        : reference_(reference), flat_(view_of<const std::uint8_t>(flat)), candidates_(candidates),
          grid_(PatchGrid::over(reference.width() / 2, reference.height() / 2)), window_(raised_cosine()) {}

    void blend_row(int y) const {
        const std::array<int, 2> rows = covering(y / kPatchStep, grid_.rows);
        for (int block = 0; block < reference_.width() / kBlock; ++block) {
            const std::array<int, 2> cols = covering(block, grid_.cols);
            for (int odd = 0; odd < 2; ++odd) {
                std::int16_t* samples = reference_.row(2 * y + odd) + kBlock * block;
                Block total{};
                // The first patch of a pair ends here, the second begins; at the border one patch plays both parts.
                for (int i = 0; i < 2; ++i) {
                    for (int j = 0; j < 2; ++j) {
                        const float row_share = window_[y % kPatchStep + (i == 0 ? kPatchStep : 0)];
                        const float* column_share = &window_[j == 0 ? kPatchStep : 0];
                        add_patch(grid_.index(rows[i], cols[j]), block, 2 * y + odd, row_share, column_share, total);
                    }
                }
                for (int x = 0; x < kBlock; ++x)
                    samples[x] = static_cast<std::int16_t>(std::nearbyint(std::clamp(total[x], 0.0f, kWhite)));
            }
        }
    }

private:
    void add_patch(std::size_t patch, int block, int row, float row_share, const float* column_share,
                   Block& total) const {
        const auto frames = static_cast<float>(candidates_.size() + 1);
        const std::int16_t* own = reference_.row(row) + kBlock * block;
        Block sum{};
        float rest = frames;
        for (const Candidate& candidate : candidates_) {
            const float weight = candidate.weights[patch], flat_weight = candidate.flat_weights[patch];
            const Offset motion = candidate.motion[patch];
            const std::int16_t* other = candidate.samples.row(row + 2 * motion.y) + kBlock * block + 2 * motion.x;
            add_weighted(other, weight, sum);
            if (flat_weight > weight)
                add_flat(other, own, flat_.row(row / 2) + kBlock / 2 * block, weight, flat_weight, sum);
            rest -= weight;
        }
        const float share = row_share / frames;
        for (int x = 0; x < kBlock; ++x)
            total[x] += (sum[x] + rest * static_cast<float>(own[x])) * (share * column_share[x / 2]);
    }

    View<std::int16_t> reference_;
    View<const std::uint8_t> flat_;
    const std::vector<Candidate>& candidates_;
    PatchGrid grid_;
    Window window_;
};

} // namespace

void blend_patches(View<std::int16_t> reference, const cv::Mat& flat, const std::vector<Candidate>& candidates) {
    const Blender blender(reference, flat, candidates);
    parallel_rows(reference.height() / 2, 2 * reference.width(), [&](int y) { blender.blend_row(y); });
}

} // namespace nyxe::burst
