// VANTO, the processor's best burst merge: frames of one exposure become one frame with less noise. Every frame is laid
// on the reference to a fraction of a sample, and counts in each small block as far as noise explains its difference
// from the reference. Where few frames count, the surroundings help out.
//
//     VANTOHandle* vanto = nullptr;
//     int result = KVANTO_VANTOPLUS_Init(nullptr, vanto);
//     if (result == 0) {
//         KVANTO_SetRawInfo(*vanto, info);
//         result = KVANTO_ProcessFrames_MT(*vanto, frames, 0);
//     }
//     if (result == 0) result = KVANTO_RunVantoplusImage(*vanto, params, output);
//     KVANTO_VANTOPLUS_Uninit(vanto);
//
// Results: 0, KEL_NYXE_ERR_INVALID_PARAM for frames that do not fit together, KEL_NYXE_ERR_NO_MEMORY, or
// KEL_NYXE_ERR_CANCELLED. After the last two the output may hold a part of the picture.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "nyxe/nyxe.h"
#include "vanto/tone.h"

namespace nyxe {

struct VANTOrawInfo {
    std::array<std::uint32_t, 4> u32BlackLevel = {}; // by position in the Bayer cell, in the frames' own depth
    float fISPGain = 1;                              // digital gain that the merged frame gets, above black
    float fSensorGain = 1;                           // of the frames
};

struct BurstRunParams {
    int gainLevel = 33;      // 0..100: how far the noise that is left is calmed from the surroundings
    float distanceScale = 1; // how much a difference beyond noise counts against a frame
    int DiffTor = 0;         // times the noise's variance that a frame may differ by and still count in full
    std::optional<vanto::BurstTone> tone; // for a picture that is shown as it is; without memory the output lacks it
};

struct VANTOHandle;

const ModuleVersionInfo& KVANTO_GetVersion();

// All other calls take the handle, which serves one burst. A null manager means the heap.
int KVANTO_VANTOPLUS_Init(void* memory_manager, VANTOHandle*& handle);

void KVANTO_SetRawInfo(VANTOHandle& handle, const VANTOrawInfo& info);

// `cancelled` is asked now and then on the thread of the two calls below. Once it says yes, they end with
// KEL_NYXE_ERR_CANCELLED.
void KVANTO_SetCancelled(VANTOHandle& handle, std::function<bool()> cancelled);

// The sharpest of the first `candidates` frames, for callers that have no reference of their own. All are RAW frames of
// one size and format.
int SelectReferenceFrame(const std::vector<OvlxImage>& frames, int candidates, const VANTOrawInfo& info);

enum class VantoWorkMode {
    kAllFramesReady,
    // The camera still takes the burst: each frame is aligned and compared as soon as it is there, and counts more
    // where it is sharper. The gains of the capture take the place of DiffTor, and the merged frame gets no digital
    // gain.
    kOneByOne,
};
void KVANTO_WorkModeSet(VANTOHandle& handle, VantoWorkMode mode);

// Hands over one frame, from any thread. KVANTO_ProcessFrames_MT waits for all of them when they come one by one, so
// none may be left out, not even one that went wrong: it counts as far as it agrees with the reference.
void KVANTO_FrameReady(VANTOHandle& handle, int frame);

// Aligns the frames to the one with index `reference`. They are only read, here and in the next call. A frame whose
// motion cannot be found counts where it lies on the reference by itself.
int KVANTO_ProcessFrames_MT(VANTOHandle& handle, const std::vector<OvlxImage>& frames, int reference);

// The part of the picture that all aligned frames show. The merge reaches beyond it, with the frames that are there.
__tag_rect KVANTO_ValidRect(const VANTOHandle& handle);

// Merges them into a frame like them that shares no memory with them. `weights`, if there are any, get a value for each
// 4 x 4 samples: how much the frames counted there on average, 255 for as much as the reference.
int KVANTO_RunVantoplusImage(VANTOHandle& handle, const BurstRunParams& params, const OvlxImage& output,
                             View<std::uint16_t> weights = {});

// Null is fine.
void KVANTO_VANTOPLUS_Uninit(VANTOHandle* handle);

} // namespace nyxe
