#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kArrangementCpu{};

} // namespace nyxe
