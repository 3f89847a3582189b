// Inputs of a net from files.
#pragma once

#include <string>

#include "netpack/graph.h"

namespace nyxe::tools {

// A tensor (.pb), or a picture, whose samples become numbers from 0 to 255. Throws std::runtime_error, also when it has
// another size than the net was packed for: layers may rest on that one.
Array read_input(const std::string& file, const Port& port);

} // namespace nyxe::tools
