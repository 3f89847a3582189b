/*
 * Measures contrast through a histogram of pixel steps, so that the strongest can count more
 * without any sorting, and picks a region whose pixels have the neighbours this needs.
 */
#include "raw/gradients.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace nyxe {

std::uint32_t roi_sharpness(const cv::Mat& gray, const cv::Rect& region) {
    constexpr float kStrongest = 0.05f;
    // Two differences of up to 255 each add up to 510 at most, hence 511 counters.
    std::array<std::uint32_t, 511> counts = {};
    for (int y = region.y; y < region.y + region.height; ++y) {
        const auto *row = gray.ptr<std::uint8_t>(y), *below = gray.ptr<std::uint8_t>(y + 1);
        for (int x = region.x; x < region.x + region.width; ++x)
            ++counts[static_cast<std::size_t>(std::abs(row[x + 1] - row[x]) + std::abs(below[x] - row[x]))];
    }
    std::uint32_t sum = 0;
    auto strongest = static_cast<std::uint32_t>(kStrongest * static_cast<float>(region.area()));
    // Goes down from the steepest, so that these use up the extra share first. With 5 extra, 3
    // pixels of gradient 10 and 7 of gradient 4 give 10 * (3 + 3) + 4 * (7 + 2) = 96.
    for (std::uint32_t gradient = counts.size() - 1; gradient > 0; --gradient) {
        const std::uint32_t strong = std::min(counts[gradient], strongest);
        sum += gradient * (counts[gradient] + strong);
        strongest -= strong;
    }
    return sum;
}

cv::Rect central_region(cv::Size picture) {
    // A width of 100 gives 20 to 80; an empty picture gives an empty region.
    const auto begin = [](int size) { return std::max(static_cast<int>(0.2f * static_cast<float>(size)), 1); };
    const auto end = [](int size) { return std::min(static_cast<int>(0.8f * static_cast<float>(size)), size - 1); };
    const cv::Point corner(begin(picture.width), begin(picture.height));
    return {corner.x, corner.y, std::max(end(picture.width) - corner.x, 0),
            std::max(end(picture.height) - corner.y, 0)};
}

} // namespace nyxe
