#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kArrangementLayers{};

} // namespace nyxe
