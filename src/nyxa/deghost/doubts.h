// What can be relied on when much of a scene moves.
#pragma once

#include "base/records.h"
#include "nyxa/deghost/aligned_bracket.h"

namespace nyxe {

// Whether the exposures are equally bright after they were made so.
bool exposures_match(const AlignedBracket& bracket);

// Whether the lights of the darker exposures can be relied on although much moves.
bool darker_in_place(const AlignedBracket& bracket);

// Most of the scene has moved, and the merge has made something else of its reference. That should take its place.
bool merge_in_doubt(const AlignedBracket& bracket, const _tag_RAWImage& reference, const _tag_RAWImage& merged);

} // namespace nyxe
