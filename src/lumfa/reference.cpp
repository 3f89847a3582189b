#include "lumfa/reference.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/bayer.h"
#include "raw/sharpness.h"

namespace nyxe::lumfa {

int choose_reference(const std::vector<burst::Frame>& frames, int request, int bayer) {
    constexpr int kWhite = 16383;
    const int count = static_cast<int>(frames.size());
    if (request >= 0) return std::min(request, count - 1);
    if (request <= -count) return count / 2;
    const std::array<int, 4> at = bayer_positions(bayer);
    std::vector<GreenSamples> greens;
    for (int i = 0; i <= -request; ++i)
        greens.push_back(
            {frames[static_cast<std::size_t>(i)].samples, std::min(at[kGreenOnRed], at[kGreenOnBlue]), 0, kWhite});
    const int cols = greens[0].frame.width() / 2;
    const int rows = greens[0].frame.height() / 2;
    const std::vector<Sharpness> all =
        compare_sharpness(greens, {cols / 8, rows / 8, cols - cols / 4, rows - rows / 4});
    const auto less = [](const Sharpness& a, const Sharpness& b) { return a.contrast < b.contrast; };
    return static_cast<int>(std::max_element(all.begin(), all.end(), less) - all.begin());
}

} // namespace nyxe::lumfa
