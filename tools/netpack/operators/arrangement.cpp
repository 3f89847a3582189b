#include "netpack/packer.h"

namespace nyxe::tools {

constinit const Operators kArrangementOperators{};

} // namespace nyxe::tools
