#include "engine/core/net.h"

#include <algorithm>
#include <cstring>

#include "engine/core/log.h"
#include "engine/core/runner.h"

namespace nyxe::engine {
namespace {

std::uint32_t find_layer(KelN_Net& net, const KelN_U32Array& list, std::uint32_t index) {
    return index < list.count ? net.element(list, index) : 0;
}

template <class Value>
void change(KelN_Net& net, std::uint32_t layer, Value KelN_IOLayer::*member, Value value, std::uint32_t changed) {
    if (layer == 0) return;
    Value& stored = net.at<KelN_IOLayer>(layer).*member;
    if (stored != value) net.flags |= changed;
    stored = value;
}

// Every tensor that a layer reads or writes must have memory for its shape.
std::uint32_t check_memory(const LayerCall& call, const KelN_OffsetList& tensors) {
    for (std::uint32_t i = 0; i < tensors.count; ++i) {
        const KelN_Tensor& tensor = call.net.at<KelN_Tensor>(call.net.element(tensors, i));
        if (std::any_of(tensor.shape, tensor.shape + 5, [](std::uint32_t extent) { return extent == 0; }))
            return KELN_FAIL(kNetInvalid, "Error: a tensor of the layer at %u has no elements.", call.offset);
        if (tensor.bound == 0)
            return KELN_FAIL(kNetNotLoaded, "Error: a tensor of the layer at %u has no memory.", call.offset);
        if (tensor_bytes(tensor) > tensor.capacity)
            return KELN_FAIL(kNetTooSmall,
                             "Error: the net holds %u bytes for a tensor of the layer at %u that needs %llu.",
                             tensor.capacity, call.offset, static_cast<unsigned long long>(tensor_bytes(tensor)));
    }
    return kNetOk;
}

std::uint32_t set_up(const LayerCall& call) {
    // An OpenCL net's tensors lie in the device's memory, which its own environments look after.
    if (call.net.runner_type != kRunnerOpenCl)
        for (const KelN_OffsetList& tensors : {call.layer().inputs, call.layer().outputs})
            if (const std::uint32_t result = check_memory(call, tensors); result != kNetOk) return result;
    return call_environment(call, &KelN_OpEnvClass::setup);
}

} // namespace

std::uint32_t call_environment(const LayerCall& layer, Operation operation, std::byte* scratch) {
    const KelN_OpEnvClass* environment = find_environment_class(layer);
    if (environment == nullptr) return kNetInvalid;
    if (environment->*operation == nullptr) return kNetOk;
    return (environment->*operation)(OperatorCall{layer, layer.net.planner, scratch});
}

const void* LayerCall::find_constant(std::uint32_t index, std::uint64_t elements, std::size_t size) const {
    if (index >= constants()) return nullptr;
    const KelN_Tensor& tensor = constant(index);
    const bool fits = element_size(tensor.type) == size && elements <= tensor_bytes(tensor) / size;
    return fits && tensor.block != 0 ? net.weights + tensor.block : nullptr;
}

const void* LayerCall::find_packed(std::uint32_t index, std::uint64_t elements, std::size_t size) const {
    if (index >= constants()) return nullptr;
    const KelN_Tensor& tensor = constant(index);
    // Transformed bytes are 16-bit numbers, whatever the tensor's type.
    const bool right_type = element_size(tensor.type) == size || (size == 2 && tensor.type == kU8);
    const std::uint64_t end = std::uint64_t{net.weights_size} + 8;
    if (!right_type || tensor.block % size != 0 || elements > (end - tensor.block) / size) return nullptr;
    return net.weights + tensor.block;
}

std::uint32_t KelN_Net_FindInput(KelN_Net& net, std::uint32_t index) { return find_layer(net, net.inputs, index); }
std::uint32_t KelN_Net_FindOutput(KelN_Net& net, std::uint32_t index) { return find_layer(net, net.outputs, index); }

void KelN_Net_SetData(KelN_Net& net, std::uint32_t layer, void* data, std::uint32_t changed) {
    change(net, layer, &KelN_IOLayer::data, data, changed);
}

void KelN_Net_SetShape5D(KelN_Net& net, std::uint32_t layer, const std::uint32_t* shape, std::uint32_t changed) {
    if (layer != 0 && copy_extents(net.at<KelN_IOLayer>(layer).shape, shape)) net.flags |= changed;
}

void KelN_Net_SetShape4D(KelN_Net& net, std::uint32_t layer, const std::uint32_t* alignment, std::uint32_t changed) {
    if (layer != 0 && copy_extents(net.at<KelN_IOLayer>(layer).alignment, alignment)) net.flags |= changed;
}

void KelN_Net_SetDataType(KelN_Net& net, std::uint32_t layer, std::uint32_t type, std::uint32_t changed) {
    change(net, layer, &KelN_IOLayer::type, type, changed);
}

void KelN_Net_SetLayout(KelN_Net& net, std::uint32_t layer, std::uint32_t layout, std::uint32_t changed) {
    change(net, layer, &KelN_IOLayer::layout, layout, changed);
}

KelN_Tensor* KelN_Net_GetInputTensor(KelN_Net& net, std::uint32_t layer) {
    const LayerCall call{net, layer};
    return layer != 0 && call.outputs() > 0 ? &call.output() : nullptr;
}

KelN_Tensor* KelN_Net_GetOutputTensor(KelN_Net& net, std::uint32_t layer) {
    const LayerCall call{net, layer};
    return layer != 0 && call.inputs() > 0 ? &call.input() : nullptr;
}

std::uint32_t KelN_Net_GetInputShape(KelN_Net& net, std::uint32_t layer, std::uint32_t* shape, std::uint32_t capacity) {
    return layer != 0 ? read_shape(net.at<KelN_IOLayer>(layer).shape, shape, capacity) : 0;
}

std::uint32_t read_shape(const std::uint32_t (&stored)[5], std::uint32_t* shape, std::uint32_t capacity) {
    std::uint32_t rank = 5;
    while (rank > 1 && stored[rank - 1] < 2) --rank;
    if (shape == nullptr) return rank;
    if (rank < capacity) shape[rank] = 0;
    const std::uint32_t count = std::min(rank, capacity);
    std::copy_n(stored, count, shape);
    return count;
}

std::uint32_t KelN_Net_GetOutputShape(KelN_Net& net, std::uint32_t layer, std::uint32_t* shape,
                                      std::uint32_t capacity) {
    KelN_Net_ReshapeIfDirty(net);
    return KelN_Net_GetInputShape(net, layer, shape, capacity);
}

namespace {

// Whether the rules of the layers that follow can count with the shape.
bool is_countable(const KelN_Tensor& tensor) {
    return tensor_bytes(tensor) < kTooLarge &&
           std::all_of(tensor.shape, tensor.shape + 5, [](std::uint32_t extent) { return extent <= INT32_MAX; });
}

} // namespace

std::uint32_t KelN_Net_InferShapes(KelN_Net& net) {
    return for_selected_layers(net, [](const LayerCall& call) -> std::uint32_t {
        const KelN_LayerClass* layer = find_layer_class(call);
        if (layer == nullptr) return kNetInvalid;
        if (layer->rules == nullptr) return KELN_FAIL(kNetUnsupported, "Error: no shape rule for %s.", layer->name);
        if (const std::uint32_t result = layer->rules->infer_shape(call); result != kNetOk) return result;
        for (std::uint32_t i = 0; i < call.outputs(); ++i)
            if (!is_countable(call.output(i)))
                return KELN_FAIL(kNetInvalid, "Error: the output of %s is too large.", layer->name);
        return kNetOk;
    });
}

std::uint32_t KelN_Net_ReshapeIfDirty(KelN_Net& net) {
    constexpr std::uint32_t kAll = kInputsChanged | kOutputsChanged | kSetupNeeded;
    if ((net.flags & kAll) == 0) return kNetOk;
    const auto notify = [](const LayerCall& call) { return call_environment(call, &KelN_OpEnvClass::io_changed); };
    if ((net.flags & kInputsChanged) != 0) for_layers(net, {&net.inputs}, notify);
    if ((net.flags & kOutputsChanged) != 0) for_layers(net, {&net.outputs}, notify);
    net.flags = (net.flags & ~(kInputsChanged | kOutputsChanged)) | kSetupNeeded;
    std::uint32_t result = KelN_Net_InferShapes(net);
    if (result == kNetOk) result = for_all_layers(net, set_up);
    // A net that could not be set up tries again at the next run.
    if (result == kNetOk) net.flags &= ~std::uint32_t{kSetupNeeded};
    return result;
}

std::uint32_t store_argument(KelN_Net& net, std::uint64_t argument) {
    if (KelN_NetExtension* more = extension(net))
        more->forward_argument = argument;
    else if (argument != 0)
        return kNetUnsupported;
    return kNetOk;
}

std::uint32_t KelN_Net_RunLayers(KelN_Net& net, std::uint64_t argument) {
    if (const std::uint32_t result = store_argument(net, argument); result != kNetOk) return result;
    if (const std::uint32_t result = KelN_Net_ReshapeIfDirty(net); result != kNetOk) return result;
    return for_selected_layers(net,
                               [](const LayerCall& call) { return call_environment(call, &KelN_OpEnvClass::run); });
}

namespace {

template <class Visit> std::uint32_t for_constants(KelN_Net& net, Visit visit) {
    return for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        for (std::uint32_t i = 0; i < call.constants(); ++i)
            if (const std::uint32_t result = visit(call.net.element(call.layer().constants, i)); result != kNetOk)
                return result;
        return kNetOk;
    });
}

} // namespace

