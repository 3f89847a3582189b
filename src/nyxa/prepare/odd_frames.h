// Frames that show something else than the others: the phone was turned away while the capture went on, something was
// held before it, or somebody else's flash went off.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Which frames show what no other one of their exposure does, or have a part that most others see in another light.
// `frames` are sorted by exposure.
std::vector<bool> find_odd_frames(const std::vector<_tag_RAWImage>& frames);

// Whether a darker exposure of something else is dark where the brightest one is white: it would show in lights.
bool has_other_lights(const _tag_RAWImage& darker, const _tag_RAWImage& brightest);

} // namespace nyxe
