#include "registration/corner_rules.h"

#include <cstddef>

#include "registration/corner_motion.h"

namespace nyxe::registration {

namespace {

constexpr TrackRules kCellCorners = {CornerKind::kCells, 128, 44, 16};
// Where the darker exposures are black, peaks would follow their noise.
constexpr TrackRules kCellsAlone = {CornerKind::kCells, 128, 44};
constexpr TrackRules kPeakCorners = {CornerKind::kPeaks, 97, 84};

// By CornerUser.
constexpr CornerRules kRules[] = {
    {kCellsAlone, {.sample = 5, .most_turn = 4, .shift = 3}, true},
    {kCellCorners, {.sample = 5, .most_turn = 4, .shift = 0}, false},
    {kCellCorners, {.sample = 5, .most_turn = 4, .shift = 0}, false},
    {kPeakCorners, {.sample = 4, .most_turn = 4, .shift = 0}, false},
    // What the search of the whole picture has missed is often a strong turn.
    {kCellsAlone, {.sample = 5, .most_turn = 7, .shift = 0}, false},
};

} // namespace

const CornerRules& corner_rules(CornerUser user) { return kRules[static_cast<std::size_t>(user)]; }

} // namespace nyxe::registration
