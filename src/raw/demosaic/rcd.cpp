// Ratio-corrected demosaicing. Every sample knows by how much the picture changes along the rows and along the columns,
// or along the two diagonals, and takes its missing colours along the calmer direction. Greens follow the ratio between
// places of a smoothed picture, red and blue their difference to green.
#include <algorithm>
#include <cmath>
#include <memory>

#include "base/convert.h"
#include "base/parallel.h"
#include "raw/demosaic/mosaic.h"

namespace nyxe::raw {

namespace {

constexpr int kTile = 256;
constexpr int kMargin = 9; // what the interpolation reaches
constexpr int kOwned = kTile - 2 * kMargin;
constexpr float kLeastChange = 1e-5f;
constexpr float kLeastEnergy = 1e-10f;

constexpr int kRight = 1;
constexpr int kDown = kTile;
constexpr int kFalling = kTile + 1;
constexpr int kRising = kTile - 1;

using Plane = float[kTile * kTile];

// The energy of fine detail along a direction.
float detail(const float* p, int d) {
    const float curve = (p[-3 * d] - p[-d] - p[d] + p[3 * d]) - 3 * (p[-2 * d] + p[2 * d]) + 6 * p[0];
    return curve * curve;
}

// The share of the first direction in the detail of both.
float share(const float* p, int first, int second) {
    const auto energy = [&](int d) {
        return std::max(kLeastEnergy, detail(p - d, d) + detail(p, d) + detail(p + d, d));
    };
    const float a = energy(first);
    return a / (a + energy(second));
}

// A decided neighbourhood speaks for an undecided place.
float decide(const float* shares) {
    const float around = 0.25f * (shares[-kFalling] + shares[-kRising] + shares[kRising] + shares[kFalling]);
    return std::abs(0.5f - shares[0]) < std::abs(0.5f - around) ? around : shares[0];
}

// What one neighbour says, and how much the picture changes on the way to it.
struct Side {
    float change;
    float value;
};

float between(const Side& a, const Side& b) {
    return (a.change * b.value + b.change * a.value) / (a.change + b.change);
}

struct Tile {
    Plane samples;
    Plane colours[3];
    Plane smooth;
    Plane columns;   // the share of the columns in the detail
    Plane diagonals; // the share of the falling diagonal
};

class TileFilter {
public:
    TileFilter(const Mosaic& mosaic, int left, int top)
        : mosaic_(mosaic), left_(left), top_(top), width_(std::min(kTile, mosaic.width() - left)),
          height_(std::min(kTile, mosaic.height() - top)), tile_(new Tile()) {}

    void run(cv::Mat& rgb) {
        load();
        each(4, kAll, [&](int i, int) { tile_->columns[i] = share(tile_->samples + i, kDown, kRight); });
        each(2, kColoured, [&](int i, int) { tile_->smooth[i] = smoothed(tile_->samples + i); });
        each(4, kColoured, [&](int i, int) { tile_->colours[kG][i] = green(i); });
        each(4, kColoured, [&](int i, int) { tile_->diagonals[i] = share(tile_->samples + i, kFalling, kRising); });
        each(5, kColoured, [&](int i, int own) {
            tile_->colours[2 - own][i] = follow_green(2 - own, i, tile_->diagonals, kFalling, kRising);
        });
        each(6, kGreen, [&](int i, int) {
            for (const int colour : {kR, kB})
                tile_->colours[colour][i] = follow_green(colour, i, tile_->columns, kDown, kRight);
        });
        store(rgb);
    }

private:
    enum Places { kAll, kColoured, kGreen };

    // Calls body(index, own colour) `margin` pixels inside the tile, which begins on an even row and column.
    template <class Body> void each(int margin, Places places, Body&& body) const {
        for (int y = margin; y < height_ - margin; ++y) {
            const int first = places == kAll        ? margin
                              : places == kColoured ? mosaic_.first_coloured(margin, y)
                                                    : mosaic_.first_green(margin, y);
            const int own = mosaic_.colour(first, y);
            for (int x = first; x < width_ - margin; x += places == kAll ? 1 : 2) body(y * kTile + x, own);
        }
    }

    void load() {
        for (int y = 0; y < height_; ++y) {
            const std::uint16_t* row = mosaic_.row(top_ + y) + left_;
            for (int x = 0; x < width_; ++x)
                tile_->colours[mosaic_.colour(x, y)][y * kTile + x] = tile_->samples[y * kTile + x] = row[x];
        }
    }

    static float smoothed(const float* p) {
        return p[0] + 0.5f * (p[-kDown] + p[kDown] + p[-kRight] + p[kRight]) +
               0.25f * (p[-kFalling] + p[-kRising] + p[kRising] + p[kFalling]);
    }

    Side green_beside(int i, int d) const {
        const float* p = tile_->samples + i;
        const float* smooth = tile_->smooth + i;
        return {kLeastChange + std::abs(p[d] - p[-d]) + std::abs(p[0] - p[2 * d]) + std::abs(p[d] - p[3 * d]) +
                    std::abs(p[2 * d] - p[4 * d]),
                p[d] * 2 * smooth[0] / (kLeastChange + smooth[0] + smooth[2 * d])};
    }

    float green(int i) const {
        const float vertical = between(green_beside(i, -kDown), green_beside(i, kDown));
        const float horizontal = between(green_beside(i, -kRight), green_beside(i, kRight));
        return vertical + decide(tile_->columns + i) * (horizontal - vertical);
    }

    // How much the colour exceeds green toward one side.
    Side excess_beside(int colour, int i, int d) const {
        const float* c = tile_->colours[colour] + i;
        const float* g = tile_->colours[kG] + i;
        return {kLeastChange + std::abs(g[0] - g[2 * d]) + std::abs(c[d] - c[-d]) + std::abs(c[d] - c[3 * d]),
                c[d] - g[d]};
    }

    // `shares` tells how much of the detail lies along `first`: that much comes from the other direction.
    float follow_green(int colour, int i, const Plane& shares, int first, int second) const {
        const float a = between(excess_beside(colour, i, -first), excess_beside(colour, i, first));
        const float b = between(excess_beside(colour, i, -second), excess_beside(colour, i, second));
        return tile_->colours[kG][i] + a + decide(shares + i) * (b - a);
    }

    void store(cv::Mat& rgb) const {
        each(kMargin, kAll, [&](int i, int) {
            auto& pixel = rgb.at<cv::Vec3w>(top_ + i / kTile, left_ + i % kTile);
            for (int colour = 0; colour < 3; ++colour)
                pixel[colour] = round_half_away<std::uint16_t>(tile_->colours[colour][i]);
        });
    }

    const Mosaic& mosaic_;
    int left_, top_, width_, height_;
    std::unique_ptr<Tile> tile_;
};

} // namespace

void RCD_Demosaic(const Mosaic& mosaic, cv::Mat& rgb) {
    const int across = (mosaic.width() + kOwned - 1) / kOwned, down = (mosaic.height() + kOwned - 1) / kOwned;
    parallel_each(across * down,
                  [&](int tile) { TileFilter(mosaic, tile % across * kOwned, tile / across * kOwned).run(rgb); });
    border_interpolate(mosaic, kMargin, Mean::kTruncated, rgb);
}

} // namespace nyxe::raw
