#include "engine/core/operators.h"

namespace nyxe {

constinit const OperatorFamily kCameraCpu{};

} // namespace nyxe
