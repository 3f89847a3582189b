#include "burst/merge.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "burst/frequency_blend.h"
#include "burst/global_motion.h"
#include "burst/patch_blend.h"
#include "burst/patch_search.h"
#include "burst/tile_search.h"
#include "raw/blurred_burst.h"

namespace nyxe::burst {

namespace {

std::vector<Candidate> match_frames(const std::vector<Frame>& frames, const Settings& settings) {
    const cv::Mat& reference = frames[0].luminance;
    const std::vector<TileLevel> levels = tile_levels(reference.cols, reference.rows, settings.tile_size);
    const std::vector<cv::Mat> pyramid = luminance_pyramid(reference, levels.size());
    const cv::Size tiles(levels[0].cols(), levels[0].rows());
    std::vector<cv::Mat> luminance;
    for (const Frame& frame : frames) luminance.push_back(frame.luminance);
    const std::vector<std::optional<Homography>> camera = camera_motion(luminance);
    std::vector<Candidate> candidates(frames.size() - 1);
    parallel_each(static_cast<int>(candidates.size()), [&](int i) {
        if (settings.late && settings.late()) return;
        const Frame& frame = frames[static_cast<std::size_t>(i) + 1];
        const MotionField coarse = search_tiles(levels, pyramid, luminance_pyramid(frame.luminance, levels.size()));
        const auto index = static_cast<std::size_t>(i);
        Candidate& candidate = candidates[index];
        candidate.luminance = frame.luminance;
        candidate.samples = frame.samples;
        candidate.camera = camera[index];
        candidate.motion = search_patches(coarse, levels[0].tile, tiles, reference, frame.luminance, camera[index]);
    });
    std::erase_if(candidates, [](const Candidate& candidate) { return candidate.luminance.empty(); });
    return candidates;
}

// Where the hand moved while the shutter was open, patches differ by what blur has taken from them. Returns false and
// does nothing when the frames are about as sharp as the reference.
bool merge_blurred(View<std::int16_t> reference, const std::vector<Candidate>& candidates) {
    constexpr float kWhite = 16383;
    if (candidates.empty()) return false;
    raw::BurstPart burst = {{reference}, {}};
    for (const Candidate& candidate : candidates) burst.frames.push_back(candidate.samples);
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    burst.motion = [&](std::size_t frame, const cv::Point& patch) {
        const Candidate& candidate = candidates[frame - 1];
        const Offset found = candidate.motion[grid.index(patch.y / kPatchStep, patch.x / kPatchStep)];
        raw::BurstPart::Motion motion = {{found.x, found.y}, {}};
        if (!candidate.camera) return motion;
        // Patches are laid on each other to whole cells. Where that's the camera's doing, the rest is known.
        const cv::Point2d rest = exact_motion(*candidate.camera, patch.x, patch.y) - cv::Point2d(motion.cells);
        if (std::max(std::abs(rest.x), std::abs(rest.y)) < 1) motion.rest = rest;
        return motion;
    };
    const raw::BlurredBurst blurred({burst}, {reference.width() / 2, reference.height() / 2}, {});
    if (!blurred) return false;
    const cv::Mat merged = blurred.merge(burst).samples;
    parallel_rows(merged.rows, merged.cols, [&](int y) {
        const auto* from = merged.ptr<float>(y);
        std::int16_t* to = reference.row(y);
        for (int x = 0; x < merged.cols; ++x)
            to[x] = static_cast<std::int16_t>(std::nearbyint(std::clamp(from[x], 0.0f, kWhite)));
    });
    return true;
}

} // namespace

bool merge(const std::vector<Frame>& frames, const Settings& settings) {
    const auto cancelled = [&] { return settings.cancelled && settings.cancelled(); };
    if (cancelled()) return false;
    std::vector<Candidate> candidates = match_frames(frames, settings);
    if (cancelled()) return false;
    if (merge_blurred(frames[0].samples, candidates)) return true;
    weigh_by_luminance(frames[0].luminance, settings.noise, candidates);
    if (settings.domain == BlendDomain::kPixels) {
        weigh_by_colour(frames[0].samples, settings.noise, candidates);
        blend_patches(frames[0].samples, candidates);
    } else {
        blend_frequencies(frames[0].samples, settings.noise, candidates);
    }
    return true;
}

} // namespace nyxe::burst
