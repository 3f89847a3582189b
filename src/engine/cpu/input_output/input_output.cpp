#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kInputOutputCpu{};

} // namespace nyxe
