/*
 * Holds what runners share: a table of operations on inputs and outputs, and the steps that attach
 * a net to a device and detach it. The table's setters look up the layer for an index and pass on
 * a flag for the side that changed; entries such as create, forward and release stay null. connect
 * binds memory before it makes the operator environments, and disconnect goes the opposite way. A
 * workspace allocated here belongs to the net, and both a failed connect and disconnect free it.
 */
#include "engine/core/runner_common.h"

#include <cstdlib>

#include "engine/core/net.h"
#include "engine/engine.h"

namespace nyxe::engine {
namespace {

// The scale and zero point of an output come from its tensor. Without one the answers are 1 and 0,
// which leave a value unchanged.
float output_scale(KelN_Net& net, std::uint32_t index) {
    const KelN_Tensor* tensor = KelN_Net_GetOutputTensor(net, KelN_Net_FindOutput(net, index));
    return tensor != nullptr ? tensor->scale : 1;
}

std::uint32_t output_zero_point(KelN_Net& net, std::uint32_t index) {
    const KelN_Tensor* tensor = KelN_Net_GetOutputTensor(net, KelN_Net_FindOutput(net, index));
    // The cast keeps the bits, so a zero point of -1 comes out as 0xFFFFFFFF and the caller has to
    // read it as signed.
    return tensor != nullptr ? static_cast<std::uint32_t>(tensor->zero_point) : 0;
}

// Input layers carry their own scale and zero point, so no tensor is looked up here.
float input_scale(KelN_Net& net, std::uint32_t index) {
    const std::uint32_t layer = KelN_Net_FindInput(net, index);
    return layer != 0 ? net.at<KelN_IOLayer>(layer).scale : 1;
}

std::uint32_t input_zero_point(KelN_Net& net, std::uint32_t index) {
    const std::uint32_t layer = KelN_Net_FindInput(net, index);
    return layer != 0 ? static_cast<std::uint32_t>(net.at<KelN_IOLayer>(layer).zero_point) : 0;
}

std::uint32_t query_capability(const KelN_Net& header, std::uint32_t key) {
    switch (key) {
    case kCapability1:
    case kCapability2:
    case kCapability4: return 1;
    case kRunnerWorkspace: return header.workspace_size;
    default: return 0;
    }
}

// A setter of the runner's table from the net operation of the same kind.
template <auto Find, auto Set, std::uint32_t Changed, class Value>
void set(KelN_Net& net, std::uint32_t index, Value value) {
    // The operations are template arguments, so each instance is a plain function that fits the
    // table, with Changed fixed for its side.
    Set(net, Find(net, index), value, Changed);
}

template <auto Find, auto Get>
std::uint32_t get_shape(KelN_Net& net, std::uint32_t index, std::uint32_t* shape, std::uint32_t capacity) {
    return Get(net, Find(net, index), shape, capacity);
}

} // namespace

KelN_RunnerOps common_operations() {
    constexpr auto in = KelN_Net_FindInput;
    constexpr auto out = KelN_Net_FindOutput;
    // The braces make every entry null, which means that the runner lacks the operation until one
    // is assigned.
    KelN_RunnerOps all{};
    all.set_input_data = set<in, KelN_Net_SetData, kInputsChanged, void*>;
    all.set_input_shape5d = set<in, KelN_Net_SetShape5D, kInputsChanged, const std::uint32_t*>;
    all.set_input_shape4d = set<in, KelN_Net_SetShape4D, kInputsChanged, const std::uint32_t*>;
    all.set_input_data_type = set<in, KelN_Net_SetDataType, kInputsChanged, std::uint32_t>;
    all.set_input_layout = set<in, KelN_Net_SetLayout, kInputsChanged, std::uint32_t>;
    all.get_input_scale = input_scale;
    all.get_input_zero_point = input_zero_point;
    all.set_output_data = set<out, KelN_Net_SetData, kOutputsChanged, void*>;
    all.set_output_shape5d = set<out, KelN_Net_SetShape5D, kOutputsChanged, const std::uint32_t*>;
    all.set_output_shape4d = set<out, KelN_Net_SetShape4D, kOutputsChanged, const std::uint32_t*>;
    all.set_output_data_type = set<out, KelN_Net_SetDataType, kOutputsChanged, std::uint32_t>;
    all.set_output_layout = set<out, KelN_Net_SetLayout, kOutputsChanged, std::uint32_t>;
    all.get_output_scale = output_scale;
    all.get_output_zero_point = output_zero_point;
    all.get_input_shape = get_shape<in, KelN_Net_GetInputShape>;
    all.get_output_shape = get_shape<out, KelN_Net_GetOutputShape>;
    all.query_capability = query_capability;
    all.set_layer_param = KelN_Net_SetLayerParam;
    return all;
}

namespace {

void free_workspace(KelN_Net& net) {
    // Without the flag the workspace is not the net's to free. Clearing the flag below makes a
    // second call do nothing.
    if ((net.flags & kOwnsWorkspace) == 0) return;
    net.flags &= ~std::uint32_t{kOwnsWorkspace};
    // As a number, because the compiler takes an address 8 bytes on for one that was never allocated.
    std::free(reinterpret_cast<void*>(reinterpret_cast<std::uintptr_t>(net.workspace) + 8));
    net.workspace = nullptr;
}

} // namespace

std::uint32_t connect(KelN_Net& net, const KelN_RunnerOps& runner, KelN_Device& device) {
    // A device without an init operation counts as ready.
    std::uint32_t result = device.operations->init != nullptr ? device.operations->init(device) : std::uint32_t{kNetOk};
    if (result == kNetOk) {
        net.device = &device;
        result = KelN_Net_BindTensorMemory(net);
        if (result == kNetOk) {
            result = KelN_Net_InitOpEnvs(net);
            // Each failure undoes just the steps that succeeded: the bindings here, then the
            // device below. When init itself fails, neither is touched.
            if (result != kNetOk) KelN_Net_UnbindTensorMemory(net);
        }
        if (result != kNetOk) device.operations->release(device);
    }
    if (result != kNetOk) {
        free_workspace(net);
        net.device = nullptr;
        return result;
    }
    // The runner is set only after everything has succeeded. All three flags are raised so that
    // the net counts as changed and not yet set up.
    net.runner = &runner;
    net.flags |= kInputsChanged | kOutputsChanged | kSetupNeeded;
    return kNetOk;
}

// Needs a net with a device. The workspace goes last, after the environments and bindings that may
// point into it, and it is freed whatever the device's release returns.
std::uint32_t disconnect(KelN_Net& net) {
    KelN_Net_ReleaseOpEnvs(net);
    KelN_Net_UnbindTensorMemory(net);
    KelN_Net_ClearIOPointers(net);
    const std::uint32_t result = net.device->operations->release(*net.device);
    free_workspace(net);
    net.flags |= kSetupNeeded;
    return result;
}

bool has_run_mode(std::uint64_t argument) {
    struct RunRequest {
        std::uint8_t reserved[24];
        std::uint32_t mode;
    };
    // The argument is an address passed as a number, 0 for none. Otherwise at least 28 bytes must
    // be readable there, since mode lies at byte 24.
    return argument != 0 && reinterpret_cast<const RunRequest*>(argument)->mode != 0;
}

bool allocate_workspace(KelN_Net& net) {
    net.workspace = nullptr;
    // A net that needs no workspace succeeds with a null pointer and without the ownership flag.
    if (net.workspace_size == 0) return true;
    // aligned_alloc wants a multiple of the alignment, so 20 becomes 32. Widening first keeps the
    // + 15 from wrapping in 32 bits.
    void* block = std::aligned_alloc(16, (std::size_t{net.workspace_size} + 15) & ~std::size_t{15});
    if (block == nullptr) return false;
    // Offset 8 is the block's first byte, as 0 means none. Planned offsets of 8, 24, 40 and so on
    // therefore fall on 16-byte boundaries, and free_workspace must add the 8 back.
    net.workspace = static_cast<std::uint8_t*>(block) - 8;
    net.flags |= kOwnsWorkspace;
    return true;
}

} // namespace nyxe::engine
