/*
 * Finds the motion that best lays the edges of a reference on a frame, by weighted least squares
 * repeated from coarse levels to fine ones. The constructor picks the edges of each level once,
 * and nothing changes them afterwards. On a level, the frame is sampled where the current motion
 * takes the edges, the differences in gray become equations, and their solution is the motion for
 * the next round. Edges lie part by part, and the sampling keeps that order, on which the weighing
 * relies.
 */
#include "registration/whole_picture.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/median.h"

namespace nyxe::registration {

namespace {

constexpr int kPartSide = 32;       // pixels
constexpr int kMostInPart = 50;     // edge pixels
constexpr int kEnough = 12000;      // edge pixels of the whole picture
constexpr float kLeastSlope = 0.5f; // gray levels per pixel
constexpr float kClipped = 250;
constexpr int kMostSteps = 12;
constexpr double kClose = 0.02; // pixels: a smaller step ends the search

} // namespace

// Level 0 is there even when `levels` is 0. Its blur works on a converted copy, so the caller's
// image stays as it is. Odd sizes round up when halved: 5 pixels become 3.
std::vector<cv::Mat> smooth_pyramid(const cv::Mat& image, int levels) {
    std::vector<cv::Mat> pyramid(1);
    image.convertTo(pyramid[0], CV_32F);
    cv::GaussianBlur(pyramid[0], pyramid[0], {5, 5}, 0.7);
    while (static_cast<int>(pyramid.size()) < levels) {
        cv::Mat half;
        cv::pyrDown(pyramid.back(), half);
        pyramid.push_back(half);
    }
    return pyramid;
}

PictureEdges::PictureEdges(const std::vector<cv::Mat>& reference, const UnitPlane& plane) : plane_(plane) {
    for (std::size_t i = 0; i < reference.size(); ++i) edges_.push_back(pick_edges(reference[i], static_cast<int>(i)));
}

// The strongest edges of each part, so that one lamp does not outvote the rest of the picture.
std::vector<PictureEdges::Edge> PictureEdges::pick_edges(const cv::Mat& image, int level) const {
    // Pixels of this level in one unit of the plane. If a unit were 1000 pixels of level 0, it
    // would be 250 at level 2, and a slope of 0.5 per pixel would become 125 per unit.
    const auto per_unit = static_cast<float>(plane_.unit() / (1 << level));
    const auto steepness = [](const Edge& e) { return e.slope_x * e.slope_x + e.slope_y * e.slope_y; };
    const auto edge_at = [&](int x, int y, int part) {
        const float* above = image.ptr<float>(y - 1) + x;
        const float* here = image.ptr<float>(y) + x;
        const float* below = image.ptr<float>(y + 1) + x;
        // The weights on each side add up to 4 and the sides are two pixels apart, hence the
        // division by 8: a ramp that rises by 1 per pixel gives 8 here. All eight neighbours must
        // exist, so the loops below leave out the outermost pixels.
        const float right = above[1] + 2 * here[1] + below[1] - above[-1] - 2 * here[-1] - below[-1];
        const float down = below[-1] + 2 * below[0] + below[1] - above[-1] - 2 * above[0] - above[1];
        return Edge{plane_.from_pixels(cv::Point2d(x, y) * (1 << level)), here[0], per_unit * right / 8,
                    per_unit * down / 8, part};
    };
    const int parts = (image.cols / kPartSide + 1) * (image.rows / kPartSide + 1);
    // A level of 640 x 480 counts 21 * 16 = 336 parts and keeps up to 35 edges in each. One of 320
    // x 240 counts 88 and could have 136 in each, but is held to 50.
    const int most = std::clamp(kEnough / parts, 1, kMostInPart);
    std::vector<Edge> edges;
    int part = 0;
    for (int top = 1; top < image.rows - 1; top += kPartSide)
        for (int left = 1; left < image.cols - 1; left += kPartSide, ++part) {
            // An index, because push_back may move the edges and make an iterator invalid.
            const auto first = std::ssize(edges);
            for (int y = top; y < std::min(top + kPartSide, image.rows - 1); ++y)
                for (int x = left; x < std::min(left + kPartSide, image.cols - 1); ++x) {
                    const Edge edge = edge_at(x, y, part);
                    if (edge.gray < kClipped && steepness(edge) >= std::pow(kLeastSlope * per_unit, 2.0f))
                        edges.push_back(edge);
                }
            if (std::ssize(edges) - first <= most) continue;
            // Brings the steepest edges of this part to its front, in no order among themselves.
            // Earlier parts are not touched, so the edges of a part stay side by side.
            std::nth_element(edges.begin() + first, edges.begin() + first + most, edges.end(),
                             [&](const Edge& a, const Edge& b) { return steepness(a) > steepness(b); });
            edges.resize(static_cast<std::size_t>(first + most));
        }
    return edges;
}

// Edges that the motion takes out of the frame are dropped, so the result can be shorter than the
// list of edges, or empty. Each comparison points to its edge in edges_ and is valid only as long
// as that is.
PictureEdges::Comparisons PictureEdges::compare(const cv::Mat& frame, int level, const Motion& motion) const {
    const std::vector<Edge>& edges = edges_[static_cast<std::size_t>(level)];
    const double scale = 1.0 / (1 << level);
    const double per_unit = plane_.unit() * scale;
    Comparisons result;
    result.reserve(edges.size());
    for (const Edge& edge : edges) {
        const cv::Point2d place = move_point(motion, edge.position);
        const cv::Point2d pixel = plane_.to_pixels(place) * scale;
        // Put as a negation so that a place that is not a number is dropped, too. The last column
        // and row are excluded because x + 1 and y + 1 are read: with 100 columns, 98.9 reads 98
        // and 99.
        if (!(pixel.x >= 0 && pixel.y >= 0 && pixel.x < frame.cols - 1 && pixel.y < frame.rows - 1)) continue;
        const int x = static_cast<int>(pixel.x);
        const int y = static_cast<int>(pixel.y);
        const float* upper = frame.ptr<float>(y) + x;
        const float* lower = frame.ptr<float>(y + 1) + x;
        const double across_top = upper[1] - upper[0], across_bottom = lower[1] - lower[0];
        const double top = upper[0] + across_top * (pixel.x - x);
        const double bottom = lower[0] + across_bottom * (pixel.x - x);
        const double across = across_top + (across_bottom - across_top) * (pixel.y - y);
        result.push_back({&edge, place, edge.gray - (top + (bottom - top) * (pixel.y - y)), per_unit * across,
                          per_unit * (bottom - top)});
    }
    return result;
}

// What the edges say about the motion, and how far the parts of the picture agree on it.
struct PictureEdges::Evidence {
    MotionEquations equations;
    // Sum over the parts of each one's pull times itself. Edges of one part tend to err together,
    // so a part counts as one observation here.
    MotionEquations::Matrix scatter = MotionEquations::Matrix::zeros();

