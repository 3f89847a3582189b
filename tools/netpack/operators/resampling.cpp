#include "netpack/packer.h"

namespace nyxe::tools {

constinit const Operators kResamplingOperators{};

} // namespace nyxe::tools
