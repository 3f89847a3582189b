// Whether lamps and other clipped lights come out as what they are: white, whole, and where they were.
#pragma once

#include "simulator/measure.h"

namespace nyxe::sim {

struct LightScore {
    double white = 1;   // the median of what clips in every frame, as a share of white
    double darkest = 1; // 98 % of what clips in the reference frame is at least this bright
    double dull = 0;    // the share of it that is darker than a third of white
    // The same 98 % beside the brightest things that don't clip, whatever the tone makes of both: below 1 lights are
    // darker than what they outshine. Never above 1.
    double least = 1;

    double ghosts = 0;    // lights where there are none, as a share of the picture
    double hue = 0;       // error of the colours of 9 in 10 unclipped places, in stops of R or B against G
    double dotted = 0;    // the share of what is bright in which single green samples stand out: it has a grid
    cv::Point worst = {}; // the middle of the largest fault among the lights

    double lift = 0; // how many stops the picture is brighter than the single frame: median over the unclipped places
    double rims = 0; // noise 4 to 6 samples beside bright edges, as a share of the signal there
};

// `picture` is white at the top of the capture's depth and stands on frame `reference`.
LightScore score_lights(const Picture& picture, const SimulatedCapture& capture, int reference,
                        const __tag_rect* area = nullptr);

} // namespace nyxe::sim
