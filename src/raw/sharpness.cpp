#include "raw/sharpness.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace nyxe {

// The sum of all gradients, and once more that of the strongest ones: edges count more than noise.
std::int64_t sharpness(const cv::Mat& gray, const cv::Rect& region) {
    constexpr double kStrongestShare = 0.05; // of the gradients count twice
    std::array<std::int64_t, 512> histogram{};
    for (int y = region.y; y < region.y + region.height; ++y) {
        const auto* row = gray.ptr<std::uint8_t>(y);
        const auto* below = gray.ptr<std::uint8_t>(y + 1);
        for (int x = region.x; x < region.x + region.width; ++x)
            ++histogram[static_cast<std::size_t>(std::abs(row[x + 1] - row[x]) + std::abs(below[x] - row[x]))];
    }
    std::int64_t score = 0;
    auto strongest = static_cast<std::int64_t>(kStrongestShare * region.area());
    for (std::int64_t gradient = 511; gradient > 0; --gradient) {
        const std::int64_t count = histogram[static_cast<std::size_t>(gradient)];
        const std::int64_t strong = std::min(count, strongest);
        score += gradient * (count + strong);
        strongest -= strong;
    }
    return score;
}

} // namespace nyxe
