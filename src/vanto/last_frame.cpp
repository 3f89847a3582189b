// The light that the last frame adds is smooth, so it is measured on small images and brought back to the picture's
// size along the picture's edges.
#include "vanto/last_frame.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <new>

#include <opencv2/imgproc.hpp>

#include "base/guard.h"
#include "base/guided_filter.h"
#include "base/mat.h"
#include "kinetta/images.h"
#include "registration/align.h"

namespace nyxe {

namespace {

constexpr int kReduction = 8;
constexpr int kSmallestSide = 64;

// How far a still pixel of the small images may change, once both are equally bright.
constexpr std::array<int, 3> kStill = {9, 4, 4};
constexpr int kLeastRegion = 10; // pixels; less is noise
constexpr int kThinnest = 3;     // pixels: so is a line

constexpr double kFlat = 1e-6;                      // squared levels: the slightest edge of the guide is one
constexpr int kAround = 4;                          // pixels of the small images
constexpr int kAroundLight = 90, kAroundColour = 8; // of the picture's luma and chroma

constexpr float kMostAdded = 127; // levels
constexpr int kBright = 193;      // from here on the reference is right as it is

bool is_picture(const OvlxImage& image) {
    return (image.pixelFormat == kPixelsNv12 || image.pixelFormat == kPixelsNv21) && image.planes[0] != nullptr &&
           image.planes[1] != nullptr && (image.width | image.height) % 2 == 0 &&
           std::min(image.width, image.height) >= kSmallestSide && image.pitches[0] >= image.width &&
           chroma_pitch(image) >= image.width;
}

cv::Mat luma(const OvlxImage& image) {
    return {image.height, image.width, CV_8UC1, image.planes[0], static_cast<std::size_t>(image.pitches[0])};
}

cv::Mat chroma(const OvlxImage& image) {
    return {image.height / 2, image.width / 2, CV_8UC2, image.planes[1], static_cast<std::size_t>(chroma_pitch(image))};
}

// Luma and the two chroma planes, all of the small size.
using Planes = std::array<cv::Mat, 3>;

Planes reduce(const OvlxImage& image) {
    const cv::Size size(image.width / kReduction, image.height / kReduction);
    Planes small;
    cv::Mat pairs;
    cv::resize(luma(image), small[0], size, 0, 0, cv::INTER_AREA);
    cv::resize(chroma(image), pairs, size, 0, 0, cv::INTER_AREA);
    cv::split(pairs, &small[1]);
    return small;
}

// Whether the last frame shows there what the reference shows at the same place or right beside it.
bool is_still(const Planes& reference, const Planes& last, int x, int y) {
    const cv::Rect around = cv::Rect(x - 1, y - 1, 3, 3) & cv::Rect({0, 0}, last[0].size());
    for (int j = around.y; j < around.y + around.height; ++j)
        for (int i = around.x; i < around.x + around.width; ++i) {
            bool alike = true;
            for (std::size_t plane = 0; plane < 3; ++plane)
                alike = alike && std::abs(reference[plane].at<std::uint8_t>(j, i) -
                                          last[plane].at<std::uint8_t>(y, x)) <= kStill[plane];
            if (alike) return true;
        }
    return false;
}

// 255 where something moved. The last frame may be a longer exposure, so it is compared as bright as the reference.
cv::Mat find_motion(const Planes& reference, const Planes& last) {
    Planes matched = last;
    for (std::size_t plane = 0; plane < 3; ++plane) {
        matched[plane] = last[plane].clone();
        calcHistMatchLut(matched[plane], reference[plane]);
    }
    cv::Mat mask(reference[0].size(), CV_8UC1);
    fill<std::uint8_t>(mask, [&](int x, int y) { return is_still(reference, matched, x, y) ? 0 : 255; });
    const cv::Mat cross = cv::getStructuringElement(cv::MORPH_CROSS, {3, 3});
    cv::erode(mask, mask, cross);
    cv::Mat labels, regions, centres;
    cv::connectedComponentsWithStats(mask, labels, regions, centres, 4);
    const auto is_noise = [&](int region) {
        const auto stat = [&](int which) { return regions.at<int>(region, which); };
        return stat(cv::CC_STAT_AREA) < kLeastRegion ||
               std::min(stat(cv::CC_STAT_WIDTH), stat(cv::CC_STAT_HEIGHT)) < kThinnest;
    };
    fill<std::uint8_t>(mask,
                       [&](int x, int y) { return is_noise(labels.at<int>(y, x)) ? 0 : mask.at<std::uint8_t>(y, x); });
    cv::dilate(mask, mask, cross);
    return mask;
}

// What the last frame has more, as CV_32FC1. Near white it says nothing about light.
Planes added_light(const Planes& reference, const Planes& last) {
    Planes added;
    for (std::size_t plane = 0; plane < 3; ++plane) {
        cv::subtract(last[plane], reference[plane], added[plane], cv::noArray(), CV_32F);
        for (int y = 0; y < added[plane].rows; ++y)
            for (int x = 0; x < added[plane].cols; ++x) {
                float& more = added[plane].at<float>(y, x);
                more = std::clamp(more, -kMostAdded, kMostAdded);
                const float light = last[0].at<std::uint8_t>(y, x);
                const float certain = std::clamp((224 - light) / 96, 0.0f, 1.0f);
                more = plane == 0 ? std::max(more, 0.0f) * certain : (light < 225 ? more : 0.0f);
            }
    }
    return added;
}

// Bridges what moved, row by row, between the values beside the box that each region fills.
void bridge(Planes& added, const cv::Mat& motion) {
    cv::Mat labels, regions, centres;
    const int count = cv::connectedComponentsWithStats(motion, labels, regions, centres, 4);
    for (int region = 1; region < count; ++region) {
        const int* stat = regions.ptr<int>(region);
        const cv::Rect box(stat[cv::CC_STAT_LEFT], stat[cv::CC_STAT_TOP], stat[cv::CC_STAT_WIDTH],
                           stat[cv::CC_STAT_HEIGHT]);
        const int end = box.x + box.width;
        for (cv::Mat& values : added)
            for (int y = box.y; y < box.y + box.height; ++y) {
                auto* row = values.ptr<float>(y);
                const float left = box.x > 0 ? row[box.x - 1] : end < values.cols ? row[end] : 0.0f;
                const float right = end < values.cols ? row[end] : left;
                const float step = (right - left) / static_cast<float>(box.width + 1);
                for (int x = box.x; x < end; ++x)
                    if (motion.at<std::uint8_t>(y, x) != 0) row[x] = left + step * static_cast<float>(x - box.x + 1);
            }
    }
}

// A colour that would leave the range is none: lights keep theirs, and what is dark takes the last frame's.
float colour_between(float before, float last, float more, int light) {
    constexpr int kDark = 64;
    if (before + more <= 255) return more;
    return light >= kBright ? 0 : light < kDark ? last - before : 255 - before;
}

// Makes what is added follow the edges of the reference, and leaves out what would spoil it.
void smooth_along(Planes reference, const Planes& last, Planes& added) {
    const cv::Mat light = reference[0].clone();
    calcHistMatchLut(reference[0], last[0]); // as bright as the picture is going to be
    for (std::size_t plane = 0; plane < 3; ++plane) GuidedFilterGray(reference[plane], added[plane], kAround, kFlat);
    parallel_rows(light.rows, light.cols, [&](int y) {
        for (int x = 0; x < light.cols; ++x) {
            const bool right = light.at<std::uint8_t>(y, x) >= kBright;
            if (right) added[0].at<float>(y, x) = 0;
            for (std::size_t plane = 1; plane < 3; ++plane) {
                const float before = reference[plane].at<std::uint8_t>(y, x);
                float& more = added[plane].at<float>(y, x);
                more = right ? 0.0f
                             : colour_between(before, last[plane].at<std::uint8_t>(y, x), more,
                                              reference[0].at<std::uint8_t>(y, x));
            }
        }
    });
}

// The small values at the size of `guide`, along its edges.
cv::Mat enlarge(const cv::Mat& small, const cv::Mat& guide, int around) {
    cv::Mat large;
    cv::resize(small, large, guide.size(), 0, 0, cv::INTER_LINEAR);
    GuidedFilterGray(guide, large, around, kFlat);
    return large;
}

} // namespace

int LastFrameFusion(const OvlxImage& reference, const OvlxImage& last, const OvlxImage& picture) {
    for (const OvlxImage* image : {&reference, &last, &picture})
        if (!is_picture(*image) || image->pixelFormat != picture.pixelFormat || image->width != picture.width ||
            image->height != picture.height)
            return KEL_NYXE_ERR_INVALID_PARAM;
    return guarded([&] {
        const Planes before = reduce(reference);
        const Planes after = reduce(last);
        const cv::Mat motion = find_motion(before, after);
        Planes added = added_light(before, after);
        bridge(added, motion);
        smooth_along(before, after, added);

        cv::Mat light = luma(picture);
        cv::Mat colour = chroma(picture);
        Planes planes = {light};
        cv::split(colour, &planes[1]);
        for (std::size_t plane = 0; plane < 3; ++plane) {
            const cv::Mat more = enlarge(added[plane], planes[plane], plane == 0 ? kAroundLight : kAroundColour);
            cv::add(planes[plane], more, added[plane], cv::noArray(), CV_8U);
        }
        cv::Mat pairs;
        cv::merge(&added[1], 2, pairs);
        added[0].copyTo(light);
        pairs.copyTo(colour);
        return KEL_NYXE_OK;
    });
}

} // namespace nyxe
