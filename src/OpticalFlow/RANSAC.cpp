// Two pairs give a first guess, since a hand mostly shifts and turns the picture. Where a guess finds more company than
// the best so far, it is fitted to that company until both settle.
#include "OpticalFlow/RANSAC.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace nyxe {

namespace {

constexpr int kLeastPairs = 5; // that must agree
constexpr double kLeastShare = 0.2;
constexpr int kMaxGuesses = 1000;
constexpr double kLoose = 3.0; // pixels between a pair and a guess that it supports
constexpr double kTight = 1.0; // and between a pair and the final map

// What a shaking hand does to the picture, at most.
constexpr double kMostStretch = 0.05;
constexpr double kMostTurn = 0.07; // radians: 4 degrees

// What to expect before any point is seen, with coordinates of -1..1 over the longer side of the image. Points that
// crowd in one lit corner of the picture say little about turn, zoom, shear and perspective; these keep the rest of the
// picture in place then.
constexpr double kPointError = 0.3; // pixels
constexpr double kTurnSpread = 0.02;
constexpr double kAffineSpread = 0.002;
constexpr double kPerspectiveSpread = 0.003;

// a b tx, c d ty, px py: x' = (a x + b y + tx) / (1 - px x - py y), y' likewise.
using Model = cv::Vec<double, 8>;

struct UnitPair {
    cv::Point2d from, to;
};

// Normal equations of a weighted least-squares fit.
class Equations {
public:
    void add(const Model& factors, double value, double weight) {
        const Model weighted = factors * weight;
        for (int i = 0; i < 8; ++i)
            for (int j = 0; j <= i; ++j) left_(i, j) += weighted[i] * factors[j];
        right_ += weighted * value;
    }
    Model solve() {
        for (int i = 0; i < 8; ++i)
            for (int j = 0; j < i; ++j) left_(j, i) = left_(i, j);
        return left_.solve(right_, cv::DECOMP_CHOLESKY);
    }

private:
    cv::Matx<double, 8, 8> left_ = cv::Matx<double, 8, 8>::zeros();
    Model right_ = Model::all(0);
};

// The search, in coordinates of -1..1 over the longer side of the image.
class Search {
public:
    Search(const std::vector<PointPair>& pairs, cv::Size size)
        : centre_(0.5 * (size.width - 1), 0.5 * (size.height - 1)), unit_(0.5 * std::max(size.width, size.height)) {
        for (const PointPair& pair : pairs) pairs_.push_back({in_units(pair.reference), in_units(pair.frame)});
    }

    std::vector<UnitPair> run();
    Model calcPerspectiveMatrix(const std::vector<UnitPair>& pairs) const;
    Homography in_pixels(const Model& m) const;

private:
    cv::Point2d in_units(cv::Point2f p) const { return (cv::Point2d(p) - centre_) / unit_; }
    std::vector<UnitPair> supporters(const Model& model, double tolerance) const;

