#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kConvolutionCpu{};

} // namespace nyxe
