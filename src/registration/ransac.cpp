// A few pairs that lie apart give a guess. The guess that most pairs agree with is fitted to all of these.
#include "registration/ransac.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/log.h"
#include "registration/camera_motion.h"
#include "registration/four_pairs.h"

namespace nyxe::registration {

namespace {

constexpr double kDegree = 3.14 / 180;

constexpr int kSample = 5;           // pairs that make a guess
constexpr int kMostGuesses = 1000;   // as many as it takes to draw one good sample
constexpr double kConfidence = 0.99; // with this probability
constexpr double kTolerance = 1;     // pixels between a pair and a map that it agrees with
constexpr int kSpread = 16;          // the pairs of a sample lie this part of the picture's shorter side apart
constexpr double kBend = kDegree;    // least tangent between three of them, so that they lie on no line
constexpr double kLeastSize = 0.95;  // share of its length that a side of the picture keeps, and the other way round
constexpr double kError = 0.1; // pixels that a pair is typically off: few pairs leave the rest to what hands usually do
constexpr double kExact = 1e-4; // pixels: the pairs alone decide

struct UnitPair {
    cv::Point2d from, to;
};
using UnitPairs = std::vector<UnitPair>;

// Draws samples whose pairs lie apart and on no line, in both images.
class Sampler {
public:
    Sampler(const std::vector<PointPair>& pairs, cv::Size size)
        : pairs_(pairs), order_(pairs.size()), apart_(least_distance(size)) {
        std::iota(order_.begin(), order_.end(), std::size_t{0});
    }

    // Indices of the pairs; too few when this time they did not suffice.
    std::vector<std::size_t> ransac_pick_samples() {
        std::vector<std::size_t> sample;
        for (std::size_t i = 0; i < order_.size() && std::ssize(sample) < kSample; ++i) {
            std::swap(order_[i], order_[i + random_.next() % (order_.size() - i)]);
            if (fits(sample, order_[i])) sample.push_back(order_[i]);
        }
        return sample;
    }

private:
    static int least_distance(cv::Size size) {
        const int side = std::min(size.width, size.height);
        return side < 80 ? 4 : side / kSpread;
    }

    bool fits(const std::vector<std::size_t>& sample, std::size_t next) const {
        return fits(sample, next, &PointPair::reference) && fits(sample, next, &PointPair::frame);
    }

    bool fits(const std::vector<std::size_t>& sample, std::size_t next, cv::Point2f PointPair::*where) const {
        for (std::size_t j = 0; j < sample.size(); ++j) {
            const cv::Point2d way = pairs_[next].*where - pairs_[sample[j]].*where;
            if (std::abs(way.x) + std::abs(way.y) <= apart_) return false;
            for (std::size_t m = j + 1; m < sample.size(); ++m) {
                const cv::Point2d other = pairs_[sample[m]].*where - pairs_[sample[j]].*where;
                if (std::abs(way.cross(other)) < kBend * std::abs(way.dot(other))) return false;
            }
        }
        return true;
    }

    const std::vector<PointPair>& pairs_;
    std::vector<std::size_t> order_;
    int apart_;
    cv::RNG random_{~std::uint64_t{0}};
};

Motion calcPerspectiveMatrix(const UnitPairs& pairs, double error) {
    MotionEquations equations(error, Freedom::kFull, kNoMotion);
    for (const auto& [from, to] : pairs) {
        equations.add({from.x, from.y, 1, 0, 0, 0, from.x * to.x, from.y * to.x}, to.x);
        equations.add({0, 0, 0, from.x, from.y, 1, from.x * to.y, from.y * to.y}, to.y);
    }
    return equations.solve();
}

// Whether the map leaves the picture upright, nearly unscaled and nearly unsheared, as a shaking hand does.
bool ransac_check_model(const FitRules& rules, const Homography& h, cv::Size size) {
    const cv::Point2d right(size.width, 0);
    const cv::Point2d down(0, size.height);
    cv::Point2d corners[4];
    for (int i = 0; i < 4; ++i) {
        const cv::Point2d corner = (i & 1) * right + (i >> 1) * down;
        if (!(h[6] * corner.x + h[7] * corner.y + h[8] > 0.05)) return false;
        corners[i] = map_point(h, corner);
    }
    const auto keeps = [&](double along, double across, double length) {
        return along > kLeastSize * length && along * kLeastSize < length &&
               std::abs(across) <= rules.most_turn * kDegree * along;
    };
    return keeps(corners[1].x - corners[0].x, corners[1].y - corners[0].y, size.width) &&
           keeps(corners[3].x - corners[2].x, corners[3].y - corners[2].y, size.width) &&
           keeps(corners[2].y - corners[0].y, corners[2].x - corners[0].x, size.height) &&
           keeps(corners[3].y - corners[1].y, corners[3].x - corners[1].x, size.height);
}

class MapSearch {
public:
    MapSearch(const FitRules& rules, const std::vector<PointPair>& pairs, cv::Size size)
        : rules_(rules), pairs_(pairs), size_(size), plane_(size) {
        for (const PointPair& pair : pairs)
            in_units_.push_back({plane_.from_pixels(pair.reference), plane_.from_pixels(pair.frame)});
    }

