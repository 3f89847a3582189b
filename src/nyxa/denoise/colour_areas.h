// What is known of the colours of a denoised frame in small areas.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

enum ColourFact {
    kRedMean,
    kGreenMean,
    kBlueMean,
    kRedNoise, // how much the denoiser took away on average; less where other colours begin
    kBlueNoise,
    kRedSlope, // by how much red changes where green does
    kBlueSlope,
    kColourFacts
};

class ColourAreas {
public:
    static constexpr int kSide = 8; // Bayer cells, and those of a vector

    // `noisy` is the frame as it was before.
    ColourAreas(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

    int cols() const { return cols_; }
    int rows() const { return rows_; }
    float* row(ColourFact fact, int y) { return facts_.data() + (y * kColourFacts + fact) * cols_; }
    const float* row(ColourFact fact, int y) const { return facts_.data() + (y * kColourFacts + fact) * cols_; }

    // Along a row of cells, between the centres of the areas. The outer ones count once more at both ends.
    void along(int y, ColourFact fact, float* values) const;

private:
    void spare_edges(int y);

    int cols_;
    int rows_;
    std::vector<float> facts_;
};

} // namespace nyxe
