// The perspective map between two images of one scene.
#pragma once

#include <array>

namespace nyxe {

// Row by row. It maps positions in the reference to those in the other image, so that warping reads the other image
// through it. Entry 8 is 0 when no map is known.
using Homography = std::array<double, 9>;
constexpr Homography kIdentity = {1, 0, 0, 0, 1, 0, 0, 0, 1};

} // namespace nyxe
