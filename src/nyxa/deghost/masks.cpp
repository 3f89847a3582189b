/*
 * Cleans masks of 0 and 255 in two ways: by growing and shrinking them with a small cross, and by
 * judging whole regions. For the second, the mask is labelled, the verdict on a region goes into a
 * table at its number, and the table is painted back over the labels. These have memory of their
 * own, so the mask they come from can be overwritten. Entry 0, the unset pixels, has to stay 0.
 */
#include "nyxa/deghost/masks.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

namespace nyxe {

namespace {

// The regions of a mask. Number 0 is everything that is not set.
struct Regions {
    cv::Mat numbers; // CV_32SC1
    cv::Mat stats;
    // Includes number 0, so a mask with nothing set gives 1, tables need `count` entries and loops
    // over regions start at 1.
    int count;

    explicit Regions(const cv::Mat& mask, int connectivity = 8) {
        cv::Mat centroids;
        count = cv::connectedComponentsWithStats(mask, numbers, stats, centroids, connectivity, CV_32S);
    }
    int area(int region) const { return stats.at<int>(region, cv::CC_STAT_AREA); }
    int box_area(int region) const {
        return stats.at<int>(region, cv::CC_STAT_WIDTH) * stats.at<int>(region, cv::CC_STAT_HEIGHT);
    }
};

// Gives each pixel the value of its region.
void paint(const Regions& regions, const std::vector<std::uint8_t>& values, cv::Mat& mask) {
    mask.create(regions.numbers.size(), CV_8UC1);
    for (int y = 0; y < mask.rows; ++y) {
        const int* number = regions.numbers.ptr<int>(y);
        auto* out = mask.ptr<std::uint8_t>(y);
        for (int x = 0; x < mask.cols; ++x) out[x] = values[static_cast<std::size_t>(number[x])];
    }
}

// Paints 255 on the regions that pass the test and 0 on everything else.
template <class Test> void keep(const Regions& regions, cv::Mat& mask, Test&& test) {
    std::vector<std::uint8_t> values(static_cast<std::size_t>(regions.count));
    for (int region = 1; region < regions.count; ++region)
        values[static_cast<std::size_t>(region)] = test(region) ? 255 : 0;
    paint(regions, values, mask);
}

// Repeated passes grow a diamond, not a square: two passes around a single pixel set 13 pixels.
cv::Mat cross() { return cv::getStructuringElement(cv::MORPH_CROSS, {3, 3}); }

} // namespace

float share_set(const cv::Mat& mask) {
    return mask.empty() ? 0 : static_cast<float>(cv::countNonZero(mask)) / static_cast<float>(mask.total());
}

void erode_mask_cross(cv::Mat& mask, int passes) { cv::erode(mask, mask, cross(), {-1, -1}, passes); }

void dilate_mask_cross(cv::Mat& mask, int passes) { cv::dilate(mask, mask, cross(), {-1, -1}, passes); }

void open_mask_cross(cv::Mat& mask, int passes) {
    erode_mask_cross(mask, passes);
    dilate_mask_cross(mask, passes);
}

void close_mask_cross(cv::Mat& mask, int passes) {
    dilate_mask_cross(mask, passes);
    erode_mask_cross(mask, passes);
}

void remove_small_regions(cv::Mat& mask, int min_area) {
    const Regions regions(mask);
    keep(regions, mask, [&](int region) { return regions.area(region) >= min_area; });
}

void fill_small_holes(cv::Mat& mask, int max_area) {
    // Set pixels join at corners, so holes may not, or they would leak out through a diagonal
    // line. `keep` leaves 255 on the large holes alone, and the inversion then sets all the rest:
    // with `max_area` 5, a hole of 5 pixels is filled and one of 6 stays.
    const Regions holes(mask == 0, 4);
    keep(holes, mask, [&](int hole) { return holes.area(hole) > max_area; });
    cv::bitwise_not(mask, mask);
}

cv::Mat overlapping_regions(const cv::Mat& candidates, const cv::Mat& seeds, int min_seed_area) {
    const Regions regions(candidates);
    // A copy, since the removal works in place and `seeds` belongs to the caller.
    cv::Mat large = seeds.clone();
    remove_small_regions(large, min_seed_area);
    std::vector<std::uint8_t> touched(static_cast<std::size_t>(regions.count));
    for (int y = 0; y < large.rows; ++y) {
        const auto* seed = large.ptr<std::uint8_t>(y);
        const int* number = regions.numbers.ptr<int>(y);
        for (int x = 0; x < large.cols; ++x) touched[static_cast<std::size_t>(number[x])] |= seed[x];
    }
    // Seeds outside the candidates have marked number 0; left so, the whole background would be
    // painted.
    touched[0] = 0;
    cv::Mat result;
    paint(regions, touched, result);
    return result;
}

cv::Mat select_bright_regions(const cv::Mat& mask, const cv::Mat& luma, int threshold, float ratio) {
    constexpr int kLeastBright = 13;
    constexpr int kBlack = 8;
    const Regions regions(mask);
    std::vector<int> bright(static_cast<std::size_t>(regions.count));
    std::vector<int> black(static_cast<std::size_t>(regions.count));
    for (int y = 0; y < luma.rows; ++y) {
        const auto* light = luma.ptr<std::uint8_t>(y);
        const int* number = regions.numbers.ptr<int>(y);
        for (int x = 0; x < luma.cols; ++x) {
            bright[static_cast<std::size_t>(number[x])] += light[x] > threshold;
            black[static_cast<std::size_t>(number[x])] += light[x] < kBlack;
        }
    }
    cv::Mat selected;
    keep(regions, selected, [&](int region) {
        const int count = bright[static_cast<std::size_t>(region)];
        const float share = static_cast<float>(count) / static_cast<float>(regions.box_area(region) + 1);
        // In a box of 10 x 10 pixels, 20 bright ones give 20 / 101, about 0.198: enough for a
        // `ratio` of 0.15, as long as at most 79 are black. With 80 black ones the region is
        // dropped.
        return count >= kLeastBright && share > ratio && 4 * count > black[static_cast<std::size_t>(region)];
    });
    return selected;
}

} // namespace nyxe
