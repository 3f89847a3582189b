#include "burst/merge.h"

#include "base/parallel.h"
#include "burst/blurred_blend.h"
#include "burst/frequency_blend.h"
#include "burst/global_motion.h"
#include "burst/patch_blend.h"
#include "burst/patch_search.h"
#include "burst/tile_search.h"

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

} // namespace

bool merge(const std::vector<Frame>& frames, const Settings& settings) {
    const auto cancelled = [&] { return settings.cancelled && settings.cancelled(); };
    if (cancelled()) return false;
    std::vector<Candidate> candidates = match_frames(frames, settings);
    if (cancelled()) return false;
    if (blend_blurred(frames[0].samples, candidates)) return true;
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
