// Frames of which a part never arrived.
#pragma once

#include "base/records.h"

namespace nyxe {

bool has_lost_rows(const _tag_RAWImage& frame);

// Gives a torn frame the samples that it would have from what a whole one saw, of its exposure or a longer one.
void make_from_whole(const _tag_RAWImage& torn, const _tag_RAWImage& whole);

} // namespace nyxe
