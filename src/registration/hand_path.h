// How the hand moved while the shutter of a frame was open, as another frame of the same scene shows that is sharper.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// A straight way, its middle at 0, in steps of one pixel along the axis that it follows more.
struct HandSteps {
    cv::Point2f step;
    float half = 0.5f; // of the way, in steps; a hand that keeps still takes one on the spot
    float whole = 1;   // the share of a step that lies within the way

    explicit HandSteps(cv::Point2f way);

    int reach() const { return static_cast<int>(std::ceil(half - 0.5f)); }
    float share(int i) const { return whole * std::clamp(half + 0.5f - static_cast<float>(std::abs(i)), 0.0f, 1.0f); }
};

class HandPath {
public:
    static constexpr int kSide = 32;   // of a piece
    static constexpr int kMargin = 10; // around it in the sharp frame: half of the longest way and its interpolation

    // Pieces of the sharp frame, CV_32FC1, kSide + 2 * kMargin on each side, and the variance of the noise in each.
    HandPath(std::vector<cv::Mat> sharp, std::vector<float> noise);

    // From one end of the way to the other, in pixels of the pieces; which end is the first nobody can tell. `blurred`
    // are the same pieces as the other frame shows them, without margin.
    cv::Point2f find(const std::vector<cv::Mat>& blurred) const;

private:
    double misfit(const std::vector<cv::Mat>& blurred, cv::Point2f way) const;

    std::vector<cv::Mat> sharp_;
    std::vector<float> noise_;
};

} // namespace nyxe
