// LUMFA: merges 1 to 16 RAW frames of one scene into the first of them. The pipeline uses it for the middle exposures.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "base/methods.h"
#include "base/records.h"
#include "lumfa/denoise_hook.h"

namespace nyxe {

constexpr int LUMFA_MaxInput = 16;

// Steps of a run, combined by |.
enum LumfaStep : std::uint32_t { kLumfaMerge = 1, kLumfaLensShading = 2, kLumfaDenoise = 4, kLumfaTone = 8 };

// What a run writes to the log, combined by |.
enum LumfaVerbose : std::uint32_t { kLumfaTellRecord = 1, kLumfaTellTimes = 2 };

// One run. Colours go blue, green, red. Some fields are only written down in the log.
struct md {
    std::uint32_t verbose = 0;
    std::uint32_t spatial = 1;  // 0: merge by frequencies, else by pixels
    std::int32_t tilesize = 32; // of the coarse search: 16, 32 or 64
    std::uint32_t stepmask = kLumfaMerge | kLumfaLensShading | kLumfaDenoise | kLumfaTone;
    float csvar = 8;              // how much more noise than the model's is still taken for noise
    float bdlarge = 1;            // how much more noise the corners have than the middle; only the plain method asks
    std::int32_t chkcount = 4;    // for the log
    std::int32_t chktime = 60000; // milliseconds; frames that are not matched by then are left out
    std::array<std::int32_t, 4> blacklevel{}; // by position in the Bayer cell
    std::array<std::int32_t, 4> whitelevel{}; // not above the black level: the largest value of the format
    std::array<float, 3> wbbgr = {1, 1, 1};
    float ispgain = 1; // applied to the result
    float sensorgain = 1;
    float adrcgain = 1; // for the log, as all up to the number of faces
    float shutter = 0;
    float luxindex = 0;
    std::int32_t scenemode = 0;
    std::int32_t camerastate = 0;
    std::int32_t cameramode = 0;
    std::int32_t facecnt = 0;
    std::int32_t count = -4;
    // The reference; one beyond the last means the last, -n the sharpest of the first n + 1, and -count or less the
    // middle one. Afterwards the one chosen.
    std::int32_t idxref = -4;
    std::array<OvlxImage, LUMFA_MaxInput> input{};
    // Where input[0] holds the result after the run. The plain method leaves out what filters reach over its edge.
    __tag_rect croprect{};
    OvlxImage lsctable{}; // lens shading: planes of float gains, red, green beside red, green beside blue, blue
    Method method = Method::kBest;

    std::unique_ptr<lumfa_workspace> workspace; // of the denoise step, from lumfa_init to lumfa_release
};

// Sets every field to its default.
int lumfa_init(md& record);

// Returns 0, 2 for a record that it cannot work with (no frame is touched then) or 4 when memory runs out. All frames
// serve as working memory. After the plain method input[1] holds the merged frame as it was before the denoise and tone
// steps.
int lumfa_run(md& record);

int lumfa_release(md& record);

// How many cores the runs of this process may use from now on; all of them when `threads` is negative.
void lumfa_set_threads(std::int32_t threads);

ModuleVersionInfo lumfa_version();

} // namespace nyxe
