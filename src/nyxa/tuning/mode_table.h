// What light and camera mode do to the tuning: plain functions of a scene.
#pragma once

#include <cstdint>
#include <vector>

#include "nyxa/tuning/tuning.h"

namespace nyxe::tuning {

// What is known of a capture before it is merged. The last frame has the longest exposure.
struct Scene {
    std::int64_t gain;   // total gain of the last frame, whole
    std::int64_t lux;    // its lux index: the higher, the darker
    double sensor_gain;  // of the last frame
    double total_gain;   // the same as `gain`, with its fraction
    double digital_gain; // of the last frame
    bool faces;
    bool gpu; // merges

    // The share of the denoised frame that most modes start from.
    int denoised() const;
    // How much the noise exceeds that of a gain of 64, in hundreds.
    double excess() const;
};

// Every mode.
void tune_for_light(const Scene& scene, CaptureTuning& tuning);

// What some camera modes change after that.
struct ModeTuning {
    std::vector<int> modes;
    void (*tune)(const Scene& scene, CaptureTuning& tuning);
};
const std::vector<ModeTuning>& mode_table();

} // namespace nyxe::tuning
