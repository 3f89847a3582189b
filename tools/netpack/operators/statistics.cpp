#include "netpack/packer.h"

namespace nyxe::tools {

constinit const Operators kStatisticsOperators{};

} // namespace nyxe::tools
