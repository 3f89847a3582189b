#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kCameraLayers{};

} // namespace nyxe
