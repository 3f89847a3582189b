// Whole Bayer cells as vectors of four colours, by their place in the cell.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

using BayerCell = float __attribute__((vector_size(16)));

inline BayerCell size_of(BayerCell a) { return a > 0 ? a : -a; }
inline BayerCell most(BayerCell a, BayerCell b) { return a > b ? a : b; }
inline BayerCell least(BayerCell a, BayerCell b) { return a < b ? a : b; }
inline BayerCell clip(BayerCell a) { return least(a, BayerCell{} + 1); }
inline BayerCell root(BayerCell a) {
    return BayerCell{std::sqrt(a[0]), std::sqrt(a[1]), std::sqrt(a[2]), std::sqrt(a[3])};
}
inline float highest(BayerCell a) { return std::max(std::max(a[0], a[1]), std::max(a[2], a[3])); }
inline float sum(BayerCell a) { return a[0] + a[1] + a[2] + a[3]; }

// An exposure as cells. `white` of the common scale is 1.
class CellView {
public:
    CellView(const Exposure& exposure, float white) : samples_(exposure.samples), scale_(exposure.gain / white) {}

    // The one whose first sample is (x, y).
    BayerCell at(int x, int y) const {
        const auto *even = samples_.ptr<std::uint16_t>(y) + x, *odd = samples_.ptr<std::uint16_t>(y + 1) + x;
        return scale_ * BayerCell{static_cast<float>(even[0]), static_cast<float>(even[1]), static_cast<float>(odd[0]),
                                  static_cast<float>(odd[1])};
    }

private:
    const cv::Mat& samples_;
    float scale_;
};

} // namespace nyxe
