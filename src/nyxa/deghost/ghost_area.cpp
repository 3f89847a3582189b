#include "nyxa/deghost/ghost_area.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/log.h"
#include "nyxa/deghost/exposure_differences.h"
#include "nyxa/deghost/masks.h"
#include "nyxa/deghost/windows.h"

namespace nyxe {

namespace {

// Lights of the reference that a very dark exposure, which shows little else, does not have there: the whole of each.
cv::Mat moved_lights(const std::vector<AlignedExposure>& exposures, cv::Size size) {
    constexpr int kLight = 235;
    constexpr int kGone = 160;
    constexpr int kLeastSeed = 4; // pixels
    const cv::Mat& reference = exposures.back().matched;
    cv::Mat gone = cv::Mat::zeros(reference.size(), CV_8UC1);
    for (const AlignedExposure& exposure : exposures) {
        if (exposure.ev >= kDarkestCompared) continue;
        const cv::Rect covered = covered_part(exposure, reference.size(), 0);
        cv::Mat inside = gone(covered);
        inside |= (reference(covered) > kLight) & (exposure.matched(covered) < kGone);
    }
    open_mask_cross(gone, 1); // edges differ a little
    cv::Mat lights = reference > kLight;
    cv::resize(gone, gone, size, 0, 0, cv::INTER_AREA);
    cv::resize(lights, lights, size, 0, 0, cv::INTER_AREA);
    lights = lights > 0;
    gone = gone > 127;
    remove_small_regions(gone, kLeastSeed);
    cv::Mat windows = lights.clone(); // in front of which a light moved: they are where they were
    remove_small_regions(windows, size.area() / 100);
    cv::Mat moved = overlapping_regions(lights & ~windows, gone, kLeastSeed) | gone;
    dilate_mask_cross(moved, 2);
    return moved;
}

// What is bright itself before lights that are brighter yet: the reference does not clip it in all colours, but a
// darker exposure has far more than white there.
cv::Mat covered_lights(const std::vector<AlignedExposure>& exposures, cv::Size size) {
    constexpr float kClips = 0.8f, kFarMore = 2; // shares of white
    const AlignedExposure& reference = exposures.back();
    const cv::Mat shown = ~as_bright_as_white(reference.dimmest, 0, kClips);
    cv::Mat covered = cv::Mat::zeros(shown.size(), CV_8UC1);
    for (const AlignedExposure& exposure : exposures)
        if (&exposure != &reference)
            covered |= shown & as_bright_as_white(exposure.dimmest, reference.ev - exposure.ev, kFarMore);
    open_mask_cross(covered, 2); // edges differ a little
    cv::resize(covered, covered, size, 0, 0, cv::INTER_AREA);
    covered = covered > 0;
    dilate_mask_cross(covered, 2);
    return covered;
}

// Bright places need a larger difference: 8 levels more than `threshold`, up to 15 at white.
cv::Mat threshold_by_luma(const cv::Mat& difference, const cv::Mat& luma, int threshold) {
    cv::Mat out(difference.size(), CV_8UC1);
    for (int y = 0; y < out.rows; ++y) {
        const auto* d = difference.ptr<std::uint8_t>(y);
        const auto* light = luma.ptr<std::uint8_t>(y);
        auto* row = out.ptr<std::uint8_t>(y);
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
    const cv::Mat seeds = sure.clone();
    add_regions(sure, overlapping_regions(loose, seeds, kLeastSeed));
    dilate_mask_cross(sure, 3);
    add_regions(sure, overlapping_regions(fainter, seeds, 0));
    erode_mask_cross(sure, 1);
    dilate_mask_cross(sure, 3);
    remove_small_regions(sure, 64);
    fill_small_holes(sure, sure.rows * sure.cols / 8);
    return sure;
}

// Ghosts in the dark: they matter less than those in front of lights, which need the darker exposures.
cv::Mat faint_ghosts(const cv::Mat& faint, const cv::Mat& reference) {
    constexpr int kBright = 160;
    cv::Mat lights = reference > kBright;
    dilate_mask_cross(lights, 1);
    cv::Mat ghosts = faint & ~lights;
    close_mask_cross(ghosts, 12); // what moves, moves as a whole
    dilate_mask_cross(ghosts, 3); // the mask gets soft edges
    ghosts &= ~lights;
    // All over the picture such differences are noise or another light, and would keep it from being fused.
    if (cv::countNonZero(ghosts) > ghosts.rows * ghosts.cols / 7) ghosts.setTo(0);
    return ghosts;
}

} // namespace

GhostMasks calc_ghost_area(const std::vector<AlignedExposure>& exposures, const effect_param& eparam, float gain) {
    QV_ASSERT(!exposures.empty());
    QV_ASSERT(eparam.down_scale == 2 || eparam.down_scale == 4);
    const cv::Size full = exposures.back().matched.size();
    const cv::Size size = full / eparam.down_scale;
    const Differences differences = compare_exposures(exposures, size);
    cv::Mat reference;
    cv::resize(exposures.back().matched, reference, size, 0, 0, cv::INTER_AREA);

    const int threshold = eparam.ghost_base_thr;
    PRAX_qv::logPrint(PRAX_qv::kInfo, "ghost_base_thr %d", threshold);
    const auto differing = [&](int limit) {
        cv::Mat mask = threshold_by_luma(differences.largest, reference, limit);
        open_mask_cross(mask, 1);
        return mask;
    };
    cv::Mat loose = differing(threshold - 6);
    if (eparam.demosaic_mode == 0) dilate_mask_cross(loose, 2);
    const float share = bright_share(cv::countNonZero(loose), eparam.lowlow_level);
    shape_loose_mask(loose);

    const cv::Mat ghosts = grow_ghosts(differing(threshold), differing(threshold - 3), loose) |
                           moved_lights(exposures, size) | covered_lights(exposures, size);
    const int bright = std::min(truncate<int>(gain / 10 + 240), 250);
    GhostMasks masks;
    cv::resize(ghosts | faint_ghosts(differences.faint, reference), masks.ghosts, full, 0, 0, cv::INTER_LINEAR);
    masks.moved = masks.ghosts.clone();
    cv::resize(select_bright_regions(ghosts, reference, bright, share), masks.bright_ghosts, full, 0, 0,
               cv::INTER_LINEAR);
    return masks;
}

} // namespace nyxe
