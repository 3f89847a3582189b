// Takes the colour noise out of highlights, which only the darker exposures show.
#pragma once

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

// The variance of a darker exposure's samples for each unit of their light, all on the common scale. Above `limit` they
// come from another exposure, which is darker still.
struct LightNoise {
    float limit, below, above;
};

// What is clipped in one colour is often known in the others: then the darker exposure only has to tell how much of the
// clipped one belongs to them, and it does so for a whole light at once. `calmed`, its own samples or a copy of them,
// receives the highlights that way, as far as they differ by no more than noise; the rest is left alone.
void calm_highlight_colours(const Exposure& darker, const Exposure& brighter, const LightNoise& noise, int bayer,
                            cv::Mat& calmed);

} // namespace nyxe
