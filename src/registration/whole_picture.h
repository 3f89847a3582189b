// Fits the camera's motion to the edges of the whole picture at once. That is more exact than a few points, works on
// faint texture and tells how far the result can be trusted, but it needs a start within a few pixels.
#pragma once

#include <limits>
#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "registration/camera_motion.h"

namespace nyxe::registration {

// Smoothed gray levels (CV_32FC1), each half the size of the one before.
std::vector<cv::Mat> smooth_pyramid(const cv::Mat& image, int levels);

struct PictureFit {
    Motion motion = kNoMotion;
    double uncertainty = std::numeric_limits<double>::infinity(); // typical error of the worst corner, in pixels
};

class PictureEdges {
public:
    // `reference` is a smooth_pyramid.
    PictureEdges(const std::vector<cv::Mat>& reference, const UnitPlane& plane);

    // Improves the motion from level `from` down to level `to` of `frame`, a pyramid like that of the reference. It
    // ends earlier when finer levels are lost in noise.
    PictureFit fit(const std::vector<cv::Mat>& frame, const Motion& start, int from, int to, Freedom freedom) const;

    // How far apart two motions take a corner, in pixels.
    double distance(const Motion& a, const Motion& b) const {
        return plane_.worst_corner([&](cv::Point2d p) { return cv::norm(move_point(a, p) - move_point(b, p)); });
    }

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
        double slope_x;    // of the frame, in gray levels per unit
        double slope_y;
    };
    using Comparisons = std::vector<Comparison>;
    struct Evidence;

    std::vector<Edge> pick_edges(const cv::Mat& image, int level) const;
    Comparisons compare(const cv::Mat& frame, int level, const Motion& motion) const;
    // Whose slopes lead to the motion.
    enum class Slopes { kOfBoth, kOfReference };
    static Evidence weigh(const Comparisons& comparisons, const Motion& motion, Freedom freedom, Slopes slopes);
    std::optional<PictureFit> fit_level(const cv::Mat& frame, int level, Motion motion, Freedom freedom) const;

    UnitPlane plane_;
    std::vector<std::vector<Edge>> edges_; // by level, and there part by part
};

} // namespace nyxe::registration
