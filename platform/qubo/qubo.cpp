// The stand-in runs the networks on the engine's runner for this processor.
#include "qubo/qubo.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <span>
#include <vector>

#include "cdsprpc/remote_library.h"
#include "engine/core/net.h"
#include "engine/dsp/tensor_size.h"
#include "engine/owned_net.h"
#include "qubo/qubo_test.h"

namespace {

using namespace nyxe;
using namespace nyxe::engine;
using Bytes = std::span<std::uint8_t>;
using Tensors = std::span<KelN_RemoteTensorDesc>;

// Where the arguments of a call lie.
struct Call {
    RemoteBuffer* in;
    RemoteBuffer* out;

    Call(std::uint32_t call, RemoteBuffer* buffers) : in(buffers), out(buffers + (call >> 16 & 255)) {}

    template <class Record> const Record& request() const { return *static_cast<const Record*>(in[0].data); }
    static Bytes bytes(const RemoteBuffer& buffer) { return {static_cast<std::uint8_t*>(buffer.data), buffer.bytes}; }
    static Tensors tensors(const RemoteBuffer& buffer) {
        return {static_cast<KelN_RemoteTensorDesc*>(buffer.data), buffer.bytes / sizeof(KelN_RemoteTensorDesc)};
    }
};

class Network {
public:
    std::uint32_t create(Bytes model, Bytes weights) {
        std::vector<std::uint8_t> copy(model.begin(), model.end());
        if (copy.size() < sizeof(KelN_Net)) return kNetInvalid;
        reinterpret_cast<KelN_Net*>(copy.data())->runner_type = kRunnerCpu;
        return net_.create(copy, weights);
    }

    // Replaces the shapes of the outputs.
    std::uint32_t query(Tensors tensors) {
        if (const std::uint32_t result = set_up(tensors); result != kNetOk) return result;
        for (std::uint32_t i = 0; i < net().outputs.count; ++i)
            std::copy_n(output_shape(i), 5, tensors[net().inputs.count + i].dims);
        return kNetOk;
    }

    std::uint32_t run(Tensors tensors, const RemoteBuffer* inputs, const RemoteBuffer* outputs) {
        if (const std::uint32_t result = set_up(tensors); result != kNetOk) return result;
        for (std::uint32_t i = 0; i < net().inputs.count; ++i) {
            if (inputs[i].bytes < tensor_bytes(tensors[i])) return kNetTooSmall;
            qubo_set_input_data(&net(), i, inputs[i].data);
        }
        const Tensors results = tensors.subspan(net().inputs.count);
        std::vector<std::vector<std::uint8_t>> narrow(results.size());
        for (std::uint32_t i = 0; i < results.size(); ++i) {
            if (!std::equal(results[i].dims, results[i].dims + 5, output_shape(i))) return kNetInvalid;
            if (outputs[i].bytes < tensor_bytes(results[i])) return kNetTooSmall;
            if (is_narrow(i, results[i])) narrow[i].resize(results[i].dims[kN] * batch_elements(results[i]));
            qubo_set_output_data(&net(), i, narrow[i].empty() ? outputs[i].data : narrow[i].data());
        }
        const std::uint32_t result = qubo_net_run(&net(), 0);
        for (std::uint32_t i = 0; i < results.size(); ++i) hand_over(narrow[i], results[i], outputs[i]);
        return result;
    }

    std::vector<std::uint8_t> shared;

    KelN_Net& net() { return *net_.get(); }

private:
    // What the caller says of the inputs and outputs. Then the shapes of the outputs are known.
    std::uint32_t set_up(Tensors tensors) {
        if (tensors.size() != net().inputs.count + net().outputs.count) return kNetInvalid;
        for (std::uint32_t i = 0; i < net().inputs.count; ++i) {
            qubo_set_input_shape5d(&net(), i, tensors[i].dims);
            qubo_set_input_shape4d(&net(), i, tensors[i].quanta);
            qubo_set_input_data_type(&net(), i, tensors[i].type);
            qubo_set_input_layout(&net(), i, tensors[i].layout);
        }
        for (std::uint32_t i = 0; i < net().outputs.count; ++i) {
            const KelN_RemoteTensorDesc& tensor = tensors[net().inputs.count + i];
            qubo_set_output_shape4d(&net(), i, tensor.quanta);
            qubo_set_output_data_type(&net(), i, is_narrow(i, tensor) ? std::uint32_t{kU8} : tensor.type);
            qubo_set_output_layout(&net(), i, tensor.layout);
        }
        return KelN_Net_ReshapeIfDirty(net());
    }

