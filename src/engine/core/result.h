// What the engine's operations return.
#pragma once

#include <cstdint>

namespace nyxe::engine {

enum KelN_Result : std::uint32_t {
    kNetOk = 0,
    kNetTooSmall = 1,     // a size is too small, a device is missing, or memory ran out
    kNetInvalid = 2,      // a null pointer, or data of the net that contradict each other
    kNetNoRunner = 3,     // no runner of this type, or a kernel could not be created
    kNetMismatch = 5,     // image, weights and engine do not belong together
    kNetNotLoaded = 7,    // a run without weights, workspace or tensor data
    kNetSelection = 8,    // the selection of inputs and outputs exceeded its work space
    kNetNoGpu = 9,        // the OpenCL device could not be initialised
    kNetNoDsp = 44,       // the signal processor's library could not be opened
    kNetNoVpu = 100,      // the VPU is missing, or did not do its work
    kNetUnsupported = 101 // what an operator, a runner or an image does not do
};

} // namespace nyxe::engine
