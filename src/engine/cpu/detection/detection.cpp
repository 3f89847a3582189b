#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kDetectionCpu{};

} // namespace nyxe
