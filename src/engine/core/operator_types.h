// The operators that layers name, by their code in a model image.
#pragma once

#include <cstdint>

namespace nyxe::engine {

enum class KelN_OpType : std::uint32_t {
#define OPERATOR(name, code, ...) name = code,
#include "engine/core/operator_list.inc"
#undef OPERATOR
};

} // namespace nyxe::engine
