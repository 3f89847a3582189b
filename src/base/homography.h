// The perspective map between two images of one scene.
#pragma once

#include <array>

#include <opencv2/core/types.hpp>

namespace nyxe {

// Row by row. It maps positions in the reference to those in the other image, so that warping reads the other image
// through it. Entry 8 is 0 when no map is known.
using Homography = std::array<double, 9>;
constexpr Homography kIdentity = {1, 0, 0, 0, 1, 0, 0, 0, 1};

inline cv::Point2d map_point(const Homography& h, cv::Point2d p) {
    const double w = h[6] * p.x + h[7] * p.y + h[8];
    return {(h[0] * p.x + h[1] * p.y + h[2]) / w, (h[3] * p.x + h[4] * p.y + h[5]) / w};
}

} // namespace nyxe
