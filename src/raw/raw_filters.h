// Filters on a Bayer frame (16-bit, in place) that compare a sample with the mean of its neighbourhood: differences up
// to a threshold vanish, larger ones shrink by it. `work` is scratch of the frame's size; it ends as a copy of the
// frame before the filter.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

enum class GreenNeighbours {
    kNarrow = 0, // the four diagonal ones and, with half the weight, the sample itself
    kWide = 1    // the four diagonal ones and the four at a distance of two, without the sample
};

// Masks say where a filter works. This gives one soft edges, `side` pixels wide, and enlarges it to `size`.
cv::Mat soften_mask(const cv::Mat& mask, int side, cv::Size size);

// Green-imbalance correction: brings the greens of red and blue rows together, whose difference would show as a maze.
void raw_GIC(cv::Mat& frame, cv::Mat& work, int threshold, int bits, int bayer, GreenNeighbours neighbours);

// Only where the mask is not 0. It is CV_8UC1 and has the frame's size or half of it on both sides.
void raw_GIC(cv::Mat& frame, cv::Mat& work, const cv::Mat& mask, int bits, int bayer);

// A quick denoiser for all colours. Its threshold is `strength` times the local mean: bright areas are noisier.
void fastRawDenoise(cv::Mat& frame, cv::Mat& work, float strength, int bits, int bayer);

} // namespace nyxe
