#include "registration/whole_picture.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

namespace nyxe {

namespace {

constexpr int kPartSide = 32;       // pixels
constexpr int kMostInPart = 50;     // edge pixels
constexpr float kLeastSlope = 2.5f; // gray levels per pixel
constexpr float kClipped = 250;
constexpr int kMostSteps = 8;
constexpr double kMostDifference = 40; // gray levels; more says nothing more

double median(std::vector<double>& values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

} // namespace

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
    const auto per_unit = static_cast<float>(plane_.unit() / (1 << level));
    const auto steepness = [](const Edge& e) { return e.slope_x * e.slope_x + e.slope_y * e.slope_y; };
    const auto edge_at = [&](int x, int y, int part) {
        const float* above = image.ptr<float>(y - 1) + x;
        const float* here = image.ptr<float>(y) + x;
        const float* below = image.ptr<float>(y + 1) + x;
        const float right = above[1] + 2 * here[1] + below[1] - above[-1] - 2 * here[-1] - below[-1];
        const float down = below[-1] + 2 * below[0] + below[1] - above[-1] - 2 * above[0] - above[1];
        return Edge{plane_.from_pixels(cv::Point2d(x, y) * (1 << level)), here[0], per_unit * right / 8,
                    per_unit * down / 8, part};
    };
    std::vector<Edge> edges;
    int part = 0;
    for (int top = 1; top < image.rows - 1; top += kPartSide)
        for (int left = 1; left < image.cols - 1; left += kPartSide, ++part) {
            const auto first = std::ssize(edges);
            for (int y = top; y < std::min(top + kPartSide, image.rows - 1); ++y)
                for (int x = left; x < std::min(left + kPartSide, image.cols - 1); ++x) {
                    const Edge edge = edge_at(x, y, part);
                    if (edge.gray < kClipped && steepness(edge) >= std::pow(kLeastSlope * per_unit, 2.0f))
                        edges.push_back(edge);
                }
            if (std::ssize(edges) - first <= kMostInPart) continue;
            std::nth_element(edges.begin() + first, edges.begin() + first + kMostInPart, edges.end(),
                             [&](const Edge& a, const Edge& b) { return steepness(a) > steepness(b); });
            edges.resize(static_cast<std::size_t>(first + kMostInPart));
        }
    return edges;
}

PictureEdges::Comparisons PictureEdges::compare(const cv::Mat& frame, int level, const Motion& motion) const {
    const std::vector<Edge>& edges = edges_[static_cast<std::size_t>(level)];
    const double scale = 1.0 / (1 << level);
    Comparisons result;
    result.reserve(edges.size());
    for (const Edge& edge : edges) {
        const cv::Point2d place = move_point(motion, edge.position);
        const cv::Point2d pixel = plane_.to_pixels(place) * scale;
        if (!(pixel.x >= 0 && pixel.y >= 0 && pixel.x < frame.cols - 1 && pixel.y < frame.rows - 1)) continue;
        const int x = static_cast<int>(pixel.x);
        const int y = static_cast<int>(pixel.y);
        const float* upper = frame.ptr<float>(y) + x;
        const float* lower = frame.ptr<float>(y + 1) + x;
        const double top = upper[0] + (upper[1] - upper[0]) * (pixel.x - x);
        const double bottom = lower[0] + (lower[1] - lower[0]) * (pixel.x - x);
        result.push_back({&edge, place, edge.gray - (top + (bottom - top) * (pixel.y - y))});
    }
    return result;
}

// What the edges say about the motion, and how far the parts of the picture agree on it.
struct PictureEdges::Evidence {
    MotionEquations equations;
    cv::Matx<double, 8, 8> scatter = cv::Matx<double, 8, 8>::zeros();

    Motion solve() const { return equations.solve(); }

