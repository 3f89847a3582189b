#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kResamplingCpu{};

} // namespace nyxe
