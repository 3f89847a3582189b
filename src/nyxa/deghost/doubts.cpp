#include "nyxa/deghost/doubts.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

constexpr int kClipped = 250; // in thumbnails

// The share of the reference's clipped lights that a darker exposure contradicts, beside what has moved: it shows
// darkness there, or lights where the reference has none.
float misplaced_lights(const AlignedBracket& bracket, const AlignedExposure& darker) {
    const AlignedExposure& reference = bracket.reference();
    const float to_reference = std::exp2(reference.ev - darker.ev);
    cv::Mat most, least; // around each place: the exposures never lie on each other to the pixel
    cv::dilate(darker.brightest, most, {});
    cv::erode(darker.brightest, least, {});
    int lights = 0, misplaced = 0;
    for (int y = 0; y < reference.brightest.rows; ++y) {
        const auto* bright = reference.brightest.ptr<std::uint8_t>(y);
        const auto *brighter = most.ptr<std::uint8_t>(y), *dimmer = least.ptr<std::uint8_t>(y);
        const auto* moved = bracket.masks.ghosts.ptr<std::uint8_t>(y);
        for (int x = 0; x < reference.brightest.cols; ++x) {
            if (moved[x] != 0) continue;
            const bool lit = bright[x] >= kClipped;
            lights += lit;
            misplaced += lit ? to_reference * light_of(brighter[x]) < 0.5f : to_reference * light_of(dimmer[x]) > 2;
        }
    }
    return static_cast<float>(misplaced) / static_cast<float>(std::max(lights, 1));
}

// The share of the picture in which the merged frame shows something else than the frame that it stands on.
float different_parts(const _tag_RAWImage& reference, const _tag_RAWImage& merged, cv::Size thumbnail) {
    constexpr int kPart = 8;            // thumbnail pixels across, over which noise cancels out
    constexpr float kDifferent = 0.25f; // of the brighter one's light
    constexpr float kBlack = 64;        // of 4095: less light tells nothing
    const auto light = [&](const _tag_RAWImage& frame) {
        cv::Mat parts;
        cv::resize(downsample4_G(as_mat(frame), thumbnail, frame.bayer, frame.depth), parts, thumbnail / kPart, 0, 0,
                   cv::INTER_AREA);
        parts.convertTo(parts, CV_32F);
        return parts;
    };
    const cv::Mat single = cv::min(light(reference) * std::max(merged.adrc_gain, 1.0f), 4095), found = light(merged);
    const cv::Mat difference = cv::abs(single - found) - kDifferent * cv::max(single, found);
    return static_cast<float>(cv::countNonZero(difference > kBlack)) / static_cast<float>(difference.total());
}

} // namespace

bool exposures_match(const AlignedBracket& bracket) {
    constexpr int kMostDifference = 16; // gray levels
    return std::abs(bracket.reference().avg_lum - bracket.below_reference().avg_lum) < kMostDifference;
}

bool darker_in_place(const AlignedBracket& bracket) {
    constexpr float kMostMisplaced = 0.1f;
    const AlignedExposure& darker = bracket.below_reference();
    return exposures_match(bracket) && darker.homography && misplaced_lights(bracket, darker) < kMostMisplaced;
}

bool merge_in_doubt(const AlignedBracket& bracket, const _tag_RAWImage& reference, const _tag_RAWImage& merged) {
    constexpr float kMostGhosts = 0.5f;
    constexpr float kMostParts = 0.02f;
    if (share_set(bracket.masks.ghosts) <= kMostGhosts) return false;
    const float different = different_parts(reference, merged, bracket.reference().gray.size());
    PRAX_qv::logPrint(PRAX_qv::kInfo, "nearly everything moved: the merged frame differs from its reference in %.1f %%",
                      100 * different);
    return different > kMostParts;
}

} // namespace nyxe
