// PLEXO: merges a burst of RAW frames around a reference frame, on the GPU.
#pragma once

#include <cstdint>

#include "base/methods.h"
#include "base/view.h"
#include "nyxe/nyxe.h"

namespace nyxe {

struct plexo_context;

// What the caller says of one burst. Everything is filled anew before each run.
struct plexo_param {
    static constexpr int kMaxFrames = 20;
    enum Flags : std::uint8_t { kLogMetadata = 1, kLogTimes = 2 };

    plexo_context* context = nullptr; // from plexo_initialize to plexo_uninitialize

    std::uint8_t flags = 0;
    Method method = Method::kBest;
    std::uint32_t blackLevel[4] = {}; // by position in the Bayer cell
    float wbGain[3] = {1, 1, 1};      // blue, green, red
    float sensorGain = 1;             // plexo_process multiplies it by 5
    float ispGain = 1;                // digital gain
    std::int32_t mergedBlack = 0;
    float gainDivisor = 1; // the larger, the less counts as noise, and the more detail is kept; 1 at least

    bool lscEnable = false;
    std::int32_t lscCols = 0; // the lens-shading grid, at most KEL_NYXE_LSC_POINTS points in all
    std::int32_t lscRows = 0;
    const float* lscGains[4] = {}; // R, Gr, Gb, B, row after row

    // RAW frames of one size and format with tight rows, rewritten by the run.
    std::int32_t frameCount = 0;
    std::int32_t refIndex = 0;
    OvlxImage inputImages[kMaxFrames] = {};
    // Descriptors of the frames' memory: above 0 where the GPU may use it in place, which saves the copy and memory.
    std::int32_t fds[kMaxFrames] = {};

    KEL_NYXE_ProgressCallback callback = nullptr; // asked before each frame but the reference; 6 ends the merge
    // Called with the merged frames: B, G and R, 16 bits each, in the frames' own bit depth, but all `mergedBlack`
    // higher, with what lies below black. They are gone afterwards.
    void (*finished)(View<const std::uint16_t> picture, void* userParam) = nullptr;
    void* userParam = nullptr;
};

ModuleVersionInfo plexo_version();

// Resets `param` to its defaults and prepares the GPU. `demosaicMode`: 0 PPG, 1 AHD. Returns kUnavailable when this
// device has no OpenCL or no kernels made for it.
int plexo_initialize(plexo_param* param, std::int32_t demosaicMode);

// Whether all memory may be used in place, not only what is shared by a descriptor: a processor plays the GPU.
bool plexo_reaches_all_memory(const plexo_param& param);

// 0: `finished` got the merged frames; when the run was cancelled, those merged until then.
// KEL_NYXE_ERR_INVALID_PARAM, KEL_NYXE_ERR_NOT_READY, kUnavailable: nothing was touched.
// kGpuFailed: the frames hold no picture.
int plexo_process(plexo_param* param);

void plexo_uninitialize(plexo_param* param);

} // namespace nyxe
