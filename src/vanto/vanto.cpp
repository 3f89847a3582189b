/*
 * Takes one burst through alignment, merge and finishing steps, with a handle that carries the
 * state from call to call. KVANTO_ProcessFrames_MT checks the frames, keeps views of them and
 * stores a motion for each; KVANTO_RunVantoplusImage merges by these motions, then applies the
 * tone curve and the last frame's light if asked to. Raw info and work mode have to be set before
 * the first of the two, which takes black levels and method from them. The frames' memory has to
 * last until the second is done.
 */
#include "vanto/vanto.h"

#include <algorithm>
#include <new>
#include <optional>

#include <opencv2/core.hpp>

#include "base/convert.h"
#include "base/guard.h"
#include "base/legal_notice.h"
#include "base/log.h"
#include "base/raw_format.h"
#include "vanto/alignment.h"
#include "vanto/arrivals.h"
#include "vanto/blurred_tiles.h"
#include "vanto/last_frame.h"
#include "vanto/plain/burst_denoise.h"
#include "vanto/plain/corner_alignment.h"
#include "vanto/tile_grid.h"
#include "vanto/tile_merge.h"
#include "vanto/valid_area.h"

namespace nyxe {

using namespace vanto;

struct VANTOHandle {
    VANTOHandle(void* manager, Method chosen) : memory_manager(manager), method(chosen) {}

