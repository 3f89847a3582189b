// Coarse motion: square tiles are searched on pyramids of the luminance images, from the smallest image down, and take
// over their neighbours' motion where it fits better.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "burst/patch_grid.h"

namespace nyxe::burst {

struct TileLevel {
    int width;
    int height;
    int tile;
    int radius; // of the search, in pixels of the level
    int rows() const { return height / tile; }
    int cols() const { return width / tile; }
};

// The levels for an image of this size, the full one first. `tile` is the side of its tiles.
std::vector<TileLevel> tile_levels(int width, int height, int tile);

std::vector<cv::Mat> luminance_pyramid(const cv::Mat& luminance, std::size_t levels);

// The motion of the tiles of level 0, row by row. `rows_join` as for sweep_neighbours.
MotionField search_tiles(const std::vector<TileLevel>& levels, const std::vector<cv::Mat>& reference,
                         const std::vector<cv::Mat>& frame, bool rows_join);

} // namespace nyxe::burst
