/*
 * Scales each Bayer sample by a gain interpolated from the coarse table. The table's rows are
 * first widened to one fixed-point gain per cell, once for each position in the cell, so that the
 * parallel loop only has to blend two such rows. The frame needs at least two cells each way and
 * the table two columns, since the steps divide by one less than the cells and each gain reads two
 * neighbours.
 */
#include "lumfa/lens_shading.h"

#include <algorithm>
#include <array>

#include <opencv2/core.hpp>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe::lumfa {

namespace {

constexpr int kOne = 4096;

// The table's rows with a gain for every Bayer cell, in 1/4096. Gains end just below 8.
cv::Mat widened(View<const float> plane, int cells) {
    cv::Mat gains(plane.height(), cells, CV_16SC1);
    const float step = static_cast<float>(plane.width() - 1) / static_cast<float>(cells - 1);
    fill<std::int16_t>(gains, [&](int x, int y) {
        const float place = static_cast<float>(x) * step;
        // Stops one before the last point, so that gain[1] stays in the row; the last cell then
        // gets the last point through the fraction.
        const int left = std::min(plane.width() - 2, static_cast<int>(place));
        const float* gain = plane.row(y) + left;
        return truncate<std::int16_t>((gain[0] + (place - static_cast<float>(left)) * (gain[1] - gain[0])) * kOne);
    });
    return gains;
}

} // namespace

void lumfa_lens_shading(View<std::int16_t> frame, const OvlxImage& table, int bayer) {
    const int rows = frame.height() / 2, cols = frame.width() / 2;
    const std::array<int, 4> channels = bayer_channels(bayer);
    std::array<cv::Mat, 4> gains; // by position in the cell
    for (std::size_t position = 0; position < 4; ++position) {
        const auto channel = static_cast<std::size_t>(channels[position]);
        gains[position] = widened(
            {reinterpret_cast<const float*>(table.planes[channel]), table.width, table.height, table.pitches[channel]},
            cols);
    }
    const float step = static_cast<float>(table.height - 1) / static_cast<float>(rows - 1);
    // Each call writes only its own two frame rows, so calls may run at once.
    parallel_rows(rows, 4 * cols, [&](int y) {
        const float place = static_cast<float>(y) * step;
        const int above = std::min(table.height - 1, static_cast<int>(place));
        // When `above` is the table's last row, `below` is the same one and nothing past the end
        // is read.
        const int below = std::min(table.height - 1, above + 1);
        const int share = static_cast<int>((place - static_cast<float>(above)) * kOne);
        for (int position = 0; position < 4; ++position) {
            const auto* first = gains[static_cast<std::size_t>(position)].ptr<std::int16_t>(above);
            const auto* second = gains[static_cast<std::size_t>(position)].ptr<std::int16_t>(below);
            std::int16_t* samples = frame.row(2 * y + position / 2) + position % 2;
            for (int x = 0; x < cols; ++x) {
                // Gains 4096 and 6144 with a share of 1024 give 4608, which is 1.125.
                const int gain = ((kOne - share) * first[x] + share * second[x]) >> 12;
                // The product can leave the int16 range: 16000 x 12288 >> 12 is 48000.
                samples[2 * x] = saturate<std::int16_t>(std::int64_t{gain} * samples[2 * x] >> 12);
            }
        }
    });
}

} // namespace nyxe::lumfa
