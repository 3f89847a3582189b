// Quietnet: the learned denoiser for one RAW frame. Its calls, in order: Init, Prepare, any number of Process, Release,
// Uninit; after Release, Prepare makes it ready again.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "nyxe/nyxe.h"

namespace nyxe {

struct QuietnetContext;

constexpr int kQuietnetArea = 64; // samples

struct QuietnetParam {
    std::uint32_t iInputBits = 14;
    std::uint32_t iOutputBits = 14;
    std::uint32_t iBlack = 0; // of the noisy samples, whose white lies as much higher; the others have 0
    float fTotalGain = 0;
    float fGainR = 1;
    float fGainG = 1;
    float fGainB = 1;
    std::int32_t iHeight = 3000;
    std::int32_t iWidth = 4000;
    std::uint32_t iModelindex = 1; // 11, 12 for low gains, or 40 for high ones
    // 0: on the GPU, 1: on tensor processor and GPU, 2: on the tensor processor. What is missing is replaced, in the
    // end by the processor.
    std::uint32_t iUse_hta = 0;
    std::uint32_t iBayerPhase = 1; // 1 RGGB, 2 GRBG, 3 GBRG, 0 BGGR
    std::uint32_t iAdd_noise = 0;
    // Not 0 for the areas of kQuietnetArea samples each way that have to be denoised, counted from the first red one;
    // empty for the whole frame. The others may keep their noise.
    View<const std::uint8_t> shown;
};

const ModuleVersionInfo* Quietnet_GetVersion();

// After a failure the context may exist all the same: hand whatever was stored to Quietnet_Uninit.
int Quietnet_Init(QuietnetContext*& context, const QuietnetParam& param);

// Takes its buffers from the memory manager, null being the heap, but for those that the tensor processor works in.
int Quietnet_Prepare(void* memory_manager, QuietnetContext* context, const QuietnetParam& param);

// Denoises a frame into the memory of another one, which is worth nothing after any other result than 0. Two threads
// may each hand in a frame: the tiles of the later one follow those of the other at once. Before each tile `callback`,
// which may be null, is asked on one of several threads: 6 from it, or Quietnet_Release on another thread, ends the
// work early with KEL_NYXE_ERR_CANCELLED.
int Quietnet_Process(QuietnetContext* context, const QuietnetParam& param, View<const std::uint16_t> noisy,
                     View<std::uint16_t> denoised, KEL_NYXE_ProgressCallback callback, void* callback_parameter);

// Ends what still runs, waits for it and gives the buffers back.
int Quietnet_Release(void* memory_manager, QuietnetContext* context, const QuietnetParam& param);

int Quietnet_Uninit(QuietnetContext* context, const QuietnetParam& param);

} // namespace nyxe
