// Cleaning of masks: 8-bit images whose pixels are 0 or 255. A region is a group of set pixels that touch, be it at a
// corner.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// The share of the mask that is set; 0 when there is none.
float share_set(const cv::Mat& mask);

// Each pass removes the set pixels that have an unset one beside, above or below them.
void erode_mask_cross(cv::Mat& mask, int passes);

// Each pass sets the pixels that have a set one beside, above or below them.
void dilate_mask_cross(cv::Mat& mask, int passes);

// Clears what so many passes would erode away, and leaves the rest at its size.
void open_mask_cross(cv::Mat& mask, int passes);

// Fills the gaps that so many passes of growing would close, and leaves the rest at its size.
void close_mask_cross(cv::Mat& mask, int passes);

// Clears the regions of fewer than `min_area` pixels.
void remove_small_regions(cv::Mat& mask, int min_area);

// Fills the holes, and the bays at the image's border, of at most `max_area` pixels.
void fill_small_holes(cv::Mat& mask, int max_area);

// The regions of `candidates` that overlap a region of `seeds` of at least `min_seed_area` pixels.
cv::Mat overlapping_regions(const cv::Mat& candidates, const cv::Mat& seeds, int min_seed_area);

// The regions that hold enough pixels of `luma` above `threshold`: more than the share `ratio` of the region's box, and
// more than a quarter of the black ones.
cv::Mat select_bright_regions(const cv::Mat& mask, const cv::Mat& luma, int threshold, float ratio);

} // namespace nyxe
