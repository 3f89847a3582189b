// The numbers by which corners are found, followed and believed.
#pragma once

namespace nyxe {
enum class CornerUser;
}

namespace nyxe::registration {

enum class CornerKind {
    kCells, // the strongest of each cell of a grid, which must have clear edges to be followed
    kPeaks, // the strongest of their surroundings, to a part of a pixel, followed wherever they seem to go
};

struct TrackRules {
    CornerKind corners;
    int most_corners;
    int most_different_bits; // of the 256 that tell what a corner looks like
    int enough = 0;          // of fewer corners, most may show who passes: peaks take their place
};

struct FitRules {
    int sample;    // pairs that make a guess: 4, or 5 that lie apart
    int most_turn; // degrees by which a side of the picture may turn
    int shift;     // so many pairs give a shift at least when all agree, 0 where they don't
};

struct CornerRules {
    TrackRules track;
    FitRules fit;
    bool tells; // how many corners it has found, in the log
};

const CornerRules& corner_rules(CornerUser user);

} // namespace nyxe::registration
