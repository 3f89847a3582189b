/*
 * Runs the corrections of a capture one after the other, on the samples themselves, and logs what
 * was found. Glow, white and clipped noise come before the block means are taken; black,
 * brightness and flicker are then judged by these, and the noise of rows comes last.
 */
#include "nyxa/prepare/sensor_faults.h"

#include <span>

#include "base/log.h"
#include "raw/black_levels.h"
#include "raw/black_model.h"
#include "raw/block_means.h"
#include "raw/frame_levels.h"
#include "raw/glowing_samples.h"
#include "raw/row_noise.h"
#include "raw/saturation.h"

namespace nyxe {

float mend_sensor_faults(std::vector<_tag_RAWImage>& frames, int burst, int step) {
    using PRAX_qv::logPrint, PRAX_qv::kInfo;
    logPrint(kInfo, "%d samples glow", calm_glowing_samples(frames, burst));
    if (whiten_full_samples(frames, burst)) logPrint(kInfo, "samples are full below white");

    const auto count = static_cast<std::size_t>(burst), darker = frames.size() - count;
    const std::span all(frames), brightest = all.last(count);
    const bool clipped = raise_clipped_noise(all, step);
    if (clipped) logPrint(kInfo, "the sensor cuts its noise off at black");
    // One entry for each frame in the same order, so that the last `count` belong to the burst.
    std::vector<BlockMeans> blocks(frames.begin(), frames.end());
    const BlackModel black = mend_black(all, blocks, burst, clipped);
    if (black.moved > 0) logPrint(kInfo, "black lies elsewhere than reported, by %d", black.moved);
    if (!black.glow.empty()) logPrint(kInfo, "a part of the sensor glows");
    if (!black.columns.empty()) logPrint(kInfo, "columns had offsets of their own");
    if (level_frames(brightest, std::span(blocks).last(count))) {
        logPrint(kInfo, "frames of one exposure were not equally bright");
        // Levelling may have changed the last frame, and the darker ones are compared with it
        // next: its old means would no longer fit.
        blocks.back() = BlockMeans(frames.back());
    }
    for (std::size_t i = 0; i < darker; ++i)
        if (level_exposure(frames[i], blocks[i], frames.back(), blocks.back()))
            logPrint(kInfo, "lamps flicker in frame %d", static_cast<int>(i));
    if (calm_row_noise(brightest)) logPrint(kInfo, "rows had offsets of their own");
    return black.drift;
}

} // namespace nyxe
