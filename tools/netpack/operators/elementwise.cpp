#include "netpack/packer.h"

namespace nyxe::tools {

constinit const Operators kElementwiseOperators{};

} // namespace nyxe::tools
