// What the log calls a GPU: its family and its driver's line, as the programs for it are named.
#pragma once

#include <string>
#include <string_view>

#include "ocl/device.h"

namespace nyxe::quietnet {

// `product` is the phone's own name, which decides about a few. Logs what is not known of the device.
std::string gpu_key(const ocl::Device& device, std::string_view product);

// For the device and the phone at hand, when there are no programs for them.
void log_missing_programs(const ocl::Device& device);

} // namespace nyxe::quietnet
