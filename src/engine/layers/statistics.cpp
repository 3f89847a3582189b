#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kStatisticsLayers{};

} // namespace nyxe
