// Runs a net on the GPU. The net owns its part of the GPU, so several nets may run on as many threads.
#include "engine/core/runner.h"

#include "engine/core/log.h"
#include "engine/core/net.h"
#include "engine/core/runner_common.h"
#include "engine/opencl/gpu_net.h"

namespace nyxe::engine {
namespace {

// Success leaves `result` alone, so callers start it at kNetOk. A null return means that `result`
// holds the reason, and callers need to test only the pointer.
std::unique_ptr<GpuNet> open_gpu(KelN_Net& net, std::uint32_t& result) {
    std::unique_ptr<GpuNet> gpu = GpuNet::create();
    if (gpu == nullptr) {
        result = KELN_FAIL(kNetNoGpu, "Error: no GPU can run networks here.");
    } else if (!gpu->upload_constants(net)) {
        result = KELN_FAIL(kNetTooSmall, "Error: the GPU has no room for the weights.");
        // Dropping the GpuNet here keeps a half-prepared one from reaching connect_gpu.
        gpu = nullptr;
    }
    return gpu;
}

// Takes the GpuNet over in either case: when connect fails, `gpu` still owns it and destroys it on
// return.
std::uint32_t connect_gpu(KelN_Net& net, std::unique_ptr<GpuNet> gpu) {
    // A net starts without a bound record. This comes before connect, so that a pointer left in
    // the extension is not taken for one of this net's life.
    if (KelN_NetExtension* more = extension(net); more != nullptr && more->level != 0) more->shared_record = nullptr;
    const std::uint32_t result = connect(net, opencl_runner(), gpu->device);
    // Only now may the pointer let go. From here on release() is what takes the GpuNet back,
    // through gpu_of.
    if (result == kNetOk) static_cast<void>(gpu.release()); // the net keeps it
    return result;
}

std::uint32_t create(KelN_Net**, KelN_Net& net, const CreateArguments&) {
    std::uint32_t result = kNetOk;
    std::unique_ptr<GpuNet> gpu = open_gpu(net, result);
    return gpu != nullptr ? connect_gpu(net, std::move(gpu)) : result;
}

std::uint32_t create_alloc_workspace(KelN_Net**, KelN_Net& net) {
    std::uint32_t result = kNetOk;
    std::unique_ptr<GpuNet> gpu = open_gpu(net, result);
    if (gpu == nullptr) return result;
    // When the workspace cannot be had, `gpu` goes out of scope and frees what open_gpu made.
    return allocate_workspace(net) ? connect_gpu(net, std::move(gpu)) : std::uint32_t{kNetTooSmall};
}

std::uint32_t forward(KelN_Net* net, std::uint64_t argument) {
    if (net == nullptr) return kNetNotLoaded;
    if (has_run_mode(argument)) return kNetUnsupported;
    // Failures noted in an earlier run must not count against this one.
    gpu_of(*net).env().clear_status();
    return KelN_Net_RunLayers(*net, argument);
}

std::uint32_t release(KelN_Net& net) {
    const std::unique_ptr<GpuNet> gpu(&gpu_of(net)); // goes after everything that refers to it
    // Work still queued may use what disconnect takes down, so it has to end first.
    gpu->env().finish();
    const std::uint32_t result = disconnect(net);
    // The GpuNet dies on return, and the net must not keep its address.
    net.device = nullptr;
    return result;
}

// `*out` is written only when the index leads to a tensor; otherwise the caller's value stays as
// it was.
void get_input_tensor(KelN_Net& net, std::uint32_t index, KelN_Tensor** out) {
    if (KelN_Tensor* tensor = KelN_Net_GetInputTensor(net, KelN_Net_FindInput(net, index))) *out = tensor;
}
void get_output_tensor(KelN_Net& net, std::uint32_t index, KelN_Tensor** out) {
    if (KelN_Tensor* tensor = KelN_Net_GetOutputTensor(net, KelN_Net_FindOutput(net, index))) *out = tensor;
}

// The record stays with the net, also where a layer cannot take part.
std::uint32_t bind_shared_record(KelN_Net& net, void* record, std::uint64_t) {
    KelN_NetExtension* more = extension(net);
    if (more == nullptr || more->level == 0) return kNetUnsupported;
    // Stored before the test for null, so passing null unbinds the record although the result is
    // kNetUnsupported.
    more->shared_record = record;
    if (record == nullptr) return kNetUnsupported;
    return for_all_layers(net, [](const LayerCall& call) { return call_environment(call, &KelN_OpEnvClass::extra); });
}
std::uint32_t sync_shared_record(KelN_Net& net) {
    const KelN_NetExtension* more = extension(net);
    return more != nullptr && more->level != 0 ? KelN_Net_DeviceSync(net) : std::uint32_t{kNetUnsupported};
}

} // namespace

const KelN_RunnerOps& opencl_runner() {
    // Built once, at the first call, which C++ makes safe between threads. What is not replaced
    // below stays as in the common operations.
    static const KelN_RunnerOps table = [] {
        KelN_RunnerOps all = common_operations();
        all.create = create;
        all.forward = forward;
        all.release = release;
        all.create_alloc_workspace = create_alloc_workspace;
        all.get_input_tensor = get_input_tensor;
        all.get_output_tensor = get_output_tensor;
        all.bind_shared_record = bind_shared_record;
        all.sync_shared_record = sync_shared_record;
        all.set_ext_flag = KelN_Net_SetExtFlag;
        all.select_io = KelN_Net_SelectIO;
        return all;
    }();
    return table;
}

} // namespace nyxe::engine
