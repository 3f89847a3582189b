#include "registration/four_pairs.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <random>

#include "registration/camera_motion.h"

namespace nyxe::registration {

namespace {

constexpr std::size_t kLeastPairs = 9;
constexpr std::size_t kSample = 4;
constexpr int kMostGuesses = 30;
constexpr int kMostDraws = 10;        // of a sample that gives a map
constexpr double kConfidence = 0.995; // that one sample is good
constexpr double kTolerance = 2.5;    // pixels between a pair and a map that it agrees with

using Pairs = std::vector<PointPair>;
using Side = cv::Point2f PointPair::*;

// Twice the area of a triangle, negative when it lies the other way round, 0 for a line.
double area(const Pairs& pairs, const int (&corners)[3], Side side) {
    const auto way = [&](int to) {
        return cv::Point2d(pairs[static_cast<std::size_t>(corners[to])].*side) -
               cv::Point2d(pairs[static_cast<std::size_t>(corners[0])].*side);
    };
    const cv::Point2d a = way(1), b = way(2);
    const double twice = a.cross(b);
    return std::abs(twice) > FLT_EPSILON * (std::abs(a.x) + std::abs(a.y) + std::abs(b.x) + std::abs(b.y)) ? twice : 0;
}

// No three points may lie on a line, and no triangle may be turned over.
bool gives_map(const Pairs& sample) {
    constexpr int kTriangles[][3] = {{0, 1, 2}, {0, 1, 3}, {0, 2, 3}, {1, 2, 3}};
    return std::ranges::all_of(kTriangles, [&](const int(&corners)[3]) {
        return area(sample, corners, &PointPair::reference) * area(sample, corners, &PointPair::frame) > 0;
    });
}

class Sampler {
public:
    explicit Sampler(const Pairs& pairs) : pairs_(pairs) {}

    // Nothing when the pairs hardly ever give a map.
    std::optional<Pairs> draw() {
        for (int i = 0; i < kMostDraws; ++i)
            if (Pairs sample = draw_any(); gives_map(sample)) return sample;
        return std::nullopt;
    }

private:
    Pairs draw_any() {
        std::vector<std::size_t> drawn;
        Pairs sample;
        while (sample.size() < kSample) {
            const std::size_t index = random_() % pairs_.size();
            if (std::ranges::count(drawn, index) > 0) continue;
            drawn.push_back(index);
            sample.push_back(pairs_[index]);
        }
        return sample;
    }

    const Pairs& pairs_;
    std::minstd_rand random_;
};

// Brings the points around 0 and to a typical distance of 1, which keeps the equations well conditioned.
cv::Matx33d to_units(const Pairs& pairs, Side side) {
    const double count = static_cast<double>(pairs.size());
    cv::Point2d middle, spread;
    for (const PointPair& pair : pairs) middle += cv::Point2d(pair.*side) / count;
    for (const PointPair& pair : pairs) {
        const cv::Point2d away = cv::Point2d(pair.*side) - middle;
        spread += cv::Point2d(std::abs(away.x), std::abs(away.y)) / count;
    }
    const double x = 1 / std::max(spread.x, DBL_EPSILON), y = 1 / std::max(spread.y, DBL_EPSILON);
    return {x, 0, -x * middle.x, 0, y, -y * middle.y, 0, 0, 1};
}

// The map with the least squares of what its equations leave.
Homography fit(const Pairs& pairs) {
    const cv::Matx33d from = to_units(pairs, &PointPair::reference), to = to_units(pairs, &PointPair::frame);
    cv::Matx<double, 9, 9> squares = cv::Matx<double, 9, 9>::zeros();
    for (const PointPair& pair : pairs) {
        const cv::Point2d a = map_point(map_of(from), pair.reference), b = map_point(map_of(to), pair.frame);
        using Equation = cv::Matx<double, 1, 9>;
        for (const Equation& equation : {Equation(a.x, a.y, 1, 0, 0, 0, -b.x * a.x, -b.x * a.y, -b.x),
                                         Equation(0, 0, 0, a.x, a.y, 1, -b.y * a.x, -b.y * a.y, -b.y)})
            squares += equation.t() * equation;
    }
    cv::Matx<double, 9, 1> values;
    cv::Matx<double, 9, 9> vectors;
    cv::eigen(squares, values, vectors);
    return map_of(to.inv() * cv::Matx33d(&vectors.val[8 * 9]) * from);
}

Pairs supporters(const Pairs& pairs, const Homography& map) {
    Pairs result;
    std::ranges::copy_if(pairs, std::back_inserter(result), [&](const PointPair& pair) {
        return cv::norm(map_point(map, pair.reference) - cv::Point2d(pair.frame)) <= kTolerance;
    });
    return result;
}

// So many draw one sample of pairs that agree, most likely.
int guesses_for(double agreed) {
    const double miss = 1 - std::pow(agreed, kSample);
    if (miss <= FLT_MIN) return 0;
    return static_cast<int>(std::lrint(std::min<double>(std::log(1 - kConfidence) / std::log(miss), kMostGuesses)));
}

} // namespace

std::optional<Homography> lumfa_ransac_homography(const std::vector<PointPair>& pairs) {
    if (pairs.size() < kLeastPairs) return std::nullopt;
    Sampler sampler(pairs);
    Pairs agreed;
    for (int i = 0, guesses = kMostGuesses; i < guesses; ++i) {
        const std::optional<Pairs> sample = sampler.draw();
        if (!sample) break;
        Pairs company = supporters(pairs, fit(*sample));
        if (company.size() <= std::max(agreed.size(), kSample - 1)) continue;
        agreed = std::move(company);
        guesses = guesses_for(static_cast<double>(agreed.size()) / static_cast<double>(pairs.size()));
    }
    if (agreed.empty()) return std::nullopt;
    return fit(agreed);
}

} // namespace nyxe::registration
