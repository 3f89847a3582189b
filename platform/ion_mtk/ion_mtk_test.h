// What tests may ask of this part of ION.
#pragma once

#include <vector>

#include "ion_mtk/ion_mtk.h"

namespace platform {

// What the caches were asked for since the last call, in order.
std::vector<IonCacheRequest> take_ion_syncs();

} // namespace platform
