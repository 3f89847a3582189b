// The numbers by which corners are found, followed and believed.
#pragma once

namespace nyxe {
enum class CornerUser;
}

namespace nyxe::registration {

enum class CornerKind {
    kCells, // the strongest of each cell of a grid
    kPeaks, // the strongest of their surroundings, to a part of a pixel
};

struct TrackRules {
    CornerKind corners;
    int most_corners;
    int most_different_bits; // of the 256 that tell what a corner looks like
    bool whole_pixels;       // steps of the levels above the finest
    int most_steps;          // on each level
    double coarse_precision; // the step that ends them, in pixels
    double fine_precision;
    int farthest;             // pixels of a level that a corner may be corrected by, 0 for any number
    double least_determinant; // of the mean gradients around a corner, in gray levels per pixel
    int least_corner;         // twice their smaller eigenvalue
};

struct FitRules {
    int least_pairs;
    int sample;        // pairs that make a guess
    int most_guesses;  // as many as it takes to draw one good sample
    double confidence; // with this probability
    double tolerance;  // pixels between a pair and a map that it agrees with
    double spread;     // between the pairs of a sample, in shorter sides of the picture
    double bend;       // least tangent between three of them, so that they lie on no line
    double most_turn;  // tangent of the angle by which a side of the picture may turn
    double least_size; // share of its length that the side keeps, and the other way round
    double error;      // pixels that a pair is typically off: few pairs leave the rest to what hands usually do
    int shift;         // so many pairs give a shift at least when all agree, 0 where they don't
};

struct CornerRules {
    TrackRules track;
    FitRules fit;
    bool tells; // how many corners it has found, in the log
};

const CornerRules& corner_rules(CornerUser user);

} // namespace nyxe::registration
