// Simulated bursts as VANTO takes them.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "simulator/capture.h"
#include "simulator/measure.h"
#include "vanto/vanto.h"

namespace nyxe {

struct Light {
    float scene; // factor on the light of the scene
    float sensor_gain;
};
// Scene light times gain is 2 in both presets: 0.125 x 16 and 0.5 x 4.
constexpr Light kDark = {0.125f, 16};
constexpr Light kBright = {0.5f, 4};

inline sim::SimulatedCapture hold_burst(const sim::Scene& scene, const Light& light, std::uint32_t seed = 1,
                                        int count = 6) {
    sim::CaptureSettings settings = sim::burst(count);
    settings.sensor_gain = light.sensor_gain;
    settings.seed = seed;
    return sim::simulate(scene.dimmed(light.scene), settings);
}

// Black level and gain come from the first frame alone, which must exist and is taken to speak for
// the whole burst.
inline VANTOrawInfo raw_info(const tools::Capture& capture) {
    VANTOrawInfo info;
    std::copy_n(capture.frames[0].info.blackLevel, 4, info.u32BlackLevel.begin());
    info.fSensorGain = capture.frames[0].info.sensorGain;
    return info;
}

struct VantoResult {
    int result = 0;
    std::vector<std::uint16_t> samples; // tight rows
};

// `arm` is called just before VANTO is, and may make allocations fail.
inline VantoResult run_vanto(tools::Capture& capture, const BurstRunParams& params = {},
                             const std::function<void()>& arm = {}, VantoWorkMode mode = VantoWorkMode::kAllFramesReady,
                             Method method = Method::kBest) {
    VantoResult run;
    // The filler 0xAAAA shows afterwards whether VANTO wrote to the output.
    run.samples.assign(static_cast<std::size_t>(capture.width) * static_cast<std::size_t>(capture.height), 0xAAAA);
    std::vector<OvlxImage> frames;
    for (int i = 0; i < std::ssize(capture.frames); ++i) frames.push_back(capture.descriptor(i));
    // Format and size are those of the first frame; only the plane and its pitch, in bytes, are
    // set to fit `samples`.
    OvlxImage output = frames[0];
    output.planes[0] = reinterpret_cast<std::uint8_t*>(run.samples.data());
    output.pitches[0] = 2 * capture.width;
    VANTOHandle* handle = nullptr;
    // The vectors above are already allocated, so a fault armed here counts VANTO's allocations
    // and not theirs.
    if (arm) arm();
    run.result = KVANTO_VANTOPLUS_Init(nullptr, handle, method);
    // The handle is dereferenced only once Init has succeeded; the first failure skips the later
    // stages and stays in `result`.
    if (run.result == KEL_NYXE_OK) {
        KVANTO_SetRawInfo(*handle, raw_info(capture));
        KVANTO_WorkModeSet(*handle, mode);
        for (int i = 0; i < std::ssize(frames); ++i) KVANTO_FrameReady(*handle, i);
    }
    if (run.result == KEL_NYXE_OK) run.result = KVANTO_ProcessFrames_MT(*handle, frames, 0);
    if (run.result == KEL_NYXE_OK) run.result = KVANTO_RunVantoplusImage(*handle, params, output);
    // Reached on each path, a failed Init included, so that a run cut short gives back what it
    // holds.
    KVANTO_VANTOPLUS_Uninit(handle);
    return run;
}

// The picture points into `run.samples`, so `run` must outlive it.
inline sim::Picture picture_of(const VantoResult& run, const tools::Capture& capture) {
    return {{run.samples.data(), capture.width, capture.height}, capture.frames[0].info.blackLevel};
}

inline sim::PictureScore score_of(const VantoResult& run, sim::SimulatedCapture& capture) {
    const _tag_RAWImage single = capture.records()[0];
    return sim::score(picture_of(run, capture), sim::picture(single), capture.truth(0));
}

} // namespace nyxe
