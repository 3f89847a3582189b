// A packed net on disk: the model image, its weights beside it in NAME.weights, and in NAME.io, as text, the names,
// types and shapes that the ONNX file gives the inputs and outputs, and last a checksum of all three files.
#pragma once

#include <string>

#include "netpack/packer.h"

namespace nyxe::tools {

// They throw std::runtime_error.
void save(const PackedNet& net, const std::string& file);
PackedNet load(const std::string& file);

} // namespace nyxe::tools
