// Corner points: places with strong gradients in two directions, which can be found again in another image.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "registration/pyramid.h"

namespace nyxe::registration {

struct CornerGrid {
    int cols;
    int rows;
    int per_cell; // most points in one cell, so that one rich detail does not take them all
    int max_points;
    int min_distance; // between points, in pixels
};

// The strongest corners, spread over the cells of the grid; strongest first. None lies near the image border.
std::vector<cv::Point> calcHarrisMinEigenValue3x3(const Gradients& gradients, const CornerGrid& grid);

} // namespace nyxe::registration
