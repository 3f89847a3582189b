// What the demosaicing methods share.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/bayer.h"

namespace nyxe::raw {

enum Colour { kR = 0, kG = 1, kB = 2 };

inline std::uint16_t clip(int value) { return cv::saturate_cast<std::uint16_t>(value); }

// A Bayer frame that knows its colours.
class Mosaic {
public:
    Mosaic(const cv::Mat& frame, int bayer) : frame_(frame), colours_(bayer_spread(kColours, bayer)) {}

    int width() const { return frame_.cols; }
    int height() const { return frame_.rows; }
    const std::uint16_t* row(int y) const { return frame_.ptr<std::uint16_t>(y); }
    std::ptrdiff_t pitch() const { return static_cast<std::ptrdiff_t>(frame_.step1()); } // in samples

    int colour(int x, int y) const { return colours_[static_cast<std::size_t>((y & 1) * 2 + (x & 1))]; }
    // The first column from `x` on with red or blue in this row.
    int first_coloured(int x, int y) const { return colour(x, y) == kG ? x + 1 : x; }
    int first_green(int x, int y) const { return colour(x, y) == kG ? x : x + 1; }

private:
    static constexpr int kColours[3] = {kR, kG, kB};

    cv::Mat frame_;
    std::array<int, 4> colours_;
};

// Puts every sample into its place in `rgb` (CV_16UC3).
void place_samples(const Mosaic& mosaic, cv::Mat& rgb);

// Fills the missing colours of a border of `width` pixels with the means of their neighbours.
enum class Mean { kRounded, kTruncated };
void border_interpolate(const Mosaic& mosaic, int width, Mean mean, cv::Mat& rgb);

// The methods. `rgb` has the frame's size.
void AHD_Demosaic(const Mosaic& mosaic, cv::Mat& rgb);
void PPG_Demosaic(const Mosaic& mosaic, cv::Mat& rgb);
void RCD_Demosaic(const Mosaic& mosaic, cv::Mat& rgb);

} // namespace nyxe::raw