    // How far off the solution typically maps a point, in units.
    double uncertainty(const MotionEquations::Solution& solution, cv::Point2d p) const {
        const cv::Point2d q = move_point(solution.motion, p);
        // How the mapped x reacts to each of the eight numbers of the motion, laid out as in
        // in_motion below, and carried through the inverse. With the scatter between two such
        // vectors, this gives the variance of x; the next line does the same for y.
        const Motion x = solution.inverse * Motion(p.x, p.y, 1, 0, 0, 0, p.x * q.x, p.y * q.x);
        const Motion y = solution.inverse * Motion(0, 0, 0, p.x, p.y, 1, p.x * q.y, p.y * q.y);
        return std::sqrt(x.dot(scatter * x) + y.dot(scatter * y));
    }
};

// Each part may be a little brighter or darker than in the reference, as noise lifts the shadows of dark exposures:
// only differences within a part count. What moved in the scene loses its say.
PictureEdges::Evidence PictureEdges::weigh(const Comparisons& comparisons, const Motion& motion, Freedom freedom,
                                           Slopes slopes) {
    std::vector<double> sizes;
    for (const Comparison& c : comparisons) sizes.push_back(std::abs(c.difference));
    // For normal noise, 1.48 times the median size is the standard deviation, and a minority of
    // moved things hardly shifts it. A median of 2 gives 2.96; one of 0.1 is raised to 1, so that
    // nearly equal pictures do not make every small difference an outlier.
    const double noise = std::max(1.48 * median(sizes), 1.0);
    Evidence evidence{MotionEquations(noise, freedom, motion)};

    struct Term {
        Motion factors, again;
        double value, weight;
    };
    std::vector<Term> terms;
    // Takes one run of equal part numbers at a time. The inner loop moves `begin` on to `end`, so
    // there is no step here.
    for (auto begin = comparisons.begin(); begin != comparisons.end();) {
        const auto end = std::find_if(begin, comparisons.end(),
                                      [&](const Comparison& c) { return c.edge->part != begin->edge->part; });
        sizes.clear();
        for (auto c = begin; c != end; ++c) sizes.push_back(c->difference);
        const double usual = median(sizes);

        terms.clear();
        Term mean = {Motion::all(0), Motion::all(0), 0, 0};
        for (; begin != end; ++begin) {
            const auto& [edge, place, difference, slope_x, slope_y] = *begin;
            const cv::Point2d &p = edge->position, &seen = place;
            const auto in_motion = [&](double sx, double sy) {
                const double tilt = sx * seen.x + sy * seen.y;
                return Motion(sx * p.x, sx * p.y, sx, sy * p.x, sy * p.y, sy, p.x * tilt, p.y * tilt);
            };
            const Motion factors = in_motion(edge->slope_x, edge->slope_y);
            const Motion again = slopes == Slopes::kOfBoth ? in_motion(slope_x, slope_y) : factors;
            // With noise 2 and a usual difference of 1, a difference of 5 has trust 0.5 and weight
            // 0.25, and one of 13 has weight 0.01.
            const double trust = 1 / (1 + std::pow((difference - usual) / (2 * noise), 2));
            terms.push_back({factors, again, difference, trust * trust});
            mean.factors += factors * terms.back().weight;
            mean.again += again * terms.back().weight;
            mean.value += terms.back().value * terms.back().weight;
            mean.weight += terms.back().weight;
        }
        Motion pull = Motion::all(0); // of this part, away from the motion
        for (const Term& term : terms) {
            // Taking off the weighted means removes whatever is common to the part: if all of it
            // is 5 levels brighter, each value becomes 0. A part with a single edge therefore says
            // nothing.
            const Motion factors = term.factors - mean.factors * (1 / mean.weight);
            const Motion again = term.again - mean.again * (1 / mean.weight);
            const double value = term.value - mean.value / mean.weight;
            evidence.equations.add(factors, again, value, term.weight);
            pull += factors * (value * term.weight);
        }
        evidence.scatter += pull * pull.t();
    }
    return evidence;
}

std::optional<PictureFit> PictureEdges::fit_level(const cv::Mat& frame, int level, Motion motion,
                                                  Freedom freedom) const {
    for (int step = 1;; ++step) {
        const Comparisons comparisons = compare(frame, level, motion);
        const Evidence evidence = weigh(comparisons, motion, freedom, Slopes::kOfBoth);
        auto solution = evidence.equations.solution();
        const bool agree = solution.has_value();
        // Edges that do not lie on each other yet have slopes that contradict each other. Those of the reference alone
        // still lead closer, if more slowly.
        if (!agree) solution = weigh(comparisons, motion, freedom, Slopes::kOfReference).equations.solution();
        if (!solution) return std::nullopt;
        const double moved = distance(motion, solution->motion);
        motion = solution->motion;
        // The limit grows with the pixels of the level: 0.08 at level 2. After the last step the
        // motion is taken even if it still moves.
        if (moved >= kClose * (1 << level) && step < kMostSteps) continue;
        // A motion found with the slopes of the reference alone may lead on, but is no result: the
        // uncertainty needs a solution of the equations in `evidence`.
        if (!agree) return std::nullopt;
        return PictureFit{motion,
                          plane_.worst_corner([&](cv::Point2d p) { return evidence.uncertainty(*solution, p); })};
    }
}

// Each level starts from the motion of the one before. When the first one fails, the start comes
// back with infinite uncertainty.
PictureFit PictureEdges::fit(const std::vector<cv::Mat>& frame, const Motion& start, int from, int to,
                             Freedom freedom) const {
    PictureFit best;
    best.motion = start;
    for (int level = from; level >= to; --level) {
        const auto finer = fit_level(frame[static_cast<std::size_t>(level)], level, best.motion, freedom);
        // Also stops when the uncertainty is not a number. The result of the last level that did
        // not get worse is kept.
        if (!finer || !(finer->uncertainty <= best.uncertainty)) break;
        best = *finer;
    }
    return best;
}

} // namespace nyxe::registration
