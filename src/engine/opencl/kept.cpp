/*
 * Holds the GPU memory that layers keep from run to run, and works out which activation, bias and
 * constants a layer has. The memory lives in the net's map of kept blocks under a key of layer and
 * place, so a second request finds the first one's block and replaces it only when it is too
 * small. Constants that kernels read like tensors are converted once into such blocks by
 * keep_constants_as_tensors; constant_tensor then hands them out and relies on that having
 * happened.
 */
#include "engine/core/net.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine {

// Slopes are the last constant.
bool launching::provides(const OperatorCall& call, const gpu::Activation& activation) {
    if (activation.kind != gpu::ACTIVATION_SLOPES)
        return activation.kind >= gpu::ACTIVATION_NONE && activation.kind < gpu::ACTIVATION_SLOPES;
    // Without constants the index wraps to the largest number, constant_elements answers 0, and
    // the slopes are refused. Otherwise there has to be one slope for each channel.
    return gpu::constant_elements(call, call.constants() - 1) >= call.output().shape[kC];
}

namespace gpu {
namespace {

// The layer's offset fills the upper half of the key: offset 0x120 and place 2 give 0x12000000002.
// A missing entry is created empty. A map's entries don't move when others are added, so tensors
// may be bound to their addresses.
TensorMemory& kept(const OperatorCall& call, std::uint32_t place) {
    return gpu_of(call.net).kept[std::uint64_t{call.offset} << 32 | place];
}

// An operator's own places have to stay below this, or they would overwrite its converted
// constants.
constexpr std::uint32_t kConstants = 16; // first place of constants

} // namespace

// In the short form, or where the class has no such field, the layer's code decides. In the long
// form the environment's flag does, and the bound stands four bytes behind it. A flag without
// enough constants gives an unknown kind, which provides refuses at launch.
Activation activation_of(const OperatorCall& call, std::uint32_t code) {
    const LongEnvironment* record = find_long_environment(call);
    if (record == nullptr || record->activation == 0) return activation_of(code);
    const std::uint32_t place = call.layer().environment + record->activation;
    if (call.net.at<std::uint32_t>(place) == 0) return activation_of(kNoActivation);
    constexpr int kUnknown = -1;
    return {call.constants() >= record->constants ? int{ACTIVATION_SLOPES} : kUnknown, call.net.at<float>(place + 4)};
}

Constant bias_of(const OperatorCall& call, std::uint32_t word, std::uint32_t index) {
    // The long form goes by the number of constants and ignores the layer's word. An absent bias
    // gets an index that no constant has, so kernels receive a null buffer.
    const bool there = has_long_form(call.net) ? call.constants() > index : word != 0;
    return {there ? index : UINT32_MAX};
}

std::uint64_t constant_elements(const LayerCall& call, std::uint32_t index) {
    if (index >= call.constants()) return 0;
    return memory_of(call.constant(index)).width;
}

// Width holds the number of floats. Growing replaces the block and loses its contents, which
// `fresh` tells the caller. After a failed allocation the entry is emptied, so the next call tries
// again.
const ocl::OclMem* keep_floats(const OperatorCall& call, std::uint32_t place, std::uint64_t elements, bool* fresh) {
    // No layer begins at 0.
    TensorMemory& held = place < kSharedPlaces ? kept(call, place) : gpu_of(call.net).kept[place];
    if (fresh != nullptr) *fresh = held.width < elements;
    if (held.width >= elements) return &held.memory;
    held = {gpu_of(call.net).buffer(elements), static_cast<std::uint32_t>(elements), 1, 1};
    if (held.memory) return &held.memory;
    held = {};
    return nullptr;
}

void forget(const OperatorCall& call, std::uint32_t place) { kept(call, place) = {}; }

// The tensor is bound to the entry, not to its memory, so the binding stays right when the entry
// is filled anew for a larger shape.
bool keep_tensor(const OperatorCall& call, KelN_Tensor& tensor, std::uint32_t place) {
    TensorMemory& held = kept(call, place);
    GpuNet& gpu = gpu_of(call.net);
    tensor.bound = reinterpret_cast<std::uint64_t>(&held);
    if (held.memory && gpu.holds(tensor)) return true;
    held = gpu.tensor_memory(tensor.type, tensor.shape[kW], tensor.shape[kH], planes(tensor));
    return held.memory && gpu.holds(tensor);
}

std::uint32_t keep_constants_as_tensors(const OperatorCall& call) {
    for (std::uint32_t i = 0; i < call.constants(); ++i) {
        KelN_Tensor& constant = call.constant(i);
        // A copy, so that the constant stays bound to its uploaded floats: the kernel reads those
        // through Constant{i} and writes the copy's memory in the layer's type.
        KelN_Tensor tensor = constant;
        tensor.type = launching::type_of(call);
        if (!keep_tensor(call, tensor, kConstants + i)) return kNetTooSmall;
        if (const std::uint32_t result = launch(call, "enter_float", items(call, tensor), 0, Constant{i}, tensor);
            result != kNetOk)
            return result;
    }
    return kNetOk;
}

KelN_Tensor constant_tensor(const OperatorCall& call, std::uint32_t index) {
    KelN_Tensor tensor = call.constant(index);
    tensor.type = launching::type_of(call);
    tensor.bound = reinterpret_cast<std::uint64_t>(&kept(call, kConstants + index));
    return tensor;
}

int group_size(const OperatorCall& call, const char* kernel, std::uint64_t work) {
    // Where a core is a whole group, its items only wait for each other.
    if (gpu_of(call.net).lanes() > 4) return 1;
    const int most = std::min(MOST_IN_GROUP, gpu_of(call.net).env().largest_group(kernel_name(call, kernel)));
    // The largest power of two within both limits: with most = 100 and work = 48 the size goes 1,
    // 2, 4, 8, 16, 32 and stops, since 64 exceeds the work. It is 1 even without work.
    int size = 1;
    while (size * 2 <= most && static_cast<std::uint64_t>(size) * 2 <= work) size *= 2;
    return size;
}

} // namespace gpu
} // namespace nyxe::engine
