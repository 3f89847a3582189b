// Sensors read a frame row by row, and each row gets a small offset of its own, another one in every frame. Where a
// picture is dark, such rows show as lines long after the noise of the samples is gone.
#pragma once

#include <span>

#include "base/records.h"

namespace nyxe {

// Takes the offsets of rows out of the frames, which are of one exposure, where they surely are no part of the scene.
// Returns whether there were any; frames without row noise stay as they are.
bool calm_row_noise(std::span<const _tag_RAWImage> frames);

} // namespace nyxe
