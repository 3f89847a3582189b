#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kElementwiseLayers{};

} // namespace nyxe
