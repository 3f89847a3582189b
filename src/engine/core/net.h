// What every runner does with a created net: the values that callers set, shapes, environments and the layers in order.
// A layer offset of 0 stands for a missing layer: setters and getters then do nothing.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/core/catalogue.h"
#include "engine/core/runner.h"

namespace nyxe::engine {

std::uint32_t KelN_Net_FindInput(KelN_Net& net, std::uint32_t index);
std::uint32_t KelN_Net_FindOutput(KelN_Net& net, std::uint32_t index);

// `changed` is kInputsChanged for an input layer, kOutputsChanged for an output layer: the next run refreshes the net.
void KelN_Net_SetData(KelN_Net& net, std::uint32_t layer, void* data, std::uint32_t changed);
void KelN_Net_SetShape5D(KelN_Net& net, std::uint32_t layer, const std::uint32_t* shape, std::uint32_t changed);
void KelN_Net_SetShape4D(KelN_Net& net, std::uint32_t layer, const std::uint32_t* alignment, std::uint32_t changed);
void KelN_Net_SetDataType(KelN_Net& net, std::uint32_t layer, std::uint32_t type, std::uint32_t changed);
void KelN_Net_SetLayout(KelN_Net& net, std::uint32_t layer, std::uint32_t layout, std::uint32_t changed);

// The tensor behind an input or output layer; null when there is none.
KelN_Tensor* KelN_Net_GetInputTensor(KelN_Net& net, std::uint32_t layer);
KelN_Tensor* KelN_Net_GetOutputTensor(KelN_Net& net, std::uint32_t layer);

// Writes the shape without trailing extents of 1, and a 0 behind it where there is room. Returns the numbers written,
// or the rank when `shape` is null. The output's shape is refreshed first.
std::uint32_t KelN_Net_GetInputShape(KelN_Net& net, std::uint32_t layer, std::uint32_t* shape, std::uint32_t capacity);
std::uint32_t KelN_Net_GetOutputShape(KelN_Net& net, std::uint32_t layer, std::uint32_t* shape, std::uint32_t capacity);

// The same for shapes and alignments that lie elsewhere. The first value below 1 ends what is copied; true when
// anything changed.
std::uint32_t read_shape(const std::uint32_t (&stored)[5], std::uint32_t* shape, std::uint32_t capacity);
template <std::size_t kCount> bool copy_extents(std::uint32_t (&stored)[kCount], const std::uint32_t* values) {
    bool changed = false;
    for (std::size_t i = 0; i < kCount && static_cast<std::int32_t>(values[i]) >= 1; ++i)
        changed |= std::exchange(stored[i], values[i]) != values[i];
    return changed;
}

// Infers shapes and sets the environments up, if something changed since the last time.
std::uint32_t KelN_Net_ReshapeIfDirty(KelN_Net& net);
std::uint32_t KelN_Net_InferShapes(KelN_Net& net);
std::uint32_t KelN_Net_RunLayers(KelN_Net& net, std::uint64_t argument);

// For nets that are built in memory. The first creates their environment objects. The second gives the room of all
// layers and tensors in the image back; the net must not be in use.
std::uint32_t KelN_Net_GenerateOpEnvs(KelN_Net& net);
void KelN_Net_DestroyObjects(KelN_Net& net);

// Memory of constants, by the net's device; then of tensors, and the environments. What fails is undone.
std::uint32_t KelN_Net_BindTensorMemory(KelN_Net& net);
void KelN_Net_UnbindTensorMemory(KelN_Net& net);
std::uint32_t KelN_Net_InitOpEnvs(KelN_Net& net);
void KelN_Net_ReleaseOpEnvs(KelN_Net& net);
void KelN_Net_ClearIOPointers(KelN_Net& net);
std::uint32_t KelN_Net_DeviceSync(KelN_Net& net);

// Parameters that the image lists by key, and the shared record's enable bit.
std::uint32_t KelN_Net_SetLayerParam(KelN_Net& net, std::uint32_t key, const void* value, std::uint32_t type);
std::uint32_t KelN_Net_FindLayerParam(KelN_Net& net, std::uint32_t key);
std::uint32_t KelN_Net_SetExtFlag(KelN_Net& net, std::uint32_t value);
// Whether normalisations keep the statistics of an earlier run: the tiles of a picture should be treated alike.
bool KelN_Net_KeepsStatistics(KelN_Net& net);

// Restricts the following runs to what these outputs need. A selection that fails leaves the former one. After a reset
// all layers run again.
std::uint32_t KelN_Net_SelectIO(KelN_Net& net, const std::uint32_t* inputs, std::uint32_t input_count,
                                const std::uint32_t* outputs, std::uint32_t output_count);
std::uint32_t KelN_Net_ResetSelection(KelN_Net& net);

// Stores the argument of a run; kNetUnsupported when the image has no place for it.
std::uint32_t store_argument(KelN_Net& net, std::uint64_t argument);

// Calls `visit` with every layer, inputs first and outputs last, until one gives a code other than kNetOk.
template <class Visit>
std::uint32_t for_layers(KelN_Net& net, std::initializer_list<const KelN_U32Array*> lists, Visit visit) {
    for (const KelN_U32Array* list : lists)
        for (std::uint32_t i = 0; i < list->count; ++i)
            if (const std::uint32_t result = visit(LayerCall{net, net.element(*list, i)}); result != kNetOk)
                return result;
    return kNetOk;
}

template <class Visit> std::uint32_t for_all_layers(KelN_Net& net, Visit visit) {
    return for_layers(net, {&net.inputs, &net.middle, &net.outputs}, visit);
}

// Those that a run goes through. Only OpenCL nets take a selection.
template <class Visit> std::uint32_t for_selected_layers(KelN_Net& net, Visit visit) {
    KelN_NetExtension* more =
        (net.flags & kRunsSelection) != 0 && net.runner_type == kRunnerOpenCl ? extension(net) : nullptr;
    if (more == nullptr || more->level < 2) return for_all_layers(net, visit);
    return for_layers(net, {&more->selected_inputs, &more->selected_middle, &more->selected_outputs}, visit);
}

// Runs an environment's operation; a null one succeeds.
using Operation = std::uint32_t (*KelN_OpEnvClass::*)(const OperatorCall&);
std::uint32_t call_environment(const LayerCall& layer, Operation operation, std::byte* scratch = nullptr);

} // namespace nyxe::engine
