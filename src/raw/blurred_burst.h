// Merges a burst in which the hand moved while the shutter was open, patch by patch and wave by wave. A blurred frame
// has lost waves along the way that the hand took and kept the others. So it helps with those that it still holds, and
// where there is no texture to lose, with all of them.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "raw/waves.h"

namespace nyxe::raw {

using ColourValues = std::array<float, 4>; // by position in the Bayer cell

// One patch of the scene as every frame shows it; the first one is the reference.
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

private:
    // The mean is kept apart: it would leak into the slow waves, and blur does not change it.
    void take(Waves& samples, std::size_t frame, std::size_t colour);

    std::vector<std::array<Waves, 4>> waves_;
    std::vector<ColourValues> means_;
};

// The variance of the noise of samples, from the finest waves of their patch: they hold little else.
float noise_in(const Waves& waves);

// How each frame of the burst is blurred beside the reference, and what follows for the merge.
class BurstBlur {
public:
    // For one degree of texture.
    struct Frame {
        WaveFilter shown; // what of the reference the frame shows
        WaveFilter taken; // how much of the frame the merge takes
        WaveFilter given; // and how much of the reference for it
    };
    struct Shares {
        std::vector<Frame> frames;
        float noise = 1; // share of a single frame's variance that is left
    };

    float kept = 1;    // of its fine structure, that a frame shows on average
    float texture = 0; // usual strength of fine structure, beside the expected noise
    std::vector<Shares> shares;

    // By the patch's fine structure, in units of the expected noise.
    const Shares& for_texture(float found) const;
};

// Looks at patches from all over the picture.
class BlurMeter {
public:
    explicit BlurMeter(std::size_t frames) : own_(frames), mirrored_(frames) {}

    void add(const PatchStack& patch, const ColourValues& variances);
    void add(const BlurMeter& other);

    // `careful` tells how much worse lost detail is than noise.
    BurstBlur result(double careful) const;

private:
    std::vector<Waves> own_, mirrored_; // products with the reference's waves
    float patches_ = 0;
};

// What noise does not explain.
struct PatchDoubts {
    float strict = 1;          // how much a difference beyond noise counts against a frame
    float excused = 0;         // the part of it that does not, in units of the noise's variance
    std::vector<float> frames; // differences known beforehand; endless for a frame that does not show the patch
};

// Merges the patch: `merged` gets its samples, which count less towards the border. Returns the share of a single
// frame's noise that is left.
float merge_patch(const PatchStack& patch, const BurstBlur& blur, const ColourValues& variances,
                  const PatchDoubts& doubts, std::array<Waves, 4>& merged);

} // namespace nyxe::raw
