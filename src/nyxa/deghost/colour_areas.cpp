/*
 * Prepares maps of places by colour and ghosts. mark_colour_areas turns each darker frame into a
 * BGR thumbnail, hands these with the reference's to calc_red_area, and adds the softened bright
 * ghosts and a count of differing edge pixels. find_blue works on a single thumbnail and shares
 * nothing with the rest.
 */
#include "nyxa/deghost/colour_areas.h"

#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "nyxa/deghost/bright_ghosts.h"
#include "nyxa/deghost/red_area.h"
#include "raw/thumbnail.h"

namespace nyxe {

namespace {

int count_differing_edges(const AlignedBracket& bracket) {
    cv::Mat soft, difference;
    cv::boxFilter(bracket.masks.bright_ghosts, soft, CV_8U, {9, 9});
    cv::absdiff(bracket.reference().matched, bracket.below_reference().matched, difference);
    // In a hard-edged mask, 9 to 127 means that 3 to 40 of the 81 pixels around are set.
    return cv::countNonZero((soft >= 9) & (soft <= 127) & (difference >= 16));
}

} // namespace

cv::Mat find_blue(const cv::Mat& thumb) {
    cv::Mat mask(thumb.size(), CV_8UC1);
    parallel_rows(thumb.rows, thumb.cols, [&](int y) {
        const auto* bgr = thumb.ptr<cv::Vec3b>(y);
        auto* out = mask.ptr<std::uint8_t>(y);
        for (int x = 0; x < thumb.cols; ++x) {
            const int excess = 2 * bgr[x][0] - bgr[x][1] - bgr[x][2];
            // Blue 100, green 80 and red 90 give an excess of 30 and 150 here; negative ones
            // saturate to 0.
            out[x] = cv::saturate_cast<std::uint8_t>(5 * excess);
        }
    });
    cv::boxFilter(mask, mask, CV_8U, {3, 3});
    return mask;
}

ColourAreas mark_colour_areas(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, int bayer, int bits) {
    ThumbnailLook look;
    look.bits = bits;
    std::vector<cv::Mat> colours;
    for (const cv::Mat& frame : darker) {
        cv::Mat scaled(bracket.reference().colours.size(), CV_8UC3);
        colours.emplace_back(scaled.size(), CV_8UC3);
        split_raw_bgr_down4(frame, scaled, colours.back(), bayer, look);
    }
    // The reference goes last, which keeps the order from dark to bright.
    colours.push_back(bracket.reference().colours);
    return {calc_red_area(colours, bracket.exposures[0].covered, bracket.masks.bright_ghosts),
            soft_mask(bracket.masks.bright_ghosts, darker[0].size()), count_differing_edges(bracket)};
}

} // namespace nyxe
