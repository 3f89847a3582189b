// Two pairs give a first guess, since a hand mostly shifts and turns the picture. Where a guess finds more company than
// the best so far, it is fitted to that company until both settle.
#include "registration/ransac.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "registration/camera_motion.h"

namespace nyxe::registration {

namespace {

constexpr int kLeastPairs = 5; // that must agree
constexpr double kLeastShare = 0.2;
constexpr int kMaxGuesses = 1000;
constexpr double kLoose = 3.0; // pixels between a pair and a guess that it supports
constexpr double kTight = 1.0; // and between a pair and the final map

// What a shaking hand does to the picture, at most.
constexpr double kMostStretch = 0.05;
constexpr double kMostTurn = 0.12; // radians: 7 degrees

constexpr double kPointError = 0.3; // pixels

struct UnitPair {
    cv::Point2d from, to;
};

Motion calcPerspectiveMatrix(const std::vector<UnitPair>& pairs, double error) {
    MotionEquations equations(error, Freedom::kFull, kNoMotion);
    for (const auto& [from, to] : pairs) {
        equations.add({from.x, from.y, 1, 0, 0, 0, from.x * to.x, from.y * to.x}, to.x);
        equations.add({0, 0, 0, from.x, from.y, 1, from.x * to.y, from.y * to.y}, to.y);
    }
    return equations.solve();
}

std::vector<UnitPair> supporters(const std::vector<UnitPair>& pairs, const Motion& motion, double tolerance) {
    std::vector<UnitPair> result;
    for (const UnitPair& pair : pairs) {
        const cv::Point2d apart = move_point(motion, pair.from) - pair.to;
        if (apart.dot(apart) <= tolerance * tolerance) result.push_back(pair);
    }
    return result;
}

// The largest group of pairs that agree.
std::vector<UnitPair> largest_agreement(const std::vector<UnitPair>& pairs, double pixel) {
    const double error = kPointError * pixel;
    std::minstd_rand random;
    std::vector<UnitPair> best;
    std::size_t most_loose = 0;
    double guesses = kMaxGuesses;
    for (int i = 0; i < guesses; ++i) {
        const UnitPair& first = pairs[random() % pairs.size()];
        const UnitPair& second = pairs[random() % pairs.size()];
        std::vector<UnitPair> group = supporters(pairs, calcPerspectiveMatrix({first, second}, error), kLoose * pixel);
        if (group.size() <= most_loose) continue;
        most_loose = group.size();
        for (const double tolerance : {kLoose, 0.5 * (kLoose + kTight), kTight, kTight})
            group = supporters(pairs, calcPerspectiveMatrix(group, error), tolerance * pixel);
        if (group.size() <= best.size()) continue;
        best = std::move(group);
        // Enough guesses to have drawn two good pairs at least once, but for one time in a thousand.
        const double share = static_cast<double>(best.size()) / static_cast<double>(pairs.size());
        guesses = std::min<double>(kMaxGuesses, std::log(0.001) / std::log1p(-std::min(share * share, 0.999)));
    }
    return best;
}

// Whether the map leaves the picture upright, nearly unscaled and nearly unsheared, as a shaking hand does.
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
    const UnitPlane plane(size);
    std::vector<UnitPair> in_units;
    for (const PointPair& pair : pairs)
        in_units.push_back({plane.from_pixels(pair.reference), plane.from_pixels(pair.frame)});
    const double pixel = 1 / plane.unit();
    const std::vector<UnitPair> agreed = largest_agreement(in_units, pixel);
    if (std::ssize(agreed) < kLeastPairs ||
        static_cast<double>(agreed.size()) < kLeastShare * static_cast<double>(pairs.size()))
        return std::nullopt;
    const Homography homography = plane.to_pixels(calcPerspectiveMatrix(agreed, kPointError * pixel));
    return ransac_check_model(homography, size) ? std::optional(homography) : std::nullopt;
}

} // namespace nyxe::registration
