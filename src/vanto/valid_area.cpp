/*
 * Intersects the rectangles that the frames' camera motions leave, counted in Bayer cells, and
 * returns the result in samples.
 */
#include "vanto/valid_area.h"

#include <algorithm>

#include "registration/valid_rectangle.h"

namespace nyxe::vanto {

__tag_rect find_valid_area(const Motions& motions, cv::Size cells) {
    __tag_rect all = {0, 0, cells.width, cells.height};
    for (const registration::PictureMotion& motion : motions) {
        const __tag_rect area = get_warp_croprect(motion.camera, cells);
        all = {std::max(all.left, area.left), std::max(all.top, area.top), std::min(all.right, area.right),
               std::min(all.bottom, area.bottom)};
    }
    // Where the frames share nothing, left may exceed right; the larger of both then makes the
    // rectangle empty, not negative.
    return {2 * all.left, 2 * all.top, 2 * std::max(all.left, all.right), 2 * std::max(all.top, all.bottom)};
}

} // namespace nyxe::vanto
