/*
 * Puts raw samples on a signed 14-bit scale with black at 0 and all gains applied, and measures
 * one luminance value for each Bayer cell. Both happen in one pass over pairs of rows: the two
 * rows are rewritten in place first, and the luminance is then taken from the new values. A frame
 * must therefore pass through only once. Luminance can later be turned into an 8-bit picture
 * through a table.
 */
#include "burst/normalise.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/display_curve.h"
#include "base/parallel.h"
#include "base/spare_memory.h"

namespace nyxe::burst {

namespace {

constexpr float kWhite = 16383.0f;
constexpr std::uint16_t kMapUnit = 1024;

// One row of the frame, whose samples alternate between two positions of the Bayer cell.
void normalise_row(std::uint16_t* row, const std::uint16_t* gain_map, int width, int shift, const int* black,
                   const float* gain) {
    // Output and input are the same memory. Each sample is read before its place is written, so
    // this works without a second buffer.
    auto* out = reinterpret_cast<std::int16_t*>(row);
    const int blacks[2] = {black[0], black[1]};
    const float gains[2] = {gain[0] / kMapUnit, gain[1] / kMapUnit};
    for (int x = 0; x < width; x += 2) {
        for (int i = 0; i < 2; ++i) {
            // Black is on the 14-bit scale already, so the shift comes first. At a depth of 10, a
            // sample of 100 with black 1024 gives 1600 - 1024 = 576, and a map value of 2048 with
            // gain 1 doubles it to 1152.
            const int signal = (static_cast<int>(row[x + i]) << shift) - blacks[i];
            const float value = static_cast<float>(signal) * static_cast<float>(gain_map[x + i]) * gains[i];
            // Negative values are kept, so that noise around black still averages out to black
            // when frames are merged.
            out[x + i] = static_cast<std::int16_t>(std::nearbyint(std::clamp(value, -kWhite, kWhite)));
        }
    }
}

void measure_row(const std::int16_t* upper, const std::int16_t* lower, int cells, const Normalisation& how,
                 std::int16_t* luminance) {
    // The sum is passed in as a function, so the kind of luminance is chosen once a row and not in
    // each cell.
    const auto measure = [=](auto&& sum_of, int shift, int most) {
        for (int k = 0; k < cells; ++k) {
            const int sum = sum_of(upper[2 * k], upper[2 * k + 1], lower[2 * k], lower[2 * k + 1]) >> shift;
            luminance[k] = static_cast<std::int16_t>(std::clamp(sum, 0, most));
        }
    };
    // The second way adds two samples, the larger of each column, instead of four, so it shifts by
    // one less. A flat 4000 gives 250 both ways at shift 6: 16000 >> 6 and 8000 >> 5.
    if (how.whole_cell)
        measure([](int a, int b, int c, int d) { return a + b + c + d; }, how.luminance_shift, how.luminance_white);
    else
        measure([](int a, int b, int c, int d) { return std::max(a, c) + std::max(b, d); }, how.luminance_shift - 1,
                how.luminance_white);
}

} // namespace

cv::Mat luminance_image(int width, int height) {
    // Makes the row an odd number of cache lines long, with at least one sample to spare: 2048
    // cells get 65 lines, 2080 samples. Rows a power of two apart would compete for the same
    // places in the cache.
    constexpr int kLine = 32; // samples, of the cache
    return spare_mat(height, ((width / kLine + 1) | 1) * kLine, CV_16SC1).colRange(0, width);
}

void normalise(View<std::uint16_t> frame, View<const std::uint16_t> gain_map, const Normalisation& how,
               View<std::int16_t> luminance) {
    const int shift = 14 - how.depth;
    // Stands in for every row of a missing gain map, with a gain of 1.
    const std::vector<std::uint16_t> ones(gain_map.empty() ? static_cast<std::size_t>(frame.width()) : 0, kMapUnit);
    // The luminance sets the size of the work, so the frame, and the gain map if there is one,
    // must have at least twice its width and height.
    parallel_rows(luminance.height(), 4 * luminance.width(), [&](int y) {
        std::uint16_t* rows[2] = {frame.row(2 * y), frame.row(2 * y + 1)};
        for (int i = 0; i < 2; ++i)
            normalise_row(rows[i], gain_map.empty() ? ones.data() : gain_map.row(2 * y + i), 2 * luminance.width(),
                          shift, &how.black[2 * i], &how.gain[2 * i]);
        measure_row(reinterpret_cast<const std::int16_t*>(rows[0]), reinterpret_cast<const std::int16_t*>(rows[1]),
                    luminance.width(), how, luminance.row(y));
    });
}

cv::Mat displayed(const cv::Mat& luminance, int white) {
    // Has white + 1 entries, and luminance is used as the index without a check, so its values
    // must lie in 0..white. `white` must be above 0.
    std::vector<std::uint8_t> table;
    // The cast cuts off the fraction, so 0.5 is added to round.
    for (int i = 0; i <= white; ++i)
        table.push_back(static_cast<std::uint8_t>(display_curve(static_cast<double>(i) / white) * 255 + 0.5));
    cv::Mat gray(luminance.size(), CV_8UC1);
    parallel_rows(gray.rows, gray.cols, [&](int y) {
        const auto* from = luminance.ptr<std::int16_t>(y);
        auto* to = gray.ptr<std::uint8_t>(y);
        for (int x = 0; x < gray.cols; ++x) to[x] = table[static_cast<std::size_t>(from[x])];
    });
    return gray;
}

} // namespace nyxe::burst
