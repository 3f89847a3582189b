// Frames of which a part never arrived.
#pragma once

#include "base/records.h"

namespace nyxe {

bool has_lost_rows(const _tag_RAWImage& frame);

} // namespace nyxe
