#include "nyxa/prepare/sensor_faults.h"

#include <span>

#include "base/log.h"
#include "raw/black_levels.h"
#include "raw/block_means.h"
#include "raw/column_noise.h"
#include "raw/frame_levels.h"
#include "raw/glowing_samples.h"
#include "raw/measured_black.h"
#include "raw/row_noise.h"
#include "raw/saturation.h"
#include "raw/sensor_glow.h"

namespace nyxe {

void mend_sensor_faults(std::vector<_tag_RAWImage>& frames, int burst, int step) {
    using PRAX_qv::logPrint, PRAX_qv::kInfo;
    logPrint(kInfo, "%d samples glow", calm_glowing_samples(frames, burst));
    if (whiten_full_samples(frames, burst)) logPrint(kInfo, "samples are full below white");

    const auto count = static_cast<std::size_t>(burst), darker = frames.size() - count;
    const std::span all(frames), brightest = all.last(count);
    const bool clipped = raise_clipped_noise(all, step);
    if (clipped) logPrint(kInfo, "the sensor cuts its noise off at black");
    std::vector<BlockMeans> blocks(frames.begin(), frames.end());
    if (!clipped && calm_sensor_glow(all, blocks)) {
        logPrint(kInfo, "a part of the sensor glows");
        blocks = {frames.begin(), frames.end()};
    }
    if (const int moved = clipped ? 0 : measure_black_levels(all, blocks, burst); moved > 0)
        logPrint(kInfo, "black lies elsewhere than reported, by %d", moved);
    if (calm_column_noise(all, burst)) logPrint(kInfo, "columns had offsets of their own");
    if (level_frames(brightest, std::span(blocks).last(count))) {
        logPrint(kInfo, "frames of one exposure were not equally bright");
        blocks.back() = BlockMeans(frames.back());
    }
    for (std::size_t i = 0; i < darker; ++i)
        if (level_exposure(frames[i], blocks[i], frames.back(), blocks.back()))
            logPrint(kInfo, "lamps flicker in frame %d", static_cast<int>(i));
    if (calm_row_noise(brightest)) logPrint(kInfo, "rows had offsets of their own");
}

} // namespace nyxe