    cv::Point2d centre_;
    double unit_;
    std::vector<UnitPair> pairs_;
};

Model Search::calcPerspectiveMatrix(const std::vector<UnitPair>& pairs) const {
    Equations equations;
    const double error = kPointError / unit_;
    const double turn = std::pow(error / kTurnSpread, 2);
    const double affine = std::pow(error / kAffineSpread, 2);
    const double perspective = std::pow(error / kPerspectiveSpread, 2);
    equations.add({0, 1, 0, -1, 0, 0, 0, 0}, 0, turn);
    equations.add({1, 0, 0, 0, 1, 0, 0, 0}, 2, affine);
    equations.add({1, 0, 0, 0, -1, 0, 0, 0}, 0, affine);
    equations.add({0, 1, 0, 1, 0, 0, 0, 0}, 0, affine);
    equations.add({0, 0, 0, 0, 0, 0, 1, 0}, 0, perspective);
    equations.add({0, 0, 0, 0, 0, 0, 0, 1}, 0, perspective);
    for (const auto& [from, to] : pairs) {
        equations.add({from.x, from.y, 1, 0, 0, 0, from.x * to.x, from.y * to.x}, to.x, 1);
        equations.add({0, 0, 0, from.x, from.y, 1, from.x * to.y, from.y * to.y}, to.y, 1);
    }
    return equations.solve();
}

std::vector<UnitPair> Search::supporters(const Model& m, double tolerance) const {
    std::vector<UnitPair> result;
    const double limit = std::pow(tolerance / unit_, 2);
    for (const UnitPair& pair : pairs_) {
        const cv::Point2d& p = pair.from;
        const double w = 1 - m[6] * p.x - m[7] * p.y;
        const cv::Point2d mapped((m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w);
        const cv::Point2d apart = mapped - pair.to;
        if (apart.dot(apart) <= limit) result.push_back(pair);
    }
    return result;
}

// The largest group of pairs that agree.
std::vector<UnitPair> Search::run() {
    std::minstd_rand random;
    std::vector<UnitPair> best;
    std::size_t most_loose = 0;
    double guesses = kMaxGuesses;
    for (int i = 0; i < guesses; ++i) {
        const UnitPair& first = pairs_[random() % pairs_.size()];
        const UnitPair& second = pairs_[random() % pairs_.size()];
        std::vector<UnitPair> group = supporters(calcPerspectiveMatrix({first, second}), kLoose);
        if (group.size() <= most_loose) continue;
        most_loose = group.size();
        for (const double tolerance : {kLoose, 0.5 * (kLoose + kTight), kTight, kTight})
            group = supporters(calcPerspectiveMatrix(group), tolerance);
        if (group.size() <= best.size()) continue;
        best = std::move(group);
        // Enough guesses to have drawn two good pairs at least once, but for one time in a thousand.
        const double share = static_cast<double>(best.size()) / static_cast<double>(pairs_.size());
        guesses = std::min<double>(kMaxGuesses, std::log(0.001) / std::log1p(-std::min(share * share, 0.999)));
    }
    return best;
}

Homography Search::in_pixels(const Model& m) const {
    const cv::Matx33d to_units(1 / unit_, 0, -centre_.x / unit_, 0, 1 / unit_, -centre_.y / unit_, 0, 0, 1);
    const cv::Matx33d to_pixels(unit_, 0, centre_.x, 0, unit_, centre_.y, 0, 0, 1);
    const cv::Matx33d h = to_pixels * cv::Matx33d(m[0], m[1], m[2], m[3], m[4], m[5], -m[6], -m[7], 1) * to_units;
    Homography result;
    for (int i = 0; i < 9; ++i) result[static_cast<std::size_t>(i)] = h.val[i] / h.val[8];
    return result;
}

// Whether the picture stays upright, nearly unscaled and nearly unsheared.
bool ransac_check_model(const Homography& h, cv::Size size) {
    const cv::Point2d right(size.width, 0);
    const cv::Point2d down(0, size.height);
    const cv::Point2d corners[4] = {map_point(h, {0, 0}), map_point(h, right), map_point(h, down),
                                    map_point(h, right + down)};
    const auto keeps = [](double along, double across, double length) {
        return std::abs(along / length - 1) <= kMostStretch && std::abs(across / length) <= kMostTurn;
    };
    return std::all_of(std::begin(corners), std::end(corners), [](const cv::Point2d& c) { return c == c; }) &&
           keeps(corners[1].x - corners[0].x, corners[1].y - corners[0].y, size.width) &&
           keeps(corners[3].x - corners[2].x, corners[3].y - corners[2].y, size.width) &&
           keeps(corners[2].y - corners[0].y, corners[2].x - corners[0].x, size.height) &&
           keeps(corners[3].y - corners[1].y, corners[3].x - corners[1].x, size.height);
}

} // namespace

std::optional<Homography> ransac_homography(const std::vector<PointPair>& pairs, cv::Size size) {
    if (std::ssize(pairs) < kLeastPairs) return std::nullopt;
    Search search(pairs, size);
    const std::vector<UnitPair> agreed = search.run();
    if (std::ssize(agreed) < kLeastPairs ||
        static_cast<double>(agreed.size()) < kLeastShare * static_cast<double>(pairs.size()))
        return std::nullopt;
    const Homography homography = search.in_pixels(search.calcPerspectiveMatrix(agreed));
    return ransac_check_model(homography, size) ? std::optional(homography) : std::nullopt;
}

} // namespace nyxe
