// Adaptive homogeneity-directed demosaicing: each tile is interpolated along the rows and along the columns, and every
// pixel takes the candidate whose surroundings look more even to the eye.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/parallel.h"
#include "raw/demosaic/mosaic.h"

namespace nyxe::raw {

namespace {

constexpr int kTile = 256;
// Each step needs neighbours from the one before and so loses a pixel on every side: red and blue
// start 1 inside the tile, the comparison 2 and the choice 3.
constexpr int kMargin = 3;                  // of a tile, which only helps to decide on the rest
constexpr int kOwned = kTile - 2 * kMargin; // tiles overlap by their margins
constexpr int kFirst = 2;                   // the greens of the outermost samples have too few neighbours
constexpr int kBorder = kFirst + kMargin;

using Lab = cv::Vec<std::int16_t, 3>;

// The curve of CIELAB for every 16-bit value, as a cube root for each pixel would be slow. Near
// black a straight line replaces the root; it starts at 16 / 116, which makes the lightness of
// black 0.
std::vector<float> cube_roots() {
    std::vector<float> roots(65536);
    for (std::size_t i = 0; i < roots.size(); ++i) {
        const double r = static_cast<double>(i) / 65535;
        roots[i] = static_cast<float>(r > 0.008856 ? std::cbrt(r) : 7.787 * r + 16.0 / 116);
    }
    return roots;
}

// Lightness and colour as the eye tells them apart, scaled to 16 bits.
Lab cielab(const cv::Vec3w& rgb) {
    // Built once, by the first call; the tiles that run in parallel share it and only read it.
    static const std::vector<float> roots = cube_roots();
    constexpr float kXyz[3][3] = {{0.6806099f, 0.0351538f, 0.2842362f},
                                  {0.2483343f, 0.7166106f, 0.0350551f},
                                  {0.1077901f, -0.5059596f, 1.3984483f}};
    float root[3];
    for (int i = 0; i < 3; ++i) {
        const float sum = kXyz[i][0] * rgb[0] + kXyz[i][1] * rgb[1] + kXyz[i][2] * rgb[2] + 0.5f;
        // The clamp keeps the index inside the table: the third row has a negative weight, so a
        // pure green gives a sum below 0, and a pure blue one above 65535.
        root[i] = roots[static_cast<std::size_t>(std::clamp(sum, 0.0f, 65535.0f))];
    }
    // The usual factors 116, 500 and 200, times 64. Roots lie between 0.138 and 1, so lightness
    // ends at 6400 and the second value stays within about 27600 either way, which 16 bits hold.
    return {static_cast<std::int16_t>(64 * (116 * root[1] - 16)),
            static_cast<std::int16_t>(32000 * (root[0] - root[1])),
            static_cast<std::int16_t>(12800 * (root[1] - root[2]))};
}

// One direction's picture of a tile.
struct Candidate {
    cv::Vec3w rgb[kTile][kTile];
    Lab lab[kTile][kTile];
    std::uint8_t even[kTile][kTile]; // how many of the four neighbours look alike
};

// Works on one tile in the frame's coordinates; the candidates are indexed from the tile's corner.
// Both candidates take more than 1.6 MB, so they live on the heap and not on the stack of a
// thread.
class Tile {
public:
    Tile(const Mosaic& mosaic, int left, int top)
        : mosaic_(mosaic), left_(left), top_(top), right_(std::min(left + kTile, mosaic.width() - 2)),
          bottom_(std::min(top + kTile, mosaic.height() - 2)), candidates_(new Candidate[2]) {}

    void run(cv::Mat& rgb) {
        // The order matters: red and blue are found as differences from the candidate's own
        // greens, and the comparison needs both candidates complete, since they share one
        // tolerance.
        for (int direction = 0; direction < 2; ++direction) {
            interpolate_greens(candidates_[direction], direction == 0 ? 1 : mosaic_.pitch());
            interpolate_others(candidates_[direction]);
        }
        compare_neighbours();
        choose(rgb);
    }

private:
    // Calls body(x, y) in the frame's coordinates, `margin` pixels inside the tile.
    template <class Body> void each(int margin, Body&& body) const {
        for (int y = top_ + margin; y < bottom_ - margin; ++y)
            for (int x = left_ + margin; x < right_ - margin; ++x) body(x, y);
    }

    void interpolate_greens(Candidate& candidate, std::ptrdiff_t d) const {
        // No margin is needed here, because tiles keep two samples away from the edges of the
        // frame, as far as the filter reaches.
        each(0, [&](int x, int y) {
            const std::uint16_t* raw = mosaic_.row(y) + x;
            const int before = raw[-d], after = raw[d];
            // The mean of the two greens, corrected by how far the sample exceeds those of its own
            // colour two places away. Greens of 100 and 120 around a 220 whose like neighbours are
            // 180 give (440 * 2 - 360) / 4 = 130. The clamp below makes that 120, so sharp edges
            // do not overshoot.
            const int value = ((before + raw[0] + after) * 2 - raw[-2 * d] - raw[2 * d]) >> 2;
            candidate.rgb[y - top_][x - left_][kG] =
                mosaic_.colour(x, y) == kG
                    ? raw[0]
                    : static_cast<std::uint16_t>(std::clamp(value, std::min(before, after), std::max(before, after)));
        });
    }