    const std::uint32_t* output_shape(std::uint32_t index) {
        return net().at<KelN_IOLayer>(KelN_Net_FindOutput(net(), index)).shape;
    }

    // Floats that the caller makes of the net's bytes.
    bool is_narrow(std::uint32_t index, const KelN_RemoteTensorDesc& tensor) {
        return tensor.type == kF32 && KelN_Net_GetOutputTensor(net(), KelN_Net_FindOutput(net(), index))->type == kU8;
    }

    // The bytes of each batch go to the end of the room for its floats.
    static void hand_over(const std::vector<std::uint8_t>& bytes, const KelN_RemoteTensorDesc& tensor,
                          const RemoteBuffer& output) {
        const std::size_t count = batch_elements(tensor);
        for (std::size_t done = 0; done < bytes.size(); done += count)
            std::memcpy(static_cast<std::uint8_t*>(output.data) + 4 * done + 3 * count, bytes.data() + done, count);
    }

    OwnedNet net_;
};

std::mutex g_lock;

std::map<std::uint64_t, std::shared_ptr<Network>>& networks() {
    static std::map<std::uint64_t, std::shared_ptr<Network>> all;
    return all;
}

// All requests but those to start begin with the net that they are for.
std::shared_ptr<Network> find(const Call& call) {
    const std::lock_guard guard(g_lock);
    const auto found = networks().find(call.request<QuboRelease>().context);
    return found != networks().end() ? found->second : nullptr;
}

std::uint32_t create(const Call& call) {
    const auto network = std::make_shared<Network>();
    const std::uint32_t result = network->create(Call::bytes(call.in[1]), Call::bytes(call.in[2]));
    if (result != kNetOk) return result;
    static std::uint64_t last = 0;
    const std::lock_guard guard(g_lock);
    networks()[++last] = network;
    static_cast<QuboCreated*>(call.out[0].data)->context = last;
    return kNetOk;
}

std::uint32_t answer(KelN_DspRpcMethod method, const Call& call) {
    if (method == KelN_DspRpcMethod::Init) return kNetOk;
    if (method == KelN_DspRpcMethod::Create) return create(call);
    const std::shared_ptr<Network> network = find(call);
    if (network == nullptr) return kNetInvalid;
    switch (method) {
    case KelN_DspRpcMethod::Execute1:
    case KelN_DspRpcMethod::Execute4:
    case KelN_DspRpcMethod::Execute8: return network->run(Call::tensors(call.in[1]), call.in + 2, call.out + 1);
    case KelN_DspRpcMethod::Release: {
        const std::lock_guard guard(g_lock);
        networks().erase(call.request<QuboRelease>().context);
        return kNetOk;
    }
    case KelN_DspRpcMethod::QueryTensors: return network->query(Call::tensors(call.out[1]));
    case KelN_DspRpcMethod::SetBuffer: {
        const Bytes bytes = Call::bytes(call.in[1]);
        network->shared.assign(bytes.begin(), bytes.end());
        return kNetOk;
    }
    case KelN_DspRpcMethod::ExchangeBuffer: // it computes no statistics: back comes what was set
        std::copy_n(network->shared.begin(), std::min<std::size_t>(network->shared.size(), call.out[1].bytes),
                    static_cast<std::uint8_t*>(call.out[1].data));
        return kNetOk;
    case KelN_DspRpcMethod::SetU32: return KelN_Net_SetExtFlag(network->net(), call.request<QuboRequest>().value);
    case KelN_DspRpcMethod::SetParam: {
        const auto& request = call.request<QuboParam>();
        return KelN_Net_SetLayerParam(network->net(), request.key, &request.value, request.type);
    }
    default: return kNetUnsupported;
    }
}

} // namespace

int answer_remote_call(std::uint32_t call, RemoteBuffer* buffers) {
    try {
        return static_cast<int>(answer(static_cast<KelN_DspRpcMethod>(call >> 24), Call(call, buffers)));
    } catch (const std::bad_alloc&) {
        return kNetTooSmall;
    }
}

namespace platform {

long live_dsp_nets() {
    const std::lock_guard guard(g_lock);
    return static_cast<long>(networks().size());
}

} // namespace platform
