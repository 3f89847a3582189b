// A patch of the scene as every frame of a burst shows it, taken apart into waves.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "raw/waves.h"

namespace nyxe::raw {

using ColourValues = std::array<float, 4>; // by position in the Bayer cell

// The first frame is the reference.
class PatchStack {
public:
    explicit PatchStack(std::size_t frames) : waves_(frames), means_(frames) {}

    std::size_t size() const { return waves_.size(); }
    const Waves& waves(std::size_t frame, std::size_t colour) const { return waves_[frame][colour]; }
    float mean(std::size_t frame, std::size_t colour) const { return means_[frame][colour]; }

    // read(x, y) returns the sample of that colour in a cell of the patch.
    template <class Read> void load(std::size_t frame, std::size_t colour, Read&& read) {
        Waves samples;
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x) samples.values[y][x] = static_cast<float>(read(x, y));
        take(samples, frame, colour);
    }

    // Moves what a frame shows to the left and up by a part of a cell.
    void shift(std::size_t frame, float left, float up) {
        for (Waves& colour : waves_[frame]) raw::shift(colour, left, up);
    }

private:
    // The mean is kept apart: it would leak into the slow waves, and blur does not change it.
    void take(Waves& samples, std::size_t frame, std::size_t colour);

    std::vector<std::array<Waves, 4>> waves_;
    std::vector<ColourValues> means_;
};

// The variance of the noise of samples, from the finest waves of their patch: they hold little else.
float noise_in(const Waves& waves);

} // namespace nyxe::raw
