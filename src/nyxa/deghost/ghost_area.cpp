#include "nyxa/deghost/ghost_area.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/log.h"
#include "nyxa/deghost/masks.h"
#include "nyxa/deghost/windows.h"
#include "registration/align.h"

namespace nyxe {

namespace {

constexpr float kDarkestUsed = -3.5f; // stops; darker exposures are too noisy to compare

void open(cv::Mat& mask, int passes) {
    erode_mask_cross(mask, passes);
    dilate_mask_cross(mask, passes);
}

void close(cv::Mat& mask, int passes) {
    dilate_mask_cross(mask, passes);
    erode_mask_cross(mask, passes);
}

// The part of a picture of this size that the exposure shows, without its `rim` of so many pixels.
cv::Rect covered_part(const AlignedExposure& exposure, cv::Size size, int rim) {
    const int scale = exposure.matched.cols / size.width;
    const __tag_rect& covered = exposure.covered;
    return cv::Rect(cv::Point(covered.left / scale + rim, covered.top / scale + rim),
                    cv::Point(covered.right / scale - rim, covered.bottom / scale - rim)) &
           cv::Rect({0, 0}, size);
}

// Reference less exposure (CV_16SC1), 0 where the exposure holds nothing.
cv::Mat masked_difference(const AlignedExposure& exposure, const cv::Mat& reference) {
    cv::Mat difference = cv::Mat::zeros(reference.size(), CV_16SC1);
    const cv::Rect inner = covered_part(exposure, reference.size(), 1);
    for (int y = inner.y; y < inner.br().y; ++y) {
        const auto* dark = exposure.matched.ptr<std::uint8_t>(y);
        const auto* light = reference.ptr<std::uint8_t>(y);
        auto* out = difference.ptr<std::int16_t>(y);
        for (int x = inner.x; x < inner.br().x; ++x)
            out[x] = static_cast<std::int16_t>(dark[x] != 0 ? light[x] - dark[x] : 0);
    }
    return difference;
}

// Noise spreads the gray levels of a dark exposure. Matched with the reference all the same, its bright places come out
// too dark and its dark ones too bright: takes that out of their reduced difference.
void even_out(const AlignedExposure& exposure, const cv::Mat& reference, cv::Mat& difference) {
    constexpr int kCalm = 7; // pixels over which noise cancels out
    const cv::Rect covered = covered_part(exposure, difference.size(), 1);
    if (covered.empty()) return;
    const auto calm = [&](const cv::Mat& thumbnail) {
        cv::Mat reduced, smooth;
        cv::resize(thumbnail, reduced, difference.size(), 0, 0, cv::INTER_AREA);
        cv::blur(reduced(covered), smooth, {kCalm, kCalm});
        return smooth;
    };
    const cv::Mat uneven = calm(exposure.matched);
    cv::Mat even = uneven.clone(), error;
    calcHistMatchLut(even, calm(reference));
    cv::subtract(even, uneven, error, cv::noArray(), CV_16S);
    cv::subtract(difference(covered), error, difference(covered));
}

// Half of the differences are at most this large, in either direction.
int median_amount(const cv::Mat& difference) {
    int counts[256] = {};
    for (int y = 0; y < difference.rows; ++y) {
        const auto* row = difference.ptr<std::int16_t>(y);
        for (int x = 0; x < difference.cols; ++x) ++counts[std::min(std::abs(row[x]), 255)];
    }
    int median = 0;
    for (int below = counts[0]; 2 * below < difference.rows * difference.cols; below += counts[median]) ++median;
    return median;
}

// The deviation of a difference's noise, part by part (CV_8UC1). What moved has too few edges to count.
cv::Mat measure_noise(const cv::Mat& difference) {
    constexpr int kPart = 16;
    cv::Mat steps; // from pixel to pixel: their median is 0.95 deviations
    cv::subtract(difference.colRange(1, difference.cols), difference.colRange(0, difference.cols - 1), steps);
    cv::Mat parts(std::max(difference.rows / kPart, 1), std::max(difference.cols / kPart, 1), CV_8UC1);
    for (int y = 0; y < parts.rows; ++y)
        for (int x = 0; x < parts.cols; ++x) {
            const cv::Rect part = cv::Rect(x * kPart, y * kPart, kPart, kPart) & cv::Rect({0, 0}, steps.size());
            parts.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(median_amount(steps(part)));
        }
    cv::Mat noise;
    cv::resize(parts, noise, difference.size(), 0, 0, cv::INTER_LINEAR);
    return noise;
}

// What noise does not explain once the differences around a pixel are averaged: dark clothes in front of a dark street.
cv::Mat faint_difference(const cv::Mat& difference) {
    constexpr double kLeast = 2.5;      // gray levels
    constexpr double kNoiseShare = 1.4; // of the median difference
    constexpr double kClear = 3;        // times that somewhere in the region, or it is noise after all
    constexpr int kLeastClear = 32;     // pixels
    cv::Mat smooth;
    cv::boxFilter(difference, smooth, CV_32F, {5, 5});
    smooth = cv::abs(smooth);
    const double limit = std::max(kLeast, kNoiseShare * median_amount(difference));
    cv::Mat mask = smooth > limit;
    cv::Mat clear = smooth > kClear * limit;
    open(mask, 1);
    open(clear, 1);
    close(mask, 2);
    return overlapping_regions(mask, clear, kLeastClear);
}

struct Differences {
    cv::Mat largest; // of any exposure from the reference, in gray levels
    cv::Mat faint;   // a mask
};

Differences compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size) {
    // Deviations of the noise. Dark places are also off by some: their noise ends at black.
    constexpr double kCertain = 4;
    const cv::Mat& reference = exposures.back().matched;
    Differences result{cv::Mat::zeros(size, CV_8UC1), cv::Mat::zeros(size, CV_8UC1)};
    for (const AlignedExposure& exposure : exposures) {
        if (exposure.ev < kDarkestUsed || &exposure == &exposures.back()) continue;
        cv::Mat amount, reduced;
        cv::resize(masked_difference(exposure, reference), reduced, size, 0, 0, cv::INTER_AREA); // noise cancels out
        even_out(exposure, reference, reduced);
        cv::convertScaleAbs(reduced, amount);
        amount.setTo(0, amount < cv::Mat(kCertain * measure_noise(reduced)));
        result.largest = cv::max(result.largest, amount);
        result.faint |= faint_difference(reduced);
    }
    return result;
}

// Lights of the reference that a very dark exposure, which shows little else, does not have there: the whole of each.
cv::Mat moved_lights(const std::vector<AlignedExposure>& exposures, cv::Size size) {
    constexpr int kLight = 235;
    constexpr int kGone = 160;
    constexpr int kLeastSeed = 4; // pixels
    const cv::Mat& reference = exposures.back().matched;
    cv::Mat gone = cv::Mat::zeros(reference.size(), CV_8UC1);
    for (const AlignedExposure& exposure : exposures) {
        if (exposure.ev >= kDarkestUsed) continue;
        const cv::Rect covered = covered_part(exposure, reference.size(), 0);
        cv::Mat inside = gone(covered);
        inside |= (reference(covered) > kLight) & (exposure.matched(covered) < kGone);
    }
    open(gone, 1); // edges differ a little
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
    open(covered, 2); // edges differ a little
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
    close(closed, 2);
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
    close(sure, 1);
    close(fainter, 1);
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
    close(ghosts, 12);            // what moves, moves as a whole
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
        open(mask, 1);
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
