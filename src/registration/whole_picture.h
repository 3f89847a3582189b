// Fits the camera's motion to the edges of the whole picture at once. That is more exact than a few points, works on
// faint texture and tells how far the result can be trusted, but it needs a start within a few pixels.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "registration/camera_motion.h"

namespace nyxe {

// Smoothed gray levels (CV_32FC1), each half the size of the one before.
std::vector<cv::Mat> smooth_pyramid(const cv::Mat& image, int levels);

struct PictureFit {
    Motion motion = kNoMotion;
    double difference = 0;  // mean of the edges in gray levels, with a limit for each
    double uncertainty = 0; // typical error of the worst corner, in pixels
};

class PictureEdges {
public:
    // `reference` is a smooth_pyramid.
    PictureEdges(const std::vector<cv::Mat>& reference, const UnitPlane& plane);

    // Improves the motion from level `from` down to level `to` of `frame`, a pyramid like that of the reference.
    PictureFit fit(const std::vector<cv::Mat>& frame, const Motion& start, int from, int to) const;

private:
    // A pixel of the reference where gray changes.
    struct Edge {
        cv::Point2d position; // in units of the plane
        float gray;
        float slope_x; // gray levels per unit
        float slope_y;
        int part; // of the picture
    };
    struct Comparison {
        const Edge* edge;
        cv::Point2d place; // in the frame, in units
        double difference; // reference less frame, in gray levels
    };
    using Comparisons = std::vector<Comparison>;
    struct Evidence;

    std::vector<Edge> pick_edges(const cv::Mat& image, int level) const;
    Comparisons compare(const cv::Mat& frame, int level, const Motion& motion) const;
    static Evidence weigh(const Comparisons& comparisons, const Motion& motion);

    UnitPlane plane_;
    std::vector<std::vector<Edge>> edges_; // by level, and there part by part
};

} // namespace nyxe
