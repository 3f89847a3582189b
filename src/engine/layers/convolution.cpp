#include "engine/core/operators.h"

namespace nyxe {

constinit const LayerFamily kConvolutionLayers{};

} // namespace nyxe
