// How frames are blurred beside a sharp one, from patches all over the picture.
#pragma once

#include <cstddef>
#include <vector>

#include "raw/common_waves.h"

namespace nyxe::raw {

// Blur leaves a patch as bright as it was, unlike people who pass. They would make a burst look blurred. `variances`
// are those of the noise.
bool stood_still(const PatchStack& patch, const ColourValues& variances);

class BlurMeter {
public:
    // The first one is the sharp one.
    explicit BlurMeter(std::size_t frames) : products_(frames) {}

    std::size_t frames() const { return products_.size(); }

    // `variances` are those of the noise.
    void add(const PatchStack& patch, const ColourValues& variances);
    void add(const BlurMeter& other);

    // Share of its fine structure that a frame shows on average.
    float kept() const;

    // Share of each wave that a frame shows, less than 0 where blur has turned it round.
    WaveTable shown(std::size_t frame) const;

private:
    float error(double squares) const;

    std::vector<WaveTable> products_{}; // with the sharp frame's waves
    float squares_ = 0;                 // of the patches' shares
    // Shares of what all frames show of a patch on average, where there is something to lose.
    std::vector<float> own_, others_;
};

} // namespace nyxe::raw