std::uint32_t KelN_Net_BindTensorMemory(KelN_Net& net) {
    const auto bind = net.device->operations->bind_memory;
    const std::uint32_t result =
        for_constants(net, [&](std::uint32_t tensor) { return bind(*net.device, net, tensor); });
    if (result != kNetOk) KelN_Net_UnbindTensorMemory(net);
    return result;
}

void KelN_Net_UnbindTensorMemory(KelN_Net& net) {
    for_constants(net, [&](std::uint32_t tensor) -> std::uint32_t {
        net.device->operations->unbind_memory(*net.device, net, tensor);
        return kNetOk;
    });
}

namespace {

void release_plan(KelN_Net& net, const KelN_MemPlannerClass& planner) {
    for (std::uint32_t i = 0; i < net.tensors.count; ++i) planner.unbind(net, net.planner, net.element(net.tensors, i));
    planner.release(net, net.planner);
}

} // namespace

std::uint32_t KelN_Net_InitOpEnvs(KelN_Net& net) {
    if (net.planner == 0) return kNetOk;
    const KelN_MemPlannerClass* planner = find_planner_class(net);
    if (planner == nullptr || planner->reserve == nullptr) return kNetInvalid;
    if (const std::uint32_t result = planner->reserve(net, net.planner); result != kNetOk) return result;
    for (std::uint32_t i = 0; i < net.tensors.count; ++i) planner->bind(net, net.planner, net.element(net.tensors, i));

    std::uint32_t created = 0;
    const std::uint32_t result = for_all_layers(net, [&](const LayerCall& call) {
        ++created;
        return call_environment(call, &KelN_OpEnvClass::create);
    });
    if (result == kNetOk) return kNetOk;
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        if (created == 0) return kNetInvalid;
        --created;
        call_environment(call, &KelN_OpEnvClass::destroy);
        return kNetOk;
    });
    release_plan(net, *planner);
    return result;
}

void KelN_Net_ReleaseOpEnvs(KelN_Net& net) {
    if (net.planner == 0) return;
    for_all_layers(net, [](const LayerCall& call) -> std::uint32_t {
        call_environment(call, &KelN_OpEnvClass::destroy);
        return kNetOk;
    });
    if (const KelN_MemPlannerClass* planner = find_planner_class(net)) release_plan(net, *planner);
}

void KelN_Net_ClearIOPointers(KelN_Net& net) {
    for_layers(net, {&net.inputs, &net.outputs}, [](const LayerCall& call) -> std::uint32_t {
        call.layer<KelN_IOLayer>().data = nullptr;
        return kNetOk;
    });
}

std::uint32_t KelN_Net_DeviceSync(KelN_Net& net) {
    const auto sync = net.device->operations->sync;
    return sync != nullptr ? sync(*net.device, net) : std::uint32_t{kNetOk};
}

} // namespace nyxe::engine