    std::optional<Homography> run() const {
        std::optional<Motion> best;
        UnitPairs agreed;
        Sampler sampler(pairs_, size_);
        for (int i = 0, guesses = kMostGuesses; i < guesses; ++i) {
            UnitPairs sample;
            for (const std::size_t index : sampler.ransac_pick_samples()) sample.push_back(in_units_[index]);
            if (std::ssize(sample) < kSample) continue;
            const Motion guess = fit(sample, kExact);
            UnitPairs company = supporters(guess);
            if (company.size() <= agreed.size() || !plausible(guess)) continue;
            best = guess;
            agreed = std::move(company);
            guesses = updateIterNum5(agreed.size());
        }
        if (std::ssize(agreed) < kSample) return std::nullopt;
        PRAX_qv::logPrint(PRAX_qv::kInfo, "ptNum:%d", static_cast<int>(agreed.size()));
        const Motion refined = fit(agreed, kError);
        return plane_.to_pixels(plausible(refined) ? refined : *best);
    }

    // Where all pairs went alike, that is a shift.
    std::optional<Homography> shift() const {
        cv::Point2d sum;
        for (const PointPair& pair : pairs_) sum += cv::Point2d(pair.frame - pair.reference);
        sum /= static_cast<double>(pairs_.size());
        for (const PointPair& pair : pairs_)
            if (cv::norm(cv::Point2d(pair.frame - pair.reference) - sum) > kTolerance) return std::nullopt;
        return Homography{1, 0, sum.x, 0, 1, sum.y, 0, 0, 1};
    }

private:
    Motion fit(const UnitPairs& pairs, double error) const {
        return calcPerspectiveMatrix(pairs, error / plane_.unit());
    }
    bool plausible(const Motion& motion) const { return ransac_check_model(rules_, plane_.to_pixels(motion), size_); }

    UnitPairs supporters(const Motion& motion) const {
        const double most = kTolerance / plane_.unit();
        UnitPairs result;
        for (const UnitPair& pair : in_units_) {
            const cv::Point2d apart = move_point(motion, pair.from) - pair.to;
            if (apart.dot(apart) <= most * most) result.push_back(pair);
        }
        return result;
    }

    // So many guesses draw one sample of pairs that agree, most likely.
    int updateIterNum5(std::size_t agreed) const {
        const double share = static_cast<double>(agreed) / static_cast<double>(pairs_.size());
        if (share >= 1) return 0;
        const double guesses = std::log(1 - kConfidence) / std::log1p(-std::pow(share, kSample));
        return static_cast<int>(std::min<double>(guesses, kMostGuesses));
    }

    const FitRules& rules_;
    const std::vector<PointPair>& pairs_;
    cv::Size size_;
    UnitPlane plane_;
    UnitPairs in_units_;
};

} // namespace

std::optional<Homography> ransac_homography(const FitRules& rules, const std::vector<PointPair>& pairs, cv::Size size) {
    if (rules.sample == 4) {
        const std::optional<Homography> map = lumfa_ransac_homography(pairs);
        return map && ransac_check_model(rules, *map, size) ? map : std::nullopt;
    }
    const int count = static_cast<int>(pairs.size());
    const MapSearch search(rules, pairs, size);
    if (count >= kSample) return search.run();
    return rules.shift > 0 && count >= rules.shift ? search.shift() : std::nullopt;
}

} // namespace nyxe::registration
