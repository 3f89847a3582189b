#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kElementwiseCpu{};

} // namespace nyxe
