#include "netpack/packer.h"

namespace nyxe::tools {

constinit const Operators kPoolingOperators{};

} // namespace nyxe::tools
