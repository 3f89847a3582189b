// Orders the frames of a capture by exposure and finds the groups of equal ones.
#pragma once

#include <vector>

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

// The first frame of each group of exposures.
std::vector<int> exposure_groups(const std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
