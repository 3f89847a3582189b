/*
 * Turns a runner type into an operations table and a device through two separate switches. The
 * signal processor and the VPU have a table but no KelN_Device, so their device is null.
 */
#include "engine/core/runner.h"

namespace nyxe::engine {

const KelN_RunnerOps* qubo_find_runner(std::uint32_t type) {
    switch (type) {
    case kRunnerCpu: return &cpu_runner();
    case kRunnerOpenCl: return &opencl_runner();
    case kRunnerDsp: return &dsp_runner();
    case kRunnerVpu: return &vpu_runner();
    default: return nullptr;
    }
}

KelN_Device* qubo_find_device(std::uint32_t type) {
    switch (type) {
    case kRunnerCpu: return &kCpuDevice;
    case kRunnerOpenCl: return &kOpenClDevice;
    default: return nullptr;
    }
}

} // namespace nyxe::engine
