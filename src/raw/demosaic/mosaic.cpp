/*
 * Copies the samples into the picture and fills its borders, where the methods' wider filters
 * would reach outside the frame. Only missing colours are filled, so the samples must be placed as
 * well.
 */
#include "raw/demosaic/mosaic.h"

#include <algorithm>

#include "base/parallel.h"

namespace nyxe::raw {

void place_samples(const Mosaic& mosaic, cv::Mat& rgb) {
    parallel_rows(mosaic.height(), mosaic.width(), [&](int y) {
        const std::uint16_t* samples = mosaic.row(y);
        auto* out = rgb.ptr<cv::Vec3w>(y);
        const int colours[2] = {mosaic.colour(0, y), mosaic.colour(1, y)};
        for (int x = 0; x < mosaic.width(); ++x) out[x][colours[x & 1]] = samples[x];
    });
}

void border_interpolate(const Mosaic& mosaic, int width, Mean mean, cv::Mat& rgb) {
    const auto fill = [&](int x, int y) {
        int sum[3] = {}, count[3] = {};
        for (int row = std::max(y - 1, 0); row < std::min(y + 2, mosaic.height()); ++row)
            for (int column = std::max(x - 1, 0); column < std::min(x + 2, mosaic.width()); ++column) {
                const int colour = mosaic.colour(column, row);
                sum[colour] += mosaic.row(row)[column];
                ++count[colour];
            }
        // A colour without a sample nearby is left as it is, which also avoids a division by zero.
        // A sum of 7 from 2 samples gives 4 rounded and 3 truncated.
        for (int colour = 0; colour < 3; ++colour)
            if (colour != mosaic.colour(x, y) && count[colour] > 0)
                rgb.at<cv::Vec3w>(y, x)[colour] = static_cast<std::uint16_t>(
                    (sum[colour] + (mean == Mean::kRounded ? count[colour] / 2 : 0)) / count[colour]);
    };
    for (int y = 0; y < mosaic.height(); ++y) {
        const bool inside = y >= width && y < mosaic.height() - width;
        for (int x = 0; x < mosaic.width(); ++x) {
            // Jumps from the left border to the right one; `max` keeps x from going back in a
            // frame narrower than both.
            if (inside && x == width) x = std::max(mosaic.width() - width, x);
            fill(x, y);
        }
    }
}

} // namespace nyxe::raw
