/*
 * Matches the frames of a burst to the first one and averages them into its samples. The camera's
 * motion comes first, since the patch search starts from it in the best method; the patch motions
 * follow, then the weights, then the blend, with the candidates carrying the results from step to
 * step. When no plain rules are set, a merge for blurred bursts is tried before weighing, and if
 * it succeeds it stands in for both weighing and blending. The first frame's samples are not
 * written before matching is over, which is what lets an early end leave them unchanged.
 */
#include "burst/merge.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "burst/frequency_blend.h"
#include "burst/global_motion.h"
#include "burst/patch_blend.h"
#include "burst/patch_search.h"
#include "burst/plain_weights.h"
#include "burst/tile_search.h"
#include "raw/blurred_burst.h"

namespace nyxe::burst {

namespace {

using CameraMotion = std::vector<std::optional<Homography>>;

CameraMotion find_camera_motion(const std::vector<Frame>& frames, const std::optional<PlainRules>& plain) {
    std::vector<cv::Mat> luminance;
    // Copies headers, not pixels.
    for (const Frame& frame : frames) luminance.push_back(frame.luminance);
    return plain ? corner_motion(luminance, plain->luminance_white, plain->corners) : camera_motion(luminance);
}

std::vector<Candidate> match_frames(const std::vector<Frame>& frames, const CameraMotion& camera,
                                    const Settings& settings) {
    const cv::Mat& reference = frames[0].luminance;
    const std::vector<TileLevel> levels = tile_levels(reference.cols, reference.rows, settings.tile_size);
    const std::vector<cv::Mat> pyramid = luminance_pyramid(reference, levels.size());
    const cv::Size tiles(levels[0].cols(), levels[0].rows());
    // One slot for each frame after the first, in the same order as `camera`. The slots exist
    // before the threads start, and each thread fills its own. There must be at least one frame,
    // or the size would wrap around.
    std::vector<Candidate> candidates(frames.size() - 1);
    parallel_each(static_cast<int>(candidates.size()), [&](int i) {
        // A frame that is skipped keeps an empty luminance, the mark by which it is removed below.
        if (settings.late && settings.late()) return;
        const Frame& frame = frames[static_cast<std::size_t>(i) + 1];
        const MotionField coarse = search_tiles(levels, pyramid, luminance_pyramid(frame.luminance, levels.size()),
                                                settings.plain.has_value());
        const auto index = static_cast<std::size_t>(i);
        Candidate& candidate = candidates[index];
        candidate.luminance = frame.luminance;
        candidate.samples = frame.samples;
        candidate.camera = camera[index];
        candidate.motion =
            settings.plain ? search_patches_plainly(coarse, levels[0].tile, tiles, reference, frame.luminance)
                           : search_patches(coarse, levels[0].tile, tiles, reference, frame.luminance, camera[index]);
    });
    // From here on a candidate's index no longer tells its frame, which is why it carries its own
    // samples and camera map.
    std::erase_if(candidates, [](const Candidate& candidate) { return candidate.luminance.empty(); });
    return candidates;
}

// Where the hand moved while the shutter was open, patches differ by what blur has taken from them. Returns false and
// does nothing when the frames are about as sharp as the reference.
bool merge_blurred(View<std::int16_t> reference, const std::vector<Candidate>& candidates, int darkest) {
    constexpr float kWhite = 16383;
    if (candidates.empty()) return false;
    // The reference is frame 0 of this burst, so frame n is candidate n - 1 in the motion
    // function.
    raw::BurstPart burst = {{reference}, {}};
    for (const Candidate& candidate : candidates) burst.frames.push_back(candidate.samples);
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    // Borrows the candidates and the grid, which both outlive the burst's use here. Patch
    // positions come in cells and are divided by the step to find their place in the grid.
    burst.motion = [&](std::size_t frame, const cv::Point& patch) {
        const Candidate& candidate = candidates[frame - 1];
        const Offset found = candidate.motion[grid.index(patch.y / kPatchStep, patch.x / kPatchStep)];
        raw::BurstPart::Motion motion = {{found.x, found.y}, {}};
        if (!candidate.camera) return motion;
        // Patches are laid on each other to whole cells. Where that's the camera's doing, the rest is known.
        const cv::Point2d rest = exact_motion(*candidate.camera, patch.x, patch.y) - cv::Point2d(motion.cells);
        // If the patch was found at (3, -2) and the camera says (3.4, -1.6), the rest is (0.4,
        // 0.4) and is passed on. If it was found at (9, -2), the camera is 5.6 cells away: the
        // patch moved by itself, and its motion stays in whole cells.
        if (std::max(std::abs(rest.x), std::abs(rest.y)) < 1) motion.rest = rest;
        return motion;
    };
    const raw::BlurredBurst blurred({burst}, {reference.width() / 2, reference.height() / 2}, {});
    if (!blurred) return false;
    const cv::Mat merged = blurred.merge(burst).samples;
    const auto least = static_cast<float>(darkest);
    // The merged picture is an image of floats of its own, so the reference is overwritten only
    // after it has been read. Values are clamped before they are rounded, and the upper limit fits
    // into 16 bits.
    parallel_rows(merged.rows, merged.cols, [&](int y) {
        const auto* from = merged.ptr<float>(y);
        std::int16_t* to = reference.row(y);
        for (int x = 0; x < merged.cols; ++x)
            to[x] = static_cast<std::int16_t>(std::nearbyint(std::clamp(from[x], least, kWhite)));
    });
    return true;
}

} // namespace

bool merge(const std::vector<Frame>& frames, const Settings& settings) {
    // Without a callback the merge goes on.
    const auto goes_on = [&](Stage ended) { return !settings.ended || settings.ended(ended); };
    // The view points to the first frame's samples, so these change although `frames` is const.
    const View<std::int16_t> reference = frames[0].samples;
    const CameraMotion camera = find_camera_motion(frames, settings.plain);
    if (!goes_on(Stage::kCamera)) return false;
    std::vector<Candidate> candidates = match_frames(frames, camera, settings);
    if (!goes_on(Stage::kMatch)) return false;
    const bool by_colour = settings.domain == BlendDomain::kPixels;
    // Has to run before the blends below, as it tells by its result whether they are still needed.
    // It replaces the samples itself when it returns true.
    const bool merged = !settings.plain && merge_blurred(reference, candidates, settings.darkest);
    if (settings.plain) {
        weigh_plainly(frames[0], settings.noise, *settings.plain, by_colour, candidates);
    } else if (!merged) {
        weigh_by_luminance(frames[0].luminance, settings.noise, candidates);
        // Needed for the pixel blend alone: the frequency blend compares the four colours itself,
        // in each patch.
        if (by_colour) weigh_by_colour(reference, settings.noise, candidates);
    }
    // The answer is ignored here and after the blend. The reference may already be changed by now,
    // so false could no longer promise an untouched first frame.
    goes_on(Stage::kWeights);
    if (!merged && by_colour) blend_patches(reference, candidates, settings.darkest);
    if (!merged && !by_colour) blend_frequencies(reference, settings.noise, candidates, settings.darkest);
    goes_on(Stage::kBlend);
    return true;
}

} // namespace nyxe::burst
