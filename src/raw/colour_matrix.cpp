/*
 * Multiplies each pixel by a 3 x 3 matrix in whole numbers, row by row on several threads.
 */
#include "raw/colour_matrix.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/log.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

void linear_srgb(cv::Mat& image, const float* matrix, int bits) {
    QV_ASSERT(image.channels() == 3 && image.elemSize1() == 2);
    constexpr int kFraction = 14; // bits: exact for the factors that cameras give, so that gray stays gray
    std::array<int, 9> factors;
    // 1.5 becomes 24576 and -0.25 becomes -4096. A row of 1.5, -0.25, -0.25 sums to 16384, so a
    // gray of 1000 stays 1000. With 15-bit samples the sum fits an int while a row's factors add
    // up to no more than 4, signs aside.
    std::transform(matrix, matrix + factors.size(), factors.begin(),
                   [](float factor) { return static_cast<int>(factor * (1 << kFraction)); });
    const int white = static_cast<int>(white_level(bits));
    parallel_rows(image.rows, image.cols, [&](int y) {
        auto* row = image.ptr<std::int16_t>(y);
        const std::array<int, 9> m = factors; // which the row can't change
        for (int x = 0; x < 3 * image.cols; x += 3) {
            // All three are read first, because the new colours overwrite them.
            const int r = row[x], g = row[x + 1], b = row[x + 2];
            const auto colour = [&](std::size_t i) {
                return static_cast<std::int16_t>(
                    std::clamp((m[i] * r + m[i + 1] * g + m[i + 2] * b) >> kFraction, 0, white));
            };
            row[x] = colour(0);
            row[x + 1] = colour(3);
            row[x + 2] = colour(6);
        }
    });
}

} // namespace nyxe
