#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kPoolingCpu{};

} // namespace nyxe
