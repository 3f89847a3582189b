// VANTO, the processor's best burst merge: frames of one exposure become one frame with less noise. Every frame is laid
// on the reference to a fraction of a sample, and counts in each small block as far as noise explains its difference
// from the reference. Where few frames count, the surroundings help out.
//
// The plain method moves whole Bayer cells by one perspective map a frame, compares what a display would show, and
// takes strengths that are tuned by hand.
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
// KEL_NYXE_ERR_CANCELLED, and with a central region kNoMergeThread or kCentralRegionFailed. After a failure the output
// may hold a part of the picture.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "base/methods.h"
#include "nyxe/nyxe.h"
#include "vanto/tone.h"

namespace nyxe {

enum : int {
    kNoMergeThread = 8193, // the central region's thread could not be started
    kCentralRegionFailed = -999
};

struct VANTOrawInfo {
    std::array<std::uint32_t, 4> u32BlackLevel = {}; // by position in the Bayer cell, in the frames' own depth
    float fISPGain = 1;                              // digital gain that the merged frame gets, above black
    float fSensorGain = 1;                           // of the frames
    std::array<float, 4> fWBGain = {1, 1, 1, 1};     // white balance, by position; the plain method sees colours so
    float fGainFactor = 1;                           // what else belongs to the capture's gain
};

// A finished picture that gets the light of the last frame, see vanto/last_frame.h.
struct FusionImages {
    OvlxImage reference, last, picture;
};

struct BurstRunParams {
    int gainLevel = 33;      // 0..100: how far the noise that is left is calmed from the surroundings
    float distanceScale = 1; // how much a difference beyond noise counts against a frame
    int DiffTor = 0;         // times the noise's variance that a frame may differ by and still count in full
    std::optional<vanto::BurstTone> tone; // for a picture that is shown as it is; without memory the output lacks it

    // To the plain method gainLevel tells how far frames may differ at all, distanceScale counts only where it looks
    // for places that few frames support, and DiffTor is in levels of 8 bits that a display shows.

    bool centralRegion = false;               // plain method: the middle of the picture gets a thread of its own
    std::optional<FusionImages> fusionImages; // the last frame isn't merged, but gives its light to this picture
};

struct VANTOHandle;

const ModuleVersionInfo& KVANTO_GetVersion();

// All other calls take the handle, which serves one burst. A null manager means the heap.
int KVANTO_VANTOPLUS_Init(void* memory_manager, VANTOHandle*& handle, Method method = Method::kBest);

void KVANTO_SetRawInfo(VANTOHandle& handle, const VANTOrawInfo& info);

// `cancelled` is asked now and then on the thread of the two calls below. Once it says yes, they end with
// KEL_NYXE_ERR_CANCELLED.
void KVANTO_SetCancelled(VANTOHandle& handle, std::function<bool()> cancelled);

// The sharpest of the first `candidates` frames, for callers that have no reference of their own. All are RAW frames of
// one size and format.
int SelectReferenceFrame(const std::vector<OvlxImage>& frames, int candidates, const VANTOrawInfo& info);

enum class VantoWorkMode {
    kAllFramesReady,
    // The camera still takes the burst. The plain method merges it, whichever was chosen: each frame is aligned and
    // compared as soon as it is there, and counts more where it is sharper. The gains of the capture take the place of
    // DiffTor, and the merged frame gets no digital gain.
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

// Returns 4 for no handle, which does no harm.
int KVANTO_VANTOPLUS_Uninit(VANTOHandle* handle);

} // namespace nyxe
