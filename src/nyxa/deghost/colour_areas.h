// Places that a fusion after demosaicing treats apart.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/deghost/aligned_bracket.h"

namespace nyxe {

// Where blue outshines red and green: 0..255, of the size of the BGR thumbnail.
cv::Mat find_blue(const cv::Mat& thumb);

struct ColourAreas {
    cv::Mat red;             // calc_red_area, thumbnail size
    cv::Mat bright_ghosts;   // 0..255 with soft edges, at the frame's size
    int differing_edges = 0; // pixels on the edges of bright ghosts that differ between the two brightest exposures
};

// `darker` are the aligned frames below the reference.
ColourAreas mark_colour_areas(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, int bayer, int bits);

} // namespace nyxe
