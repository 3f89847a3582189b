// Corner points: places with strong gradients in two directions, which can be found again in another image.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "registration/pyramid.h"

namespace nyxe::registration {

struct CornerGrid {
    int cols;
    int rows;
    int per_cell; // attempts in one cell, so that one rich detail does not take them all
    int max_points;
    int min_distance; // between points, in pixels
};

// The strongest corners of each cell of the grid. None lies near the image border.
std::vector<cv::Point2f> calcHarrisMinEigenValue3x3(const Gradients& gradients, const CornerGrid& grid);

// Twice the smaller eigenvalue of the matrix [a b; b c], to about a hundredth and without a root.
int twice_smaller_eigenvalue(int a, int b, int c);

} // namespace nyxe::registration
