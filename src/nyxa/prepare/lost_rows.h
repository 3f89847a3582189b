// Frames of which a part never arrived.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

bool has_lost_rows(const _tag_RAWImage& frame);

// Gives a torn frame the samples that it would have from what a whole one saw, of its exposure or a longer one.
void make_from_whole(const _tag_RAWImage& torn, const _tag_RAWImage& whole);

// Gives a frame its lost rows from the longest exposure that has them. The darkest exposure comes first.
void fill_lost_rows(const _tag_RAWImage& torn, const std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
