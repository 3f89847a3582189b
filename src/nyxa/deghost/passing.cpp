#include "nyxa/deghost/passing.h"

#include <algorithm>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/median.h"
#include "nyxa/deghost/exposure_differences.h"
#include "nyxa/deghost/masks.h"
#include "registration/align.h"

namespace nyxe {

namespace {

constexpr int kColumns = 256; // of the pictures that are compared. All sizes below are meant for them.

// So small that hardly any noise is left.
cv::Mat calm(const cv::Mat& thumbnail) {
    const cv::Size size(kColumns, std::max(kColumns * thumbnail.rows / thumbnail.cols, 1));
    cv::Mat small;
    cv::resize(thumbnail, small, size, 0, 0, cv::INTER_AREA);
    cv::blur(small, small, {3, 3});
    return small;
}

// Where the exposure differs by more than its noise, and bright places by more than dark ones.
cv::Mat find_differing(const AlignedExposure& exposure, const cv::Mat& reference) {
    constexpr double kLeast = 2.5, kNoise = 3; // gray levels, medians
    constexpr double kOfBright = 1.0 / 32;
    const cv::Mat scene = calm(reference);
    cv::Mat then = calm(exposure.matched), difference;
    calcHistMatchLut(then, scene); // noise made its thumbnail flatter
    cv::absdiff(then, scene, difference);
    std::vector<std::uint8_t> differences(difference.begin<std::uint8_t>(), difference.end<std::uint8_t>());
    cv::Mat limit;
    scene.convertTo(limit, CV_32F, kOfBright, std::max(kLeast, kNoise * median(differences)));
    difference.convertTo(difference, CV_32F);
    cv::Mat differing = difference > limit;
    open_mask_cross(differing, 1);
    return differing;
}

// The part of it that the exposure shows, without a narrow rim.
cv::Rect shown_part(const AlignedExposure& exposure, cv::Size size) {
    constexpr int kRim = 3;
    const double scale = static_cast<double>(size.width) / exposure.matched.cols;
    const __tag_rect& covered = exposure.covered;
    const cv::Rect rect({cvCeil(covered.left * scale) + kRim, cvCeil(covered.top * scale) + kRim},
                        cv::Point(cvFloor(covered.right * scale) - kRim, cvFloor(covered.bottom * scale) - kRim));
    return rect & cv::Rect({0, 0}, size);
}

cv::Mat disc(int radius) { return cv::getStructuringElement(cv::MORPH_ELLIPSE, {2 * radius + 1, 2 * radius + 1}); }

// Joins the rims of each figure, also of those who are about to leave the picture. Only the part `shown` of the mask
// tells something.
cv::Mat fill_figures(const cv::Mat& mask, const cv::Rect& shown) {
    constexpr int kHalfFigure = 11;
    constexpr int kBorder = 3 * kHalfFigure;
    const cv::Size size = mask.size();
    cv::Mat wide;
    cv::copyMakeBorder(mask(shown).clone(), wide, shown.y + kBorder, size.height - shown.br().y + kBorder,
                       shown.x + kBorder, size.width - shown.br().x + kBorder, cv::BORDER_REFLECT);
    cv::morphologyEx(wide, wide, cv::MORPH_CLOSE, disc(kHalfFigure));
    cv::morphologyEx(wide, wide, cv::MORPH_OPEN, disc(2));
    cv::dilate(wide, wide, disc(1));
    cv::Mat figures = wide(cv::Rect({kBorder, kBorder}, size)).clone();
    fill_small_holes(figures, size.area() / 50);
    return figures;
}

} // namespace

cv::Mat find_passing(const std::vector<AlignedExposure>& exposures) {
    const cv::Mat& reference = exposures.back().matched;
    cv::Mat passing = cv::Mat::zeros(reference.size(), CV_8UC1);
    if (exposures.size() < 2) return passing;
    const AlignedExposure& next = exposures[exposures.size() - 2];
    const cv::Mat differing = find_differing(next, reference);
    const cv::Rect shown = shown_part(next, differing.size());
    if (!shown.empty()) cv::resize(fill_figures(differing, shown), passing, passing.size(), 0, 0, cv::INTER_NEAREST);
    return passing;
}

} // namespace nyxe
