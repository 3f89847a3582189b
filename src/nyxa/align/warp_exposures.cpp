/*
 * Warps the frames of all exposures but the last and finds the area that stays usable afterwards.
 * raw_warp picks one of two warps by method and hands a single scratch buffer from frame to frame,
 * so its loop has to run in order. covered_by_all works independently of it, from the coverage
 * recorded in each exposure.
 */
#include "nyxa/align/warp_exposures.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/mat.h"
#include "registration/block_warp.h"
#include "registration/raw_warp.h"

namespace nyxe {

std::vector<cv::Mat> raw_warp(const std::vector<_tag_RAWImage>& frames, const std::vector<AlignedExposure>& exposures,
                              std::vector<cv::Mat>& spares, Method method) {
    QV_ASSERT(exposures.size() >= 2);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const auto warp = method == Method::kPlain ? warp_rawimage_by_grid : resample_rawimage;
    // The buffer takes the size of the first frame and then serves every exposure, so the frames
    // must share one size.
    if (spares.empty()) spares.emplace_back(frames[0].height, frames[0].width, CV_16UC1);
    std::vector<cv::Mat> moved;
    for (std::size_t i = 0; i + 1 < exposures.size(); ++i) {
        moved.push_back(as_mat(frames[i]));
        const AlignedExposure& exposure = exposures[i];
        // Such a frame stays in its own buffer, and the spare waits for the next exposure.
        if (!exposure.homography || exposure.homography == kIdentity) continue;
        // It takes the spare buffer and leaves its own as the next one.
        warp(moved.back(), spares[0], exposure.offset_x, exposure.offset_y);
        std::swap(moved.back(), spares[0]);
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return moved;
}

__tag_rect covered_by_all(const std::vector<AlignedExposure>& exposures, __tag_rect area) {
    // The warp moves blocks, which is less exact along the borders.
    constexpr int kSides = 8;
    constexpr int kTopAndBottom = 2;
    for (const AlignedExposure& exposure : exposures) {
        const __tag_rect& covered = exposure.covered;
        // Coverage is scaled up before the margin is applied: covered.left = 0 still moves the
        // left side in to at least 8.
        area.left = std::max(area.left, kThumbnailScale * covered.left + kSides);
        area.right = std::min(area.right, kThumbnailScale * covered.right - kSides);
        area.top = std::max(area.top, kThumbnailScale * covered.top + kTopAndBottom);
        area.bottom = std::min(area.bottom, kThumbnailScale * covered.bottom - kTopAndBottom);
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "output crop_rect={%d,%d,%d,%d}", area.left, area.top, area.right, area.bottom);
    return area;
}

} // namespace nyxe
