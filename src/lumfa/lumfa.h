// LUMFA: merges 1 to 16 RAW frames of one scene into the first of them. The pipeline uses it for the middle exposures.
#pragma once

#include <array>
#include <cstdint>

#include "base/records.h"

namespace nyxe {

constexpr int LUMFA_MaxInput = 16;

// Steps of a run, combined by |.
enum LumfaStep : std::uint32_t { kLumfaMerge = 1, kLumfaLensShading = 2, kLumfaTone = 8 };

// What a run writes to the log, combined by |.
enum LumfaVerbose : std::uint32_t { kLumfaTellRecord = 1, kLumfaTellTimes = 2 };

// One run. Colours go blue, green, red.
struct md {
    std::uint32_t verbose = 0;
    std::uint32_t spatial = 1;  // 0: merge by frequencies, else by pixels
    std::int32_t tilesize = 32; // of the coarse search: 16, 32 or 64
    std::uint32_t stepmask = kLumfaMerge;
    float csvar = 8.0f;                       // how much more noise than the model's is still taken for noise
    std::array<std::int32_t, 4> blacklevel{}; // by position in the Bayer cell
    std::array<std::int32_t, 4> whitelevel{}; // not above the black level: the largest value of the format
    std::array<float, 3> wbbgr = {1, 1, 1};
    float ispgain = 1; // applied to the result
    float sensorgain = 1;
    float luxindex = 0;
    std::int32_t cameramode = 0;
    std::int32_t count = 0;
    std::int32_t chktime = 60000; // milliseconds; frames that are not matched by then are left out
    std::int32_t idxref = 0; // the reference; -n chooses the sharpest of the first n + 1. Afterwards the one chosen
    std::array<OvlxImage, LUMFA_MaxInput> input{};
    const _tag_KEL_LenshadingTable* lsctable = nullptr;

    __tag_rect croprect{}; // after the run: where input[0] holds the result
};

// Returns 0, 2 for a record that it cannot work with (no frame is touched then) or 4 when memory runs out. All frames
// serve as working memory.
int lumfa_run(md& record);

ModuleVersionInfo lumfa_version();

} // namespace nyxe
