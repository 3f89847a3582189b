#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kStatisticsCpu{};

} // namespace nyxe
