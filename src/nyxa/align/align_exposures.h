// Finds how the exposures of a capture lie on each other, and shows them all in one place, as small pictures.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "base/methods.h"
#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

constexpr int kThumbnailScale = 4; // samples of a frame for one pixel of a thumbnail, in both directions

// One exposure and its way onto the reference. All pictures are 8-bit thumbnails.
struct AlignedExposure {
    float ev = 0;         // in stops, relative to the brightest exposure
    cv::Mat colours;      // BGR, not moved
    cv::Mat gray;         // these are moved onto the reference; 0 where the exposure holds nothing
    cv::Mat brightest;    // the largest of the three channels
    cv::Mat matched;      // gray, as bright as the reference
    int avg_lum = 0;      // mean of `matched`
    int avg_lum_gray = 0; // mean of `gray`

    // In thumbnail pixels. None when the exposure could not be aligned: it stays where it is then.
    std::optional<Homography> homography;
    cv::Mat
        offset_x; // CV_32FC1: where each pixel of the reference finds itself in the exposure; empty in the reference
    cv::Mat offset_y;
    __tag_rect covered = {}; // the part of the reference that it shows
};

// `frames` holds one frame of each exposure, from the darkest to the reference. None of them is aligned when their
// pictures don't get brighter in that order. The plain method follows corners.
std::vector<AlignedExposure> get_warp_matrix(const std::vector<_tag_RAWImage>& frames, const effect_param& tuning,
                                             Method motion = Method::kBest);

// The colours, moved onto the reference.
cv::Mat move_colours(const AlignedExposure& exposure);

} // namespace nyxe
