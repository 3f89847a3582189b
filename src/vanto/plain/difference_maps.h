// How far frames depart from the reference where it can be seen: both are smoothed a little and compared as a display
// shows them.
#pragma once

#include <array>
#include <cstdint>

#include "base/buffer.h"
#include "base/view.h"
#include "raw/sharpness_ratio.h"

namespace nyxe::vanto::plain {

enum class GuideFilter { kMedian, kBox3, kBox5 }; // over samples of one colour; the last for the most noise

constexpr int kSameTone = 128; // in a difference map

// How a display shows 10-bit samples, with black at `black` and white a little before the last.
std::array<std::uint8_t, 1024> BuildToneLut(int black);

class ToneGuides {
public:
    ToneGuides() = default;

    // For tiles up to `width` samples across.
    ToneGuides(const raw::ToneGuide& tone, GuideFilter filter, int width, void* memory_manager);

    // False when memory ran out.
    explicit operator bool() const { return levels_ && sums_ && means_; }

    // One byte for each sample.
    void build(View<const std::uint16_t> tile, View<std::uint8_t> guide) const;

private:
    using Levels = std::array<std::uint8_t, 1 << 14>;

    template <int kReach> void box_row(View<const std::uint16_t> tile, int y) const;
    void median_row(View<const std::uint16_t> tile, int y) const;

    GuideFilter filter_ = GuideFilter::kMedian;
    Buffer<Levels> levels_; // by position in the Bayer cell
    Buffer<std::uint32_t> sums_;
    Buffer<std::uint16_t> means_;
};

// One byte for each Bayer cell, kSameTone where both guides are alike. `green` is the column of the first row's first
// green sample. Differences up to `dead_zone` don't count.
void CompareGuides(View<const std::uint8_t> reference, View<const std::uint8_t> guide, int green, int dead_zone,
                   View<std::uint8_t> differences);

// The greens of each cell as a display shows them.
void BuildGreenToneGuide(View<const std::uint16_t> tile, int green, const raw::ToneGuide& tone,
                         View<std::uint8_t> guide);

} // namespace nyxe::vanto::plain