    // How far off the solution typically maps a point, in units.
    double uncertainty(const Motion& motion, cv::Point2d p) const {
        const cv::Point2d q = move_point(motion, p);
        const cv::Matx<double, 8, 8> matrix = equations.matrix();
        const Motion x = matrix.solve(Motion(p.x, p.y, 1, 0, 0, 0, p.x * q.x, p.y * q.x), cv::DECOMP_CHOLESKY);
        const Motion y = matrix.solve(Motion(0, 0, 0, p.x, p.y, 1, p.x * q.y, p.y * q.y), cv::DECOMP_CHOLESKY);
        return std::sqrt(x.dot(scatter * x) + y.dot(scatter * y));
    }
};

// Each part may be a little brighter or darker than in the reference, as noise lifts the shadows of dark exposures:
// only differences within a part count. What moved in the scene loses its say.
PictureEdges::Evidence PictureEdges::weigh(const Comparisons& comparisons, const Motion& motion) {
    std::vector<double> sizes;
    for (const Comparison& c : comparisons) sizes.push_back(std::abs(c.difference));
    const double noise = std::max(1.48 * median(sizes), 1.0);
    Evidence evidence{MotionEquations(noise)};

    struct Term {
        Motion factors;
        double value, weight;
    };
    std::vector<Term> terms;
    for (auto begin = comparisons.begin(); begin != comparisons.end();) {
        const auto end = std::find_if(begin, comparisons.end(),
                                      [&](const Comparison& c) { return c.edge->part != begin->edge->part; });
        sizes.clear();
        for (auto c = begin; c != end; ++c) sizes.push_back(c->difference);
        const double usual = median(sizes);

        terms.clear();
        Term mean = {Motion::all(0), 0, 0};
        for (; begin != end; ++begin) {
            const auto& [edge, place, difference] = *begin;
            const cv::Point2d& p = edge->position;
            const double tilt = edge->slope_x * place.x + edge->slope_y * place.y;
            const Motion factors = {edge->slope_x * p.x, edge->slope_x * p.y, edge->slope_x, edge->slope_y * p.x,
                                    edge->slope_y * p.y, edge->slope_y,       p.x * tilt,    p.y * tilt};
            const double trust = 1 / (1 + std::pow((difference - usual) / (2 * noise), 2));
            terms.push_back({factors, difference + factors.dot(motion), trust * trust});
            mean.factors += factors * terms.back().weight;
            mean.value += terms.back().value * terms.back().weight;
            mean.weight += terms.back().weight;
        }
        Motion pull = Motion::all(0); // of this part, away from the motion
        for (const Term& term : terms) {
            const Motion factors = term.factors - mean.factors * (1 / mean.weight);
            const double value = term.value - mean.value / mean.weight;
            evidence.equations.add(factors, value, term.weight);
            pull += factors * ((value - factors.dot(motion)) * term.weight);
        }
        evidence.scatter += pull * pull.t();
    }
    return evidence;
}

PictureFit PictureEdges::fit(const std::vector<cv::Mat>& frame, const Motion& start, int from, int to) const {
    PictureFit fit{start, 0, 0};
    for (int level = from; level >= to; --level) {
        const cv::Mat& image = frame[static_cast<std::size_t>(level)];
        for (int step = 0; step < kMostSteps; ++step) {
            const Motion before = fit.motion;
            const Evidence evidence = weigh(compare(image, level, before), before);
            fit.motion = evidence.solve();
            const double moved = plane_.worst_corner(
                [&](cv::Point2d p) { return cv::norm(move_point(fit.motion, p) - move_point(before, p)); });
            fit.uncertainty = plane_.worst_corner([&](cv::Point2d p) { return evidence.uncertainty(fit.motion, p); });
            if (!(moved >= 0.05 * (1 << level))) break;
        }
    }
    const Comparisons rest = compare(frame[static_cast<std::size_t>(to)], to, fit.motion);
    for (const Comparison& c : rest) fit.difference += std::min(std::abs(c.difference), kMostDifference);
    fit.difference = rest.empty() ? kMostDifference : fit.difference / static_cast<double>(rest.size());
    return fit;
}

} // namespace nyxe
