// Reads ONNX files.
#pragma once

#include <string>

#include "netpack/onnx.h"

namespace nyxe::tools {

// Throws std::runtime_error with one line that says what is wrong with the file, and where.
onnx::ModelProto read_model(const std::string& file);

// Refuses graphs that break ONNX's own rules: nodes without inputs that they need or before those that feed them, wrong
// attributes, and so on.
void check(const onnx::ModelProto& model);

} // namespace nyxe::tools
