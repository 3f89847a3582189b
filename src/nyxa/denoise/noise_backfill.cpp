/*
 * Moves each denoised sample part of the way back to its noisy counterpart, in place and in 10-bit
 * fixed point. Shares are worked out per colour, spread over the four places of a Bayer cell and
 * applied row by row. The noisy frame still holds its black level, the denoised one is taken as
 * free of it.
 */
#include "nyxa/denoise/noise_backfill.h"

#include <algorithm>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

void backfill_raw_noise(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int denoise_intensity) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    QV_ASSERT(denoise_intensity >= 0 && denoise_intensity <= 100);
    QV_ASSERT(is_bayer_order(noisy.bayer));
    const float noise_share = static_cast<float>(100 - denoise_intensity) / 100.0f;
    constexpr std::int32_t kAll = 1024; // no frame gets more noise back than it had
    std::int32_t gains[3];
    // Intensity 80 leaves a share of 0.2; a colour with gain 2 gets 0.1 of its noise back, about
    // 102 of 1024.
    for (int i = 0; i < 3; ++i) gains[i] = std::min(gain_q10(noise_share / usable_gain(noisy.awb_gain[i])), kAll);
    const std::array<std::int32_t, 4> cell = bayer_spread(gains, noisy.bayer);

    const auto black = static_cast<std::int32_t>(noisy.black_level[0]);
    const auto backfill = [=](std::uint16_t& sample, std::int32_t from, std::int32_t share) {
        const std::int32_t above = std::max(from - black, 0); // what lies below would only make shadows noisier
        // With shares of 0..1024 the result stays between both values, so the cast cannot
        // overflow.
        sample = static_cast<std::uint16_t>(sample + (((above - sample) * share) >> 10));
    };
    parallel_rows(denoised.height, denoised.width, [&](int y) {
        const std::uint16_t* from = noisy.view().row(y);
        std::uint16_t* to = denoised.view().row(y);
        const std::int32_t even = cell[y % 2 * 2];
        const std::int32_t odd = cell[y % 2 * 2 + 1];
        for (int x = 0; x + 1 < denoised.width; x += 2) {
            backfill(to[x], from[x], even);
            backfill(to[x + 1], from[x + 1], odd);
        }
    });
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

} // namespace nyxe
