#include "nyxa/deghost/doubts.h"

#include <algorithm>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/masks.h"

namespace nyxe {

namespace {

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
    return exposures_match(bracket) && bracket.below_reference().homography;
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
