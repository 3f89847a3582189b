// The camera's motion is what explains the shifts of all tiles best. Coarse levels come first, and they have their say
// again with each finer one.
#include "registration/tile_registration.h"

#include <algorithm>
#include <cmath>

#include "base/median.h"
#include "base/parallel.h"

namespace nyxe::registration {

namespace {

constexpr int kMostSteps = 5;
constexpr double kMostImprovement = 0.25; // units of the plane
constexpr int kRounds = 3;                // of telling the tiles that went their own way
constexpr double kSettled = 0.1;          // pixels: the next step is far smaller than one of this size
constexpr double kMostLocalShift = 6;     // pixels of level 0; what shifts further moves by itself

double usual_misfit(const std::vector<PictureTile>& tiles) {
    std::vector<double> misfits;
    for (const PictureTile& tile : tiles) misfits.push_back(tile.misfit);
    return std::max(median(misfits), 1.0);
}

} // namespace

TileRegistration::TileRegistration(NoisePyramid reference) : tiles_(std::move(reference)) {}

// What the tiles of a level and of the coarser ones tell when the frame is compared where `motion` expects it.
std::vector<TileRegistration::Clue> TileRegistration::look(int finest, const NoisePyramid& frame, const Motion& motion,
                                                           const cv::Mat& passing) const {
    const Homography map = tiles_.plane().to_pixels(motion);
    // Those who pass can't be told apart on levels that are coarser than the overview.
    const int coarsest = passing.empty() ? tiles_.levels() - 1 : overview_level(pictures());
    std::vector<Clue> clues;
    for (int level = finest; level <= coarsest; ++level) {
        const std::vector<PictureTile> tiles =
            tiles_.compare_all(level, frame[static_cast<std::size_t>(level)], map, passing);
        const double usual = usual_misfit(tiles);
        const double size = 1 << level; // of its pixels
        for (const PictureTile& tile : tiles)
            for (const auto& [direction, shift, variance] : tile.look(usual)) {
                if (variance == 0) continue;
                const Motion factors = shift_factors(motion, tile.centre, direction) * tiles_.plane().unit();
                clues.push_back({factors, shift * size + factors.dot(motion), variance * size * size});
            }
    }
    return clues;
}

// The camera turns, and it does not go far from the start.
MotionEquations TileRegistration::expect(const Motion& motion, const Motion& start) const {
    MotionEquations equations(1, Freedom::kRigid, turned_camera(motion));
    const double error = (1 << overview_level(pictures())) / tiles_.plane().unit();
    for (const Motion& shift : {Motion(0, 0, 1, 0, 0, 0, 0, 0), Motion(0, 0, 0, 0, 0, 1, 0, 0)})
        equations.add(shift, shift.dot(start), 1 / (error * error));
    return equations;
}

// Leaves and cloth swing in the wind: the variance of what that adds to the clues. Those that know their place well
// tell it, and the calmest of them, since people who pass are none of it.
double TileRegistration::sway(const std::vector<Clue>& clues, const Motion& motion) {
    constexpr double kCalm = 0.25;
    constexpr double kOfCalm = 8; // roughly the variance of values of which that share has squares below 1
    std::vector<double> variances, more;
    for (const Clue& clue : clues) variances.push_back(clue.variance);
    const double usual = median(variances);
    for (const auto& [factors, value, variance] : clues)
        if (variance <= usual) more.push_back(kOfCalm * std::pow(value - factors.dot(motion), 2) - variance);
    return std::max(quantile(more, kCalm), 0.0);
}

// What all clues say together. Those that the motion leaves far off count less.
MotionEquations TileRegistration::weigh(const std::vector<Clue>& clues, const MotionEquations& expected) {
    MotionEquations equations = expected;
    for (const auto& [factors, value, variance] : clues) equations.add(factors, value, 1 / variance);
    for (int round = 1; round < kRounds; ++round) {
        const Motion motion = equations.solve();
        const double swinging = sway(clues, motion);
        equations = expected;
        for (const auto& [factors, value, variance] : clues) {
            const double all = variance + swinging;
            const double trust = 1 / (1 + std::pow(value - factors.dot(motion), 2) / (4 * all));
            equations.add(factors, value, trust * trust / all);
        }
    }
    return equations;
}

std::optional<Homography> TileRegistration::refine(const NoisePyramid& frame, const Start& start, int finest) const {
    const UnitPlane& plane = tiles_.plane();
    const Motion begun = plane.from_pixels(start.camera);
    Motion motion = begun;
    for (int level = overview_level(frame); level >= finest; --level) {
        const Homography coarse = enlarged(plane.to_pixels(motion), 1.0 / (1 << overview_level(frame)));
        const cv::Mat left_out = passing(overview(pictures()), overview(frame), coarse, start.others);
        for (int step = 0; step < kMostSteps; ++step) {
            const Motion before = motion;
            MotionEquations equations = weigh(look(level, frame, before, left_out), expect(before, begun));
            equations.keep_size(turned_camera(before));
            motion = equations.solve();
            if (!(plane.distance(motion, before) >= kSettled * (1 << level))) break;
        }
    }
    if (!(plane.distance(motion, begun) <= kMostImprovement * plane.unit())) return std::nullopt;
    return plane.to_pixels(motion);
}

// Each level improves on the one before it as far as its tiles know better.
LocalShifts TileRegistration::follow(const NoisePyramid& frame, const Homography& map) const {
    LocalShifts shifts;
    for (int level = tiles_.levels() - 1; level >= 0; --level) {
        shifts = shifts.doubled(tiles_.grid(level));
        parallel_each(shifts.tiles().height, [&](int y) {
            for (int x = 0; x < shifts.tiles().width; ++x)
                follow_tile(level, frame[static_cast<std::size_t>(level)], map, {x, y}, shifts.tile(x, y));
        });
    }
    return shifts;
}

void TileRegistration::follow_tile(int level, const cv::Mat& frame, const Homography& map, cv::Point place,
                                   cv::Point2f& shift) const {
    constexpr double kUsualMisfit = 1.5; // noise alone
    // Most of the picture goes with the camera, also where a part of a larger tile did not.
    const cv::Point corner = corner_of(place);
    PictureTile tile = tiles_.compare(level, frame, map, corner, {0, 0});
    if (shift != cv::Point2f(0, 0)) {
        const PictureTile shifted = tiles_.compare(level, frame, map, corner, shift);
        if (shifted.count > 0 && shifted.misfit < 0.9 * tile.misfit)
            tile = shifted;
        else
            shift = {0, 0};
    }
    if (tile.count == 0) return;
    tile.noise = 0; // where the two lie apart, most of it is none
    for (const auto& [direction, more, variance] : tile.look(kUsualMisfit)) {
        if (variance == 0) continue;
        // It counts as far as it stands out from its error.
        const double share = std::max(1 - 4 * variance / std::max(more * more, variance), 0.0);
        shift += cv::Point2f(direction * (share * more));
    }
    if (cv::norm(shift) * (1 << level) > kMostLocalShift) shift = {0, 0};
}

cv::Point2d LocalShifts::at(cv::Point2d p) const {
    if (shifts_.empty()) return {0, 0};
    const cv::Point2d tiles = (p - middle_of({0, 0})) / kPictureTile;
    const double x = std::clamp(tiles.x, 0.0, shifts_.cols - 1.0);
    const double y = std::clamp(tiles.y, 0.0, shifts_.rows - 1.0);
    const int col = std::min(static_cast<int>(x), std::max(shifts_.cols - 2, 0));
    const int row = std::min(static_cast<int>(y), std::max(shifts_.rows - 2, 0));
    const int right = std::min(col + 1, shifts_.cols - 1);
    const int below = std::min(row + 1, shifts_.rows - 1);
    const auto tile = [&](int i, int j) { return cv::Point2d(shifts_.at<cv::Point2f>(j, i)); };
    const cv::Point2d upper = tile(col, row) + (tile(right, row) - tile(col, row)) * (x - col);
    const cv::Point2d lower = tile(col, below) + (tile(right, below) - tile(col, below)) * (x - col);
    return upper + (lower - upper) * (y - row);
}

LocalShifts LocalShifts::doubled(cv::Size tiles) const {
    LocalShifts result(tiles);
    for (int y = 0; y < tiles.height; ++y)
        for (int x = 0; x < tiles.width; ++x) result.tile(x, y) = cv::Point2f(2 * at(to_level(middle_of({x, y}), 1)));
    return result;
}

} // namespace nyxe::registration
