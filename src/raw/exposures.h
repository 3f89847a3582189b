// Orders the frames of a capture by exposure and finds the groups of equal ones.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Replaces every EV by the one that shutter and gains give, in stops relative to the longest exposure.
void calculateEV(std::vector<_tag_RAWImage>& frames);

// Darkest first. Equal exposures go by how close to the second-darkest one they were taken: there the hands have moved
// least between the two.
void sort_by_exposure(std::vector<_tag_RAWImage>& frames);

// What `darker` has of the light of `brightest`. Not a number, or infinite, where a frame reports no gain: then its
// samples can't tell what black is or what has clipped.
float share_of_light(const _tag_RAWImage& darker, const _tag_RAWImage& brightest);

// What a darker exposure is made of, as the brightest one tells, of whose light it has a known share: both have all of
// their black. That lies where the camera says when it is 0. The matrices hold means of the same places.
struct ShownBlack {
    ShownBlack(const cv::Mat& darker, const cv::Mat& brightest, float share)
        : light((brightest - darker) * (share / (1 - share))), black(darker - light) {}

    cv::Mat light;
    cv::Mat black;
};

// The first frame of each group of exposures.
std::vector<int> exposure_groups(const std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
