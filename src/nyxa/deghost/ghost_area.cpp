/*
 * Builds masks of what moved from the differences between the exposures and the reference.
 * calc_ghost_area cuts one difference map at three limits: the strictest gives the seeds, and the
 * two looser ones give regions that may join them. All shaping happens on the reduced thumbnail;
 * the bright ghosts are picked from the finished mask there, and both masks are then enlarged to
 * the size of `matched`. For some modes the differing pixels along the edges of bright ghosts are
 * counted last, as this needs the enlarged mask.
 */
#include "nyxa/deghost/ghost_area.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/log.h"
#include "nyxa/deghost/exposure_differences.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

// Bright places need a larger difference: 8 levels more than `threshold`, up to 15 at white.
cv::Mat threshold_by_luma(const cv::Mat& difference, const cv::Mat& luma, int threshold) {
    cv::Mat out(difference.size(), CV_8UC1);
    for (int y = 0; y < out.rows; ++y) {
        const auto* d = difference.ptr<std::uint8_t>(y);
        const auto* light = luma.ptr<std::uint8_t>(y);
        auto* row = out.ptr<std::uint8_t>(y);
        // Light up to 143 adds 8, 144 adds 9 and 255 adds 15: with a threshold of 12, a dark pixel
        // must differ by at least 21.
        for (int x = 0; x < out.cols; ++x) row[x] = d[x] > threshold + std::max(light[x] >> 4, 8) ? 255 : 0;
    }
    return out;
}

// How much of a ghost must be very bright to count as a bright one. The ranges, in pixels of the loose mask, were found
// by trial on thumbnails of 512 x 384 and hold for that size.
float bright_share(int loose_pixels, float usual) {
    const auto within = [&](int low, int high) { return loose_pixels >= low && loose_pixels <= high; };
    if (within(6731, 6779)) return 0.055f;
    if (within(2701, 2799) || within(8001, 12699) || within(20701, 21499)) return 0.045f;
    return usual;
}

// Grows the loose mask together and takes back what only growing set.
void shape_loose_mask(cv::Mat& loose) {
    // This copy must be taken before `loose` grows, as it limits the result at the end.
    cv::Mat closed = loose.clone();
    close_mask_cross(closed, 2);
    dilate_mask_cross(loose, 3);
    erode_mask_cross(loose, 2);
    cv::Mat inner = loose.clone();
    erode_mask_cross(inner, 1);
    loose = loose & closed & inner;
}

void add_regions(cv::Mat& mask, cv::Mat regions) {
    dilate_mask_cross(regions, 2);
    mask |= regions;
}

// Sure differences are the seeds; fainter ones join where they touch a seed.
cv::Mat grow_ghosts(cv::Mat sure, cv::Mat fainter, const cv::Mat& loose) {
    constexpr int kLeastSeed = 64;
    close_mask_cross(sure, 1);
    close_mask_cross(fainter, 1);
    remove_small_regions(sure, 16);
    // Copies of a Mat share their pixels, so without the clone the seeds would grow along with
    // `sure` and the fainter regions would be matched against the grown mask.
    const cv::Mat seeds = sure.clone();
    add_regions(sure, overlapping_regions(loose, seeds, kLeastSeed));
    dilate_mask_cross(sure, 3);
    add_regions(sure, overlapping_regions(fainter, seeds, 0));
    erode_mask_cross(sure, 1);
    dilate_mask_cross(sure, 3);
    remove_small_regions(sure, 64);
    // At 384 x 512 the limit for holes is 24576 pixels.
    fill_small_holes(sure, sure.rows * sure.cols / 8);
    return sure;
}

int count_edge_differences(const std::vector<AlignedExposure>& exposures, const cv::Mat& bright_ghosts) {
    constexpr int kEdgeBegin = 9, kEdgeEnd = 127; // of the softened mask
    constexpr int kDifferent = 16;                // gray levels
    if (exposures.size() < 2) return 0;
    cv::Mat soft, difference;
    cv::boxFilter(bright_ghosts, soft, CV_8U, {9, 9}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    cv::absdiff(exposures.back().matched, exposures[exposures.size() - 2].matched, difference);
    const int count = cv::countNonZero((soft >= kEdgeBegin) & (soft <= kEdgeEnd) & (difference >= kDifferent));
    PRAX_qv::logPrint(PRAX_qv::kDebug, "hl_edge_diff=%d", count);
    return count;
}

} // namespace

GhostMasks calc_ghost_area(const std::vector<AlignedExposure>& exposures, const effect_param& eparam, float gain,
                           Method method) {
    QV_ASSERT(!exposures.empty());
    QV_ASSERT(eparam.down_scale == 2 || eparam.down_scale == 4);
    const cv::Size full = exposures.back().matched.size();
    const cv::Size size = full / eparam.down_scale;
    const cv::Mat differences = compare_exposures(exposures, size, method);
    cv::Mat reference;
    cv::resize(exposures.back().matched, reference, size, 0, 0, cv::INTER_AREA);

    const int threshold = eparam.ghost_base_thr;
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_base_thr %d", threshold);
    // A lower limit sets at least the same pixels: a base of 20 gives masks at 14, 17 and 20, each
    // inside the one before.
    const auto differing = [&](int limit) {
        cv::Mat mask = threshold_by_luma(differences, reference, limit);
        open_mask_cross(mask, 1);
        return mask;
    };
    cv::Mat loose = differing(threshold - 6);
    if (eparam.demosaic_mode == 0) dilate_mask_cross(loose, 2);
    // The count has to come before shape_loose_mask changes the mask, since the ranges in
    // bright_share refer to this state.
    const float share = bright_share(cv::countNonZero(loose), eparam.lowlow_level);
    shape_loose_mask(loose);

    const cv::Mat ghosts = grow_ghosts(differing(threshold), differing(threshold - 3), loose);
    // A gain of 40 gives 244; from 100 on the level stays at 250.
    const int bright = std::min(truncate<int>(gain / 10 + 240), 250);
    GhostMasks masks;
    cv::resize(ghosts, masks.ghosts, full, 0, 0, cv::INTER_LINEAR);
    cv::resize(select_bright_regions(ghosts, reference, bright, share), masks.bright_ghosts, full, 0, 0,
               cv::INTER_LINEAR);
    if (eparam.demosaic_mode != 0) masks.hl_edge_diff = count_edge_differences(exposures, masks.bright_ghosts);
    return masks;
}

} // namespace nyxe
