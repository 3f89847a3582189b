#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kResamplingLayers{};

} // namespace nyxe
