// Takes the noise out of the darkest exposure by a soft threshold, which everything in it loses, lines and edges too.
#pragma once

#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// Does what calm_darkest does. The threshold rises with the gain of the frame.
void calm_softly(const _tag_RAWImage& darkest, const effect_param& tuning);

} // namespace nyxe
