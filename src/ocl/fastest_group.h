// The search for the work groups that a device is fastest with.
#pragma once

#include <functional>
#include <optional>

#include "ocl/ocl_env.h"

namespace nyxe::ocl {

// `measure` runs kernels with this local size and says what they took; empty when they failed. Tries the usual choice,
// which is the size 0, and every group whose sides are powers of two. Empty when a run failed, or when there is nothing
// to choose.
std::optional<WorkSize> fastest_group(const std::function<std::optional<KernelTiming>(WorkSize)>& measure);

} // namespace nyxe::ocl
