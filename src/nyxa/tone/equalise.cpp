/*
 * Equalises a picture in two passes. The first counts the levels in each tile and turns the counts
 * into a curve; the second replaces each pixel by a mix of four curves, those of the tiles around
 * it. Pixel values index the counts and the curves, so they have to lie within 0..2^bits - 1.
 */
#include "nyxa/tone/equalise.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/between.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kFinestLevels = 65536; // the clip limit counts pixels for each of these

using Curve = std::vector<float>; // for each level

// What exceeds the limit at any level is spread evenly over all of them, which alone would leave the picture as it is.
Curve tile_curve(const cv::Mat& tile, float clip_limit, std::size_t levels) {
    std::vector<int> count(levels);
    for (int y = 0; y < tile.rows; ++y) {
        const auto* row = tile.ptr<std::int16_t>(y);
        for (int x = 0; x < tile.cols; ++x) ++count[static_cast<std::size_t>(row[x])];
    }
    const auto total = static_cast<float>(tile.total());
    // With 12 bits, a tile of 65536 pixels and a clip limit of 1, a level keeps 1 pixel at most,
    // while an even share would be 16. At least 15 of 16 are thus spread, which holds the curve
    // close to a straight line.
    const float limit = clip_limit * total / kFinestLevels;
    float kept = 0;
    for (const int pixels : count) kept += std::min(static_cast<float>(pixels), limit);
    const float spread = (total - kept) / static_cast<float>(levels);

    Curve curve(levels);
    float sum = 0;
    for (std::size_t i = 0; i < levels; ++i) {
        const float own = std::min(static_cast<float>(count[i]), limit) + spread;
        // If all levels hold the same number, level i gets i + 0.5, which the cast at the end cuts
        // back to i.
        curve[i] = (sum + own / 2) / total * static_cast<float>(levels); // the middle of the level
        sum += own;
    }
    return curve;
}

} // namespace

void equalise(cv::Mat& picture, float clip_limit, int tiles, int bits) {
    const auto side = static_cast<std::size_t>(tiles);
    std::vector<Curve> curves(side * side);
    // All curves have to be ready before the second pass overwrites the pixels they are counted
    // from. Multiplying before dividing leaves no gap between tiles: 10 columns in 4 tiles split
    // at 2, 5 and 7. A side shorter than `tiles` would give empty tiles, and a division by zero.
    parallel_each(tiles * tiles, [&](int index) {
        const int left = picture.cols * (index % tiles) / tiles, right = picture.cols * (index % tiles + 1) / tiles;
        const int top = picture.rows * (index / tiles) / tiles, bottom = picture.rows * (index / tiles + 1) / tiles;
        curves[static_cast<std::size_t>(index)] =
            tile_curve(picture(cv::Range(top, bottom), cv::Range(left, right)), clip_limit, std::size_t{1} << bits);
    });

    const auto white = static_cast<float>((1 << bits) - 1);
    std::vector<Between> columns;
    for (int x = 0; x < picture.cols; ++x) columns.emplace_back(x, picture.cols, tiles);
    parallel_rows(picture.rows, picture.cols, [&](int y) {
        const Between down(y, picture.rows, tiles);
        const Curve* upper = &curves[static_cast<std::size_t>(down.first) * side];
        const Curve* lower = &curves[static_cast<std::size_t>(down.second) * side];
        auto* row = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < picture.cols; ++x) {
            const Between& across = columns[static_cast<std::size_t>(x)];
            const auto level = static_cast<std::size_t>(row[x]);
            const auto mix = [&](const Curve* curve) {
                const float first = curve[across.first][level];
                return first + across.share * (curve[across.second][level] - first);
            };
            const float above = mix(upper);
            // The curve can end a little above the last level, such as 4095.6 with 12 bits.
            row[x] = static_cast<std::int16_t>(std::min(above + down.share * (mix(lower) - above), white));
        }
    });
}

} // namespace nyxe
