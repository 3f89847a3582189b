// Merges up to the very edge of lights, letters and people. One strong edge or someone's arm makes all of a patch look
// as if it had moved, since patches are laid on each other to whole cells only. So its quarters are judged one by one,
// and what is flat in them without the edges.
#pragma once

#include <array>
#include <vector>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "burst/patch_trust.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

// How much patches usually differ.
struct UsualDifferences {
    UsualSize luminance;
    std::array<UsualSize, 4> colours; // by position in the Bayer cell
};

constexpr int kFlat = 64;

// How flat the reference is around each cell: kFlat where a shift by a part of a cell changes no more than noise does,
// 0 at strong edges. Only found in patches that are not trusted as a whole. CV_8UC1.
cv::Mat flat_cells(const cv::Mat& luminance, const NoiseModel& noise, const UsualSize& usual,
                   const std::vector<Candidate>& candidates);

// Judges the quarters of patches that are not trusted as a whole, and their flat cells.
void weigh_quarters(const cv::Mat& luminance, View<const std::int16_t> reference, const cv::Mat& flat,
                    const NoiseModel& noise, const UsualDifferences& usual, std::vector<Candidate>& candidates);

} // namespace nyxe::burst
