// What a frame shows, roughly, and whether another one shows the same.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Light in some 32 by 24 blocks.
struct Sight {
    // With `share` of the frame's light alone.
    explicit Sight(const _tag_RAWImage& frame, float share = 1);

    static constexpr float kDark = 0.002f; // of white: less light says little
    cv::Mat light;                         // of white
    cv::Mat stops;                         // the same as a logarithm
    cv::Mat outline;                       // what is brighter and what darker than its surroundings
    float contrast;
};

struct Match {
    float likeness = 0; // 1 when the frames show the same, 0 when they have nothing in common
    cv::Point moved;    // where the other frame shows what the first block of the own one does
};

Match match(const Sight& own, const Sight& other);

// Of light as a share of white, of which less than `dark` says little.
cv::Mat logarithm(const cv::Mat& light, float dark);

std::vector<float> values_of(const cv::Mat& image);

} // namespace nyxe
