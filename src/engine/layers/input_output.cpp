#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kInputOutputLayers{};

} // namespace nyxe
