// A scale on which the noise of a frame is the same at every brightness, so that one threshold suits it.
#pragma once

#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::raw {

// The variance of a sample's noise: slope * sample + offset.
struct SampleNoise {
    float slope = 0;
    float offset = 0;
};

// Of one position of the Bayer cell (0..3, raster order), from the frame itself: gains and exposure count as they are.
SampleNoise measure_noise(const cv::Mat& frame, int position, int white);

struct NoiseScale {
    // The largest standard deviation that noise can have on a scale, which ends at 32767.
    static float largest_unit(const SampleNoise& noise, int white);

    NoiseScale(const SampleNoise& noise, int white, float unit);

    std::vector<std::uint16_t> to;   // from a sample to the scale
    std::vector<std::uint16_t> back; // and back
};

} // namespace nyxe::raw
