#include "vanto/valid_area.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace nyxe::vanto {

__tag_rect find_valid_area(const Motions& motions, cv::Size cells) {
    double left = 0, top = 0, right = cells.width, bottom = cells.height;
    for (const registration::PictureMotion& motion : motions) {
        const cv::Matx33d inverse = registration::matrix_of(motion.camera).inv();
        const Homography back = registration::map_of(inverse);
        // Where the frame's own corners come to lie; they turn so little that an upright rectangle fits between them.
        const double width = cells.width, height = cells.height;
        const std::array<cv::Point2d, 4> corners = {map_point(back, {0, 0}), map_point(back, {width, 0}),
                                                    map_point(back, {0, height}), map_point(back, {width, height})};
        left = std::max({left, corners[0].x, corners[2].x});
        top = std::max({top, corners[0].y, corners[1].y});
        right = std::min({right, corners[1].x, corners[3].x});
        bottom = std::min({bottom, corners[2].y, corners[3].y});
    }
    constexpr double kRounding = 1e-6;
    const int x = static_cast<int>(std::ceil(left - kRounding)), y = static_cast<int>(std::ceil(top - kRounding));
    return {2 * x, 2 * y, 2 * std::max(static_cast<int>(right + kRounding), x),
            2 * std::max(static_cast<int>(bottom + kRounding), y)};
}

} // namespace nyxe::vanto
