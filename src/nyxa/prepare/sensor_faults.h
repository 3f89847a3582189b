// Sensors are not as even as the later stages take them for.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Takes out of the frames of a capture what surely is the sensor's doing, or that of lamps on the mains. The last
// `burst` frames are of one exposure, and the darkest one comes first. `step` is the least difference of two samples.
// Returns how far black may lie from where they report it now, in samples of the longest exposure.
float mend_sensor_faults(std::vector<_tag_RAWImage>& frames, int burst, int step);

} // namespace nyxe