    // How much a sample exceeds the candidate's green at its place.
    int excess(const Candidate& candidate, int x, int y) const {
        return mosaic_.row(y)[x] - candidate.rgb[y - top_][x - left_][kG];
    }

    void interpolate_others(Candidate& candidate) const {
        each(1, [&](int x, int y) {
            cv::Vec3w& pixel = candidate.rgb[y - top_][x - left_];
            const int own = mosaic_.colour(x, y);
            const auto over = [&](int dx, int dy) { return excess(candidate, x + dx, y + dy); };
            if (own == kG) {
                // A green sample has one of the colours on its left and right and the other above
                // and below. As red is 0 and blue is 2, `2 - below` is the one beside it.
                const int below = mosaic_.colour(x, y + 1);
                pixel[2 - below] = clip(pixel[kG] + ((over(-1, 0) + over(1, 0)) >> 1));
                pixel[below] = clip(pixel[kG] + ((over(0, -1) + over(0, 1)) >> 1));
            } else {
                // Around a red sample the four diagonal ones are blue, and the other way round.
                pixel[2 - own] = clip(pixel[kG] + ((over(-1, -1) + over(1, -1) + over(-1, 1) + over(1, 1) + 1) >> 2));
                pixel[own] = mosaic_.row(y)[x];
            }
            candidate.lab[y - top_][x - left_] = cielab(pixel);
        });
    }

    void compare_neighbours() {
        each(2, [&](int x, int y) {
            constexpr int kBeside[4][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};
            std::int64_t light[2][4], colour[2][4];
            for (int d = 0; d < 2; ++d) {
                const auto& lab = candidates_[d].lab;
                const Lab& here = lab[y - top_][x - left_];
                for (int i = 0; i < 4; ++i) {
                    const Lab& there = lab[y - top_ + kBeside[i][1]][x - left_ + kBeside[i][0]];
                    const std::int64_t a = here[1] - there[1], b = here[2] - there[2];
                    light[d][i] = std::abs(here[0] - there[0]);
                    colour[d][i] = a * a + b * b;
                }
            }
            // Each candidate is measured along its own direction, and the smaller of the two
            // maxima holds for both. Differences of 10 and 30 along the row and of 5 and 12 along
            // the column give 12.
            const auto tolerance = [](const std::int64_t(&difference)[2][4]) {
                return std::min(std::max(difference[0][0], difference[0][1]),
                                std::max(difference[1][2], difference[1][3]));
            };
            const std::int64_t most_light = tolerance(light), most_colour = tolerance(colour);
            for (int d = 0; d < 2; ++d) {
                int alike = 0;
                for (int i = 0; i < 4; ++i) alike += light[d][i] <= most_light && colour[d][i] <= most_colour;
                candidates_[d].even[y - top_][x - left_] = static_cast<std::uint8_t>(alike);
            }
        });
    }

    void choose(cv::Mat& rgb) const {
        each(kMargin, [&](int x, int y) {
            // Votes of the 3 x 3 pixels around, at most 36 for a candidate; a single pixel's count
            // of 0 to 4 would make the choice flicker.
            int even[2] = {};
            for (int d = 0; d < 2; ++d)
                for (int row = y - top_ - 1; row <= y - top_ + 1; ++row)
                    for (int column = x - left_ - 1; column <= x - left_ + 1; ++column)
                        even[d] += candidates_[d].even[row][column];
            const cv::Vec3w& along = candidates_[0].rgb[y - top_][x - left_];
            const cv::Vec3w& down = candidates_[1].rgb[y - top_][x - left_];
            // Where the votes are equal the two are averaged. The sample's own colour is the same
            // in both, so it passes unchanged either way.
            auto& out = rgb.at<cv::Vec3w>(y, x);
            for (int i = 0; i < 3; ++i)
                out[i] = even[0] == even[1] ? static_cast<std::uint16_t>((along[i] + down[i]) >> 1)
                                            : (even[0] > even[1] ? along : down)[i];
        });
    }

    const Mosaic& mosaic_;
    int left_, top_, right_, bottom_;
    std::unique_ptr<Candidate[]> candidates_;
};

} // namespace

void AHD_Demosaic(const Mosaic& mosaic, cv::Mat& rgb) {
    border_interpolate(mosaic, kBorder, Mean::kRounded, rgb);
    // Rounds up, so that the last tile may be narrower. A width of 1000 leaves 990 columns inside
    // the borders and takes 4 tiles; the first one writes columns 5 to 254, the second goes on at
    // 255. No pixel is written by two tiles, so they can run in parallel.
    const auto tiles = [](int size) { return std::max(size - 2 * kBorder + kOwned - 1, 0) / kOwned; };
    const int across = tiles(mosaic.width());
    parallel_each(across * tiles(mosaic.height()), [&](int tile) {
        Tile(mosaic, tile % across * kOwned + kFirst, tile / across * kOwned + kFirst).run(rgb);
    });
}

} // namespace nyxe::raw
