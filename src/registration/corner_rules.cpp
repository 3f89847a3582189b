#include "registration/corner_rules.h"

#include <cstddef>

#include "registration/corner_motion.h"

namespace nyxe::registration {

namespace {

constexpr double kDegree = 3.14 / 180;

constexpr TrackRules kCellCorners = {
    .corners = CornerKind::kCells,
    .most_corners = 128,
    .most_different_bits = 44,
    .whole_pixels = true,
    .most_steps = 10,
    .coarse_precision = 0.4,
    .fine_precision = 0.04,
    .farthest = 10,
    .least_determinant = 256,
    .least_corner = 20,
};

constexpr FitRules kFivePairs = {
    .least_pairs = 5,
    .sample = 5,
    .most_guesses = 1000,
    .confidence = 0.99,
    .tolerance = 1,
    .spread = 1.0 / 16,
    .bend = kDegree,
    .most_turn = 4 * kDegree,
    .least_size = 0.95,
    .error = 0.1,
    .shift = 0,
};

// Corners that look less alike, and a fit that forgives more.
constexpr TrackRules kPeakCorners = {
    .corners = CornerKind::kPeaks,
    .most_corners = 97,
    .most_different_bits = 84,
    .whole_pixels = false,
    .most_steps = 20,
    .coarse_precision = 0.01,
    .fine_precision = 0.01,
    .farthest = 0,
    .least_determinant = 1,
    .least_corner = 6, // anything less and noise is followed, which stands still in every frame
};

constexpr FitRules kFourPairs = {
    .least_pairs = 9,
    .sample = 4,
    .most_guesses = 30,
    .confidence = 0.995,
    .tolerance = 2.5,
    .spread = 0,
    .bend = 1e-6,
    .most_turn = 4 * kDegree,
    .least_size = 0.95,
    .error = 0.1,
    .shift = 0,
};

constexpr FitRules with_shift(FitRules rules) {
    rules.shift = 3;
    return rules;
}

// What the search of the whole picture has missed is often a strong turn.
constexpr FitRules with_strong_turns(FitRules rules) {
    rules.most_turn = 7 * kDegree;
    return rules;
}

// By CornerUser.
constexpr CornerRules kRules[] = {
    {kCellCorners, with_shift(kFivePairs), true},
    {kCellCorners, kFivePairs, false},
    {kCellCorners, kFivePairs, false},
    {kPeakCorners, kFourPairs, false},
    {kCellCorners, with_strong_turns(kFivePairs), false},
};

} // namespace

const CornerRules& corner_rules(CornerUser user) { return kRules[static_cast<std::size_t>(user)]; }

} // namespace nyxe::registration
