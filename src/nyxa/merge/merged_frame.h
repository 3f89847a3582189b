// What every launcher does with the merged frame.
#pragma once

#include "base/records.h"

namespace nyxe {

// The output is valid where the merged area is, less the samples that later filters reach over its edge.
void narrow_valid_area(__tag_rect& area, const __tag_rect& merged);

} // namespace nyxe
