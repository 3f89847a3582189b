// Nets that are built in memory: environments for their layers, and the end of all that was built.
#include "engine/core/log.h"
#include "engine/core/memory.h"
#include "engine/core/net.h"

namespace nyxe::engine {

// Has the net's device create an environment for each layer that for_all_layers visits. The device
// and its operations must be set by then. The layer's class serves only the log, where -1 stands
// for an unknown one.
std::uint32_t KelN_Net_GenerateOpEnvs(KelN_Net& net) {
    return for_all_layers(net, [](const LayerCall& call) -> std::uint32_t {
        const std::uint32_t result =
            call.net.device->operations->create_environment(*call.net.device, call.net, call.offset);
        const KelN_LayerClass* layer = find_layer_class(call);
        if (result != kNetOk)
            KELN_LOG("Generate OpEnv for Op Type : %d failed!", layer != nullptr ? static_cast<int>(layer->type) : -1);
        return result;
    });
}

void KelN_Net_DestroyObjects(KelN_Net& net) {
    // Nothing may go on naming what is gone.
    if (KelN_NetExtension* more = extension(net)) {
        more->key_count = 0;
        if (net.runner_type == kRunnerCpu) more->scratch = 0;
        // Only the lists are freed here; layers are deleted through the net's own three lists
        // below.
        if (more->level >= 2)
            for (KelN_U32Array* list : {&more->selected_inputs, &more->selected_middle, &more->selected_outputs})
                KelN_U32Array_Free(net, *list);
    }
    net.flags &= ~std::uint32_t{kRunsSelection};
    for (KelN_U32Array* list : {&net.inputs, &net.middle, &net.outputs}) {
        for (std::uint32_t i = 0; i < list->count; ++i) {
            const std::uint32_t layer = net.element(*list, i);
            // The environment goes first, because its offset is stored in the layer. A layer
            // without one holds 0, which qubo_object_delete passes over.
            qubo_object_delete(net, net.at<KelN_Layer>(layer).environment);
            qubo_object_delete(net, layer);
        }
        KelN_U32Array_Free(net, *list);
    }
    // Constants have already gone with their layers, so a tensor may not be both a layer's
    // constant and in this list, or its space would be freed twice.
    for (std::uint32_t i = 0; i < net.tensors.count; ++i) qubo_tensor_free(net, net.element(net.tensors, i));
    KelN_U32Array_Free(net, net.tensors);
}

} // namespace nyxe::engine
