// What every way to fuse the exposures of a capture needs to know about them.
#pragma once

#include <vector>

#include "nyxa/align/align_exposures.h"
#include "nyxa/deghost/ghost_area.h"
#include "nyxa/deghost/people.h"

namespace nyxe {

struct AlignedBracket {
    std::vector<AlignedExposure> exposures; // from the darkest to the reference, at least two
    People people;
    GhostMasks masks;

    const AlignedExposure& reference() const { return exposures.back(); }
    const AlignedExposure& below_reference() const { return exposures[exposures.size() - 2]; }
};

} // namespace nyxe
