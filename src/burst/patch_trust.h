// Whether the difference between two patches can be noise.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <vector>

#include "burst/patch_grid.h"

namespace nyxe::burst {

// The variance of a luminance value m of 0..1023 that counts as noise: slope * m + offset.
struct NoiseModel {
    float slope;
    float offset;

    float variance(float luminance) const { return slope * luminance + offset; }
};

// The variance of a sample whose mean is `mean` (0..16383) that counts as noise.
inline float sample_variance(const NoiseModel& noise, float mean) {
    // The scale of the offset is that between the variances of 14 and 10 bits. Applied to the slope as well it makes
    // the colours of bright patches lenient, which they need: their noise is amplified by white balance.
    constexpr float kScale = 256.46945f;
    return kScale * noise.variance(mean);
}

// Noise grows from the centre to the corners, where lens shading is made up for by gain: from 1 to 2.
class CornerNoise {
public:
    CornerNoise(int width, int height)
        : x_(static_cast<float>(width - 1) * 0.5f), y_(static_cast<float>(height - 1) * 0.5f) {}

    float at(int x, int y) const {
        const float dx = static_cast<float>(x) - x_;
        const float dy = static_cast<float>(y) - y_;
        return 1.0f + (dx * dx + dy * dy) / (x_ * x_ + y_ * y_);
    }

private:
    float x_; // the centre
    float y_;
};

// What was measured over the cells of a patch.
struct PatchMeans {
    float own;   // of the reference
    float other; // of the frame
    float apart; // of the differences' squares for luminance, of their sizes for a colour
};

// How a patch differs from the reference.
struct Difference {
    float mean;  // of the reference
    float size;  // the mean square, in units of the noise model's variance
    float shift; // the squared difference of the means, in units of what noise of that size does to them
};
Difference luminance_difference(const PatchMeans& means, float variance);
Difference colour_difference(const PatchMeans& means, const NoiseModel& noise);

// What differences measure where nothing moves, by brightness, since no model knows every sensor. Most of a picture
// stands still, and motion and texture only add: the quiet quarter knows.
class UsualSize {
public:
    UsualSize() = default;
    explicit UsualSize(const std::vector<std::vector<Difference>>& frames); // of every patch

    float at(float mean) const { return sizes_[class_of(mean)]; }

private:
    static constexpr std::size_t kClasses = 15; // a stop each

    static std::size_t class_of(float mean) {
        const auto whole = static_cast<std::uint32_t>(std::max(mean, 1.0f));
        return std::min<std::size_t>(std::bit_width(whole) - 1, kClasses - 1);
    }

    std::array<float, kClasses> sizes_{};
};

// 1 for what is as usual, near 0 for what must have moved. Faint movers hide in the noise of single pixels, but not in
// the mean of a patch.
float trust(const Difference& difference, const UsualSize& usual);

} // namespace nyxe::burst