    // Goes to the plain merge, the blur measurement and the tile mergers alike.
    void* memory_manager;
    Method method;
    VANTOrawInfo info;
    // The default says no, so the loops can ask without testing for a missing function.
    std::function<bool()> cancelled = [] { return false; };
    VantoWorkMode mode = VantoWorkMode::kAllFramesReady;
    Arrivals arrivals;
    OvlxImage format{}; // of the frames
    Burst burst;
    // Parallel to burst.frames. Empty means that no alignment succeeded, and
    // KVANTO_RunVantoplusImage then refuses to run.
    Motions motions;
    // Filled during a plain alignment and emptied at the start of the next one. Whether it holds a
    // value decides which merge runs.
    std::optional<plain::BurstDenoise> plain;
};

namespace {

constexpr std::size_t kFramesAtOnce = 6; // before the caller is asked again
constexpr int kTilesAtOnce = 512;
constexpr int kSmallestSide = 64; // samples
constexpr int kMostBlack = 8192;  // of 14 bits

bool same_layout(const OvlxImage& a, const OvlxImage& b) {
    return a.pixelFormat == b.pixelFormat && a.width == b.width && a.height == b.height;
}

// The bitwise or is odd as soon as one of the sides is, so one test covers both. Pitches count
// bytes and samples take two: a frame 4000 wide needs a pitch of at least 8000.
bool is_raw_frame(const OvlxImage& image) {
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(image.pixelFormat, depth, bayer);
    return depth >= 10 && depth <= 14 && image.planes[0] != nullptr && (image.width | image.height) % 2 == 0 &&
           std::min(image.width, image.height) >= kSmallestSide && image.pitches[0] >= 2 * image.width;
}

View<std::uint16_t> samples_of(const OvlxImage& image) {
    return {reinterpret_cast<std::uint16_t*>(image.planes[0]), image.width, image.height, image.pitches[0]};
}

// Brings black levels to a scale of 14 bits: a 10-bit frame gets a shift of 4, and its black of 64
// becomes 1024. The last value is the column of the green sample in the cell's first row, 0 for
// GRBG and GBRG.
RawLayout layout_of(const VANTOrawInfo& info, const OvlxImage& frame) {
    std::int32_t depth = 14;
    std::int32_t bayer = 0;
    parse_raw_format(frame.pixelFormat, depth, bayer);
    RawLayout layout{14 - depth, {}, bayer == ZBP_GRBG || bayer == ZBP_GBRG ? 0 : 1};
    // The cap comes before the cast and the shift, which a huge unsigned level would overflow. A
    // capped level is still above kMostBlack, so KVANTO_ProcessFrames_MT refuses it.
    for (std::size_t i = 0; i < 4; ++i)
        layout.black[i] = static_cast<int>(std::min(info.u32BlackLevel[i], 1u << 14)) << layout.shift;
    return layout;
}

// Shifts the black levels back to the frames' own depth, 1024 to 64 for 10 bits. Needs the
// handle's format and layout to be set.
RawLight light_of(const VANTOHandle& handle) {
    RawLight light;
    parse_raw_format(handle.format.pixelFormat, light.depth, light.bayer);
    for (std::size_t i = 0; i < 4; ++i) light.black[i] = handle.burst.layout.black[i] >> handle.burst.layout.shift;
    light.balance = handle.info.fWBGain;
    light.gain = handle.info.fISPGain;
    return light;
}

// The plain method alone takes frames one by one.
bool merges_plainly(const VANTOHandle& handle) {
    return handle.method == Method::kPlain || handle.mode == VantoWorkMode::kOneByOne;
}

// The digital gain of the result. Whoever still takes the burst applies it later.
float merged_gain(const VANTOHandle& handle) {
    return handle.mode == VantoWorkMode::kOneByOne ? 1 : handle.info.fISPGain;
}

bool is_there(VANTOHandle& handle, std::size_t frame) {
    return handle.mode != VantoWorkMode::kOneByOne || handle.arrivals.wait_for(frame, handle.cancelled);
}

// Nothing when cancelled. Frames that come one by one are compared to the reference at once.
template <class Alignment> Motions align_frames(VANTOHandle& handle, Alignment&& alignment) {
    // The number of motions so far is also the index of the next frame, so align has to return at
    // least one motion per call or the loop would not end. Eight frames that are ready go as 6 and
    // 2.
    const bool one_by_one = handle.mode == VantoWorkMode::kOneByOne;
    const std::size_t count = handle.burst.frames.size(), at_once = one_by_one ? 1 : kFramesAtOnce;
    Motions motions;
    while (motions.size() < count) {
        const std::size_t first = motions.size();
        // Gives up the motions found so far, because callers take an empty list, not a short one,
        // as the sign of cancellation.
        if (handle.cancelled() || !is_there(handle, first)) return {};
        for (registration::PictureMotion& motion : alignment.align(first, std::min(at_once, count - first)))
            motions.push_back(std::move(motion));
        // The reference is left out here since align_frames_plainly prepared it before the loop.
        if (one_by_one && static_cast<int>(first) != handle.burst.reference)
            handle.plain->prepare(first, motions[first]);
    }
    return motions;
}

Motions align_frames(VANTOHandle& handle) {
    Burst& burst = handle.burst;
    // The noise has to be in the burst before BurstAlignment is made from it.
    burst.noise = measure_noise(burst.frames[static_cast<std::size_t>(burst.reference)], burst.layout);
    return align_frames(handle, BurstAlignment(burst));
}

Motions align_frames_plainly(VANTOHandle& handle) {
    const bool one_by_one = handle.mode == VantoWorkMode::kOneByOne;
    const Burst& burst = handle.burst;
    const auto reference = static_cast<std::size_t>(burst.reference);
    // The reference comes first, whatever its index, since the others are compared to it. With
    // reference 2 of 5, frame 2 is awaited and prepared, and then the loop goes through 0 to 4.
    if (!is_there(handle, reference)) return {};
    handle.plain.emplace(burst, handle.info, one_by_one, handle.memory_manager);
    if (one_by_one) handle.plain->prepare(reference, {});
    return align_frames(handle, plain::CornerAlignment(burst, light_of(handle)));
}

int merge_tiles(VANTOHandle& handle, const BurstRunParams& params, View<std::uint16_t> result,
                View<std::uint16_t> weights) {
    // gainLevel becomes a share: 33 gives 0.33, and 150 counts as 100 and gives 1.
    const MergeStrength strength = {{params.distanceScale, static_cast<float>(params.DiffTor)},
                                    0.01f * static_cast<float>(std::clamp(params.gainLevel, 0, 100)),
                                    handle.info.fISPGain};
    const raw::BlurredBurst blurred =
        measure_blur(handle.burst, handle.motions, strength.tolerance, handle.memory_manager);
    // A measured blur asks for the wider margin. The mergers and the grid have to get the same
    // one, or tiles would not lie where the mergers expect them.
    const int margin = blurred ? kWideMargin : kTileMargin;
    std::vector<TileMerger> mergers;
    // One merger for each worker, so that workers don't share one. They are made before the first
    // tile, so a lack of memory shows while the result is still untouched.
    for (int i = 0; i < kWorkers; ++i) {
        mergers.emplace_back(handle.burst, handle.motions, margin, blurred ? &blurred : nullptr, strength,
                             handle.memory_manager);
        if (!mergers.back()) return static_cast<int>(KEL_NYXE_ERR_NO_MEMORY);
    }
    const TileGrid grid(result, margin);
    // The caller is asked between groups: 1200 tiles go as 512, 512 and 176. Cancelling leaves the
    // groups before it in the result.
    for (int first = 0; first < grid.count(); first += kTilesAtOnce) {
        if (handle.cancelled()) return static_cast<int>(KEL_NYXE_ERR_CANCELLED);
        share_tiles(first, std::min(first + kTilesAtOnce, grid.count()), [&](std::size_t worker, int tile) {
            TileMerger& merger = mergers[worker];
            const int left = grid.left(tile), top = grid.top(tile);
            merger.merge(left, top, result);
            if (!weights.empty()) merger.write_weights(left, top, weights);
        });
    }
    return KEL_NYXE_OK;
}

} // namespace

const ModuleVersionInfo& KVANTO_GetVersion() {
    static const ModuleVersionInfo version = {1,           0, 12523, 49, "Telvane_VANTO_1.0.12523.49", "06/10/2021",
                                              kLegalNotice};
    return version;
}

// If the allocation throws, the assignment doesn't happen and the caller's handle keeps its value.
int KVANTO_VANTOPLUS_Init(void* memory_manager, VANTOHandle*& handle, Method method) {
    return guarded([&] {
        handle = new VANTOHandle(memory_manager, method);
        return KEL_NYXE_OK;
    });
}

int KVANTO_VANTOPLUS_Uninit(VANTOHandle* handle) {
    constexpr int kNoHandle = 4;
    if (handle == nullptr) return kNoHandle;
    delete handle;
    return KEL_NYXE_OK;
}

// Black levels reach the burst in KVANTO_ProcessFrames_MT, so a call after it no longer changes
// them. The digital gain passes usable_gain first.
void KVANTO_SetRawInfo(VANTOHandle& handle, const VANTOrawInfo& info) {
    handle.info = info;
    handle.info.fISPGain = usable_gain(info.fISPGain);
}

void KVANTO_SetCancelled(VANTOHandle& handle, std::function<bool()> cancelled) {
    handle.cancelled = std::move(cancelled);
}

// Both the alignment and the gain of the tone step read the mode, so it should stay the same from
// one to the other.
void KVANTO_WorkModeSet(VANTOHandle& handle, VantoWorkMode mode) { handle.mode = mode; }

void KVANTO_FrameReady(VANTOHandle& handle, int frame) {
    if (frame >= 0 && frame < KEL_NYXE_MAX_FRAMES) handle.arrivals.arrive(frame);
}

int KVANTO_ProcessFrames_MT(VANTOHandle& handle, const std::vector<OvlxImage>& frames, int reference) {
    // Done before the checks, so that after a refused call the run finds no motions of an earlier
    // one.
    handle.motions.clear();
    handle.plain.reset();
    // The test for an empty list comes first because the later ones read frames[0]. Comparing each
    // frame with that one makes them all alike.
    const bool fit = !frames.empty() && frames.size() <= KEL_NYXE_MAX_FRAMES && reference >= 0 &&
                     reference < std::ssize(frames) &&
                     std::all_of(frames.begin(), frames.end(),
                                 [&](const OvlxImage& f) { return is_raw_frame(f) && same_layout(f, frames[0]); });
    if (!fit) return KEL_NYXE_ERR_INVALID_PARAM;
    return guarded([&] {
        Burst& burst = handle.burst;
        burst.frames.clear();
        for (const OvlxImage& frame : frames) burst.frames.push_back(samples_of(frame));
        burst.reference = reference;
        burst.layout = layout_of(handle.info, frames[0]);
        if (*std::max_element(burst.layout.black.begin(), burst.layout.black.end()) > kMostBlack)
            return static_cast<int>(KEL_NYXE_ERR_INVALID_PARAM);
        // Has to precede the alignment, whose plain form reads the format through light_of.
        handle.format = frames[0];
        handle.motions = merges_plainly(handle) ? align_frames_plainly(handle) : align_frames(handle);
        return static_cast<int>(handle.motions.empty() ? KEL_NYXE_ERR_CANCELLED : KEL_NYXE_OK);
    });
}

// Halves the size because motions are applied to Bayer cells; find_valid_area doubles the result
// again.
__tag_rect KVANTO_ValidRect(const VANTOHandle& handle) {
    return find_valid_area(handle.motions, {handle.format.width / 2, handle.format.height / 2});
}

int KVANTO_RunVantoplusImage(VANTOHandle& handle, const BurstRunParams& params, const OvlxImage& output,
                             View<std::uint16_t> weights) {
    if (handle.motions.empty() || !is_raw_frame(output) || !same_layout(output, handle.format))
        return KEL_NYXE_ERR_INVALID_PARAM;
    if (params.fusionImages) { // the last frame has another exposure
        // After the last frame is taken away the reference must still be there: of 5 frames, index
        // 3 is allowed and 4 is not.
        if (handle.burst.reference + 1 >= std::ssize(handle.motions)) return KEL_NYXE_ERR_INVALID_PARAM;
        handle.burst.frames.pop_back();
        handle.motions.pop_back();
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "Gain:%f,DiffTor:%d\n", static_cast<double>(handle.info.fSensorGain),
                      params.DiffTor);
    return guarded([&] {
        const View<std::uint16_t> result = samples_of(output);
        const int code = handle.plain
                             ? handle.plain->FastBurstDenoise(handle.motions, params, result, weights, handle.cancelled)
                             : merge_tiles(handle, params, result, weights);
        if (code != KEL_NYXE_OK) return code;
        // The tone curve runs in place on a merge that succeeded, and before the last frame's
        // light is added.
        if (params.tone) {
            PRAX_qv::logPrint(PRAX_qv::kInfo, "Enter TonemappingBayerResultWithGuided");
            TonemappingBayerResultWithGuided(result, handle.burst.layout, merged_gain(handle), *params.tone);
        }
        if (!params.fusionImages) return static_cast<int>(KEL_NYXE_OK);
        return LastFrameFusion(params.fusionImages->reference, params.fusionImages->last, params.fusionImages->picture);
    });
}

} // namespace nyxe
