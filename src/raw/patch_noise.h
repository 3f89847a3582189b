// The noise of samples by colour, brightness and place: lens shading is made up for by gain.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "raw/patch_stack.h"

namespace nyxe::raw {

class PatchNoise {
public:
    static constexpr std::size_t kStops = 15;

    // Cells of the picture.
    PatchNoise(int width, int height) : width_(width), height_(height) {}

    // From what the first frame shows of a patch, whose first cell is given.
    void learn(int x, int y, const PatchStack& patch);
    void learn(const PatchNoise& other);
    void settle();

    // The variance of its samples.
    ColourValues at(int x, int y, const PatchStack& patch) const;

    // By the patch's mean, which doubles from one value to the next: for the middle of the picture. In the corners it
    // is twice as much.
    const std::array<ColourValues, kStops>& in_the_middle() const { return variance_; }

private:
    static std::size_t stop_of(float mean);
    float corner(int x, int y) const;

    int width_, height_;
    std::array<std::array<std::vector<float>, kStops>, 4> found_;
    std::array<ColourValues, kStops> variance_{};
};

} // namespace nyxe::raw
