// Puts a picture together from patches that overlap by half.
#pragma once

#include <algorithm>
#include <cmath>

#include <opencv2/core.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "base/view.h"

namespace nyxe::burst {

// blend_row(row, total) adds the patches of one row, weighted by their windows, to the picture, which replaces the
// samples in the end, none of them below `darkest`.
template <class BlendRow>
void replace_by_patches(View<std::int16_t> samples, int rows, int darkest, BlendRow&& blend_row) {
    constexpr float kWhite = 16383.0f;
    const auto least = static_cast<float>(darkest);
    cv::Mat total = cv::Mat::zeros(samples.height(), samples.width(), CV_32FC1);
    // Patches of every other row never overlap, so that the sums do not depend on which thread comes first.
    for (int parity = 0; parity < 2; ++parity)
        parallel_each((rows + 1 - parity) / 2, [&](int i) { blend_row(2 * i + parity, view_of<float>(total)); });
    parallel_rows(samples.height(), samples.width(), [&](int y) {
        const float* from = total.ptr<float>(y);
        std::int16_t* to = samples.row(y);
        for (int x = 0; x < samples.width(); ++x)
            to[x] = static_cast<std::int16_t>(std::nearbyint(std::clamp(from[x], least, kWhite)));
    });
}

} // namespace nyxe::burst
