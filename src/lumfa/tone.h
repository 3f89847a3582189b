// Brightens a merged dark frame with a local tone curve.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "lumfa/lumfa.h"

namespace nyxe::lumfa {

// Works in place on normalised Bayer samples (black 0, white 16383). Frames below 321 x 321 stay as they are. `record`
// says what the log gets.
void lumfa_tone(View<std::int16_t> frame, const md& record);

} // namespace nyxe::lumfa
