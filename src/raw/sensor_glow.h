// The electronics beside a sensor warm and light its edge or a corner while frames are read: there black lies higher,
// and a dark picture turns purple.
#pragma once

#include <span>

#include "base/records.h"
#include "raw/block_means.h"

namespace nyxe {

// Takes that glow out of all frames. It is as strong in the darkest exposure, which comes first, as in the brightest,
// which comes last. `blocks` are those of the frames. Returns whether there was any; the blocks are out of date then.
bool calm_sensor_glow(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks);

} // namespace nyxe
