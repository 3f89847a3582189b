// The brightness of a frame in some 32 by 24 blocks.
#pragma once

#include <array>
#include <vector>

#include "base/records.h"

namespace nyxe {

struct BlockMeans {
    // Looks at two rows of so many, which divides 16.
    explicit BlockMeans(const _tag_RAWImage& frame, int row_step = 16);

    const std::array<float, 4>& at(int x, int y) const { return means[static_cast<std::size_t>(y * cols + x)]; }

    float light(std::size_t block) const {
        const std::array<float, 4>& mean = means[block];
        return (mean[0] + mean[1] + mean[2] + mean[3]) / 4;
    }

    int cols = 0, rows = 0;
    double row_height = 0;                   // as a share of the frame's
    std::vector<std::array<float, 4>> means; // above black, by position of the Bayer cell
};

} // namespace nyxe
