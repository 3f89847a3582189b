// Runs whole nets on the signal processor. Its library gets the model once and the caller's buffers with every run; all
// that stays here is what the net's inputs and outputs look like.
#include "engine/core/runner.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "base/rpc_memory.h"
#include "engine/core/log.h"
#include "engine/core/net.h"
#include "engine/core/runner_common.h"
#include "engine/dsp/rpc.h"
#include "engine/dsp/shared_buffer.h"
#include "engine/dsp/tensor_size.h"

namespace nyxe::engine {
namespace {

using Tensor = KelN_RemoteTensorDesc;

constexpr std::uint64_t kLargestTensor = INT32_MAX; // bytes

struct Port {
    std::uint32_t declared_type; // by the model
    std::uint64_t known_bytes;   // as the caller set it up or was told: its buffer may have no more
};

// The caller's handle. Of the net that it is for callers it only has the table of operations.
struct KelN_DspRunner : KelN_Net {
    std::uint64_t context;
    std::uint32_t input_count;
    std::vector<Tensor> tensors; // inputs first
    std::vector<Tensor> reply;   // room for as many
    std::vector<Port> ports;     // one for each
    std::span<std::uint8_t> shared;
};

KelN_DspRunner& dsp(KelN_Net& net) { return static_cast<KelN_DspRunner&>(net); }

enum Side { kIn, kOut };

// The place of an input or output among the tensors; past their end when there is none.
std::size_t place(const KelN_DspRunner& runner, Side side, std::uint32_t index) {
    const std::size_t first = side == kIn ? 0 : runner.input_count;
    const std::size_t end = side == kIn ? runner.input_count : runner.tensors.size();
    return index < end - first ? first + index : runner.tensors.size();
}

template <class Change> void change(KelN_Net& net, Side side, std::uint32_t index, Change change_tensor) {
    KelN_DspRunner& runner = dsp(net);
    const std::size_t at = place(runner, side, index);
    if (at == runner.tensors.size()) return;
    change_tensor(runner.tensors[at]);
    runner.ports[at].known_bytes = tensor_bytes(runner.tensors[at]);
}

template <Side side> void set_data(KelN_Net& net, std::uint32_t index, void* data) {
    change(net, side, index, [&](Tensor& tensor) { tensor.data = reinterpret_cast<std::uint64_t>(data); });
}
template <Side side, auto member> void set_extents(KelN_Net& net, std::uint32_t index, const std::uint32_t* values) {
    change(net, side, index, [&](Tensor& tensor) { copy_extents(tensor.*member, values); });
}
template <Side side, auto member> void set_number(KelN_Net& net, std::uint32_t index, std::uint32_t value) {
    change(net, side, index, [&](Tensor& tensor) { tensor.*member = value; });
}

template <Side side> float get_scale(KelN_Net& net, std::uint32_t index) {
    const std::size_t at = place(dsp(net), side, index);
    return at < dsp(net).tensors.size() ? dsp(net).tensors[at].scale : 1;
}
template <Side side> std::uint32_t get_zero_point(KelN_Net& net, std::uint32_t index) {
    const std::size_t at = place(dsp(net), side, index);
    return at < dsp(net).tensors.size() ? static_cast<std::uint32_t>(dsp(net).tensors[at].zero_point) : 0;
}

// Asks for the shapes of the outputs. What cannot be true leaves all as it was.
bool refresh(KelN_DspRunner& runner) {
    runner.reply = runner.tensors;
    if (KelN_DspRpc_QueryTensors(runner.context, runner.reply) != kNetOk) return false;
    for (std::size_t i = 0; i < runner.tensors.size(); ++i) {
        runner.reply[i].data = runner.tensors[i].data; // ours to say
        const std::uint64_t bytes = tensor_bytes(runner.reply[i]);
        if (bytes == 0 || bytes > kLargestTensor)
            return KELN_LOG("Error: the signal processor's reply is damaged."), false;
    }
    runner.tensors.swap(runner.reply);
    return true;
}

template <Side side>
std::uint32_t get_shape(KelN_Net& net, std::uint32_t index, std::uint32_t* shape, std::uint32_t capacity) {
    KelN_DspRunner& runner = dsp(net);
    const std::size_t at = place(runner, side, index);
    if (at == runner.tensors.size() || (side == kOut && !refresh(runner))) return 0;
    runner.ports[at].known_bytes = tensor_bytes(runner.tensors[at]);
    return read_shape(runner.tensors[at].dims, shape, capacity);
}

// An output wanted in floats comes as bytes, those of each batch at the end of the room for its floats. Upwards no byte
// is overwritten before it was read.
void widen(const Tensor& tensor) {
    constexpr std::size_t kStep = 8;
    const std::size_t count = batch_elements(tensor);
    const float offset = tensor.scale * static_cast<float>(tensor.zero_point);
    auto* batch = reinterpret_cast<std::uint8_t*>(tensor.data);
    for (std::uint32_t n = 0; n < tensor.dims[kN]; ++n, batch += count * sizeof(float))
        for (std::size_t i = 0; i < count; i += kStep) {
            std::uint8_t bytes[kStep] = {};
            float values[kStep];
            const std::size_t now = std::min(kStep, count - i);
            std::memcpy(bytes, batch + 3 * count + i, now);
            for (std::size_t k = 0; k < kStep; ++k) values[k] = tensor.scale * bytes[k] - offset;
            std::memcpy(batch + i * sizeof(float), values, now * sizeof(float));
        }
}

std::uint32_t forward(KelN_Net* net, std::uint64_t argument) {
    if (net == nullptr) return kNetNotLoaded;
    KelN_DspRunner& runner = dsp(*net);
    const std::size_t inputs = runner.input_count, outputs = runner.tensors.size() - inputs;
    if (has_run_mode(argument) || inputs > kMostDspBuffers || outputs > kMostDspBuffers) return kNetUnsupported;
    RemoteBuffer buffers[2 * kMostDspBuffers];
    for (std::size_t i = 0; i < runner.tensors.size(); ++i) {
        const Tensor& tensor = runner.tensors[i];
        buffers[i] = {reinterpret_cast<void*>(tensor.data), tensor_bytes(tensor)};
        if (tensor.data == 0) return KELN_FAIL(kNetNotLoaded, "Error: input or output %zu has no buffer.", i);
        if (buffers[i].bytes > std::min(runner.ports[i].known_bytes, kLargestTensor))
            return KELN_FAIL(kNetTooSmall, "Error: input or output %zu has grown since the caller set it up.", i);
    }
    const std::uint32_t result =
        KelN_DspRpc_Execute(runner.context, runner.tensors, {buffers, inputs}, {buffers + inputs, outputs});
    if (result != kNetOk) return result;
    for (std::size_t i = inputs; i < runner.tensors.size(); ++i) {
        if (runner.tensors[i].type != kF32) continue;
        if (runner.ports[i].declared_type != kU8) return kNetUnsupported;
        widen(runner.tensors[i]);
    }
    return kNetOk;
}

std::uint32_t release(KelN_Net& net) {
    const std::unique_ptr<KelN_DspRunner> runner(&dsp(net));
    return KelN_DspRpc_Release(runner->context);
}

Tensor describe(const KelN_IOLayer& io, float scale, std::int32_t zero_point) {
    Tensor tensor{.type = io.type, .layout = io.layout, .scale = scale, .zero_point = zero_point};
    copy_extents(tensor.dims, io.shape);
    copy_extents(tensor.quanta, io.alignment);
    return tensor;
}

// The library takes what it needs of the model before this returns.
std::uint32_t load(KelN_Net** out, KelN_Net& net, DspBytes model, DspBytes weights) {
    auto runner = std::make_unique<KelN_DspRunner>();
    runner->runner = &dsp_runner();
    runner->runner_type = kRunnerDsp;
    runner->input_count = net.inputs.count;
    for (std::uint32_t i = 0; i < net.inputs.count; ++i) {
        const auto& io = net.at<KelN_IOLayer>(net.element(net.inputs, i));
        runner->tensors.push_back(describe(io, io.scale, io.zero_point));
    }
    for (std::uint32_t i = 0; i < net.outputs.count; ++i) {
        const std::uint32_t layer = net.element(net.outputs, i);
        const KelN_Tensor& source = *KelN_Net_GetOutputTensor(net, layer);
        runner->tensors.push_back(describe(net.at<KelN_IOLayer>(layer), source.scale, source.zero_point));
    }
    for (const Tensor& tensor : runner->tensors) runner->ports.push_back({tensor.type, tensor_bytes(tensor)});
    runner->reply = runner->tensors;
    const std::uint32_t result = KelN_DspRpc_Create(model, weights, net.workspace_size, runner->context);
    if (result == kNetOk) *out = runner.release();
    return result;
}

DspBytes model_of(KelN_Net& net) { return {reinterpret_cast<std::uint8_t*>(&net), net.image_size}; }
DspBytes weights_of(KelN_Net& net) { return {net.weights + 8, net.weights_size}; }

std::uint32_t create(KelN_Net** out, KelN_Net& net, const CreateArguments& arguments) {
    if (arguments.workspace != nullptr)
        return KELN_FAIL(kNetInvalid, "Error: the signal processor works in memory of its own.");
    return load(out, net, model_of(net), weights_of(net));
}

// The same from memory that the signal processor reads without a copy.
std::uint32_t create_from_buffers(KelN_Net** out, KelN_Net& net) {
    const RpcBuffer model(net.image_size), weights(net.weights_size);
    if (!model || !weights) return kNetTooSmall;
    const auto copy = [](DspBytes from, const RpcBuffer& to) {
        std::copy(from.begin(), from.end(), to.data());
        return DspBytes(to.data(), from.size());
    };
    return load(out, net, copy(model_of(net), model), copy(weights_of(net), weights));
}

std::uint32_t set_layer_param(KelN_Net& net, std::uint32_t key, const void* value, std::uint32_t type) {
    std::uint64_t number = 0;
    std::memcpy(&number, value, std::min<std::size_t>(element_size(type), sizeof number));
    return KelN_DspRpc_SetParam(dsp(net).context, key, number, type);
}

std::uint32_t set_flag(KelN_Net& net, std::uint32_t value) { return KelN_DspRpc_SetU32(dsp(net).context, value); }

std::uint32_t set_shared_buffer(KelN_Net& net, void* buffer, std::uint64_t bytes) {
    if (bytes > UINT32_MAX) return kNetInvalid;
    const DspBytes shared(static_cast<std::uint8_t*>(buffer), bytes);
    const std::uint32_t result = KelN_DspRpc_SetBuffer(dsp(net).context, shared);
    if (result == kNetOk) dsp(net).shared = shared;
    return result;
}

std::uint32_t import_shared_buffer(KelN_Net& net, void* image, std::uint32_t image_size) {
    const DspBytes shared = dsp(net).shared;
    if (shared.empty()) return kNetUnsupported;
    const std::uint32_t result = KelN_DspRpc_ExchangeBuffer(dsp(net).context, shared);
    return result == kNetOk ? import_statistics(shared, {static_cast<std::uint8_t*>(image), image_size}) : result;
}

} // namespace

const KelN_RunnerOps& dsp_runner() {
    static constexpr KelN_RunnerOps kTable{
        .create = create,
        .forward = forward,
        .release = release,
        .set_input_data = set_data<kIn>,
        .get_input_tensor = nullptr,
        .set_input_shape5d = set_extents<kIn, &Tensor::dims>,
        .set_input_shape4d = set_extents<kIn, &Tensor::quanta>,
        .set_input_data_type = set_number<kIn, &Tensor::type>,
        .set_input_layout = set_number<kIn, &Tensor::layout>,
        .get_input_scale = get_scale<kIn>,
        .get_input_zero_point = get_zero_point<kIn>,
        .set_output_data = set_data<kOut>,
        .get_output_tensor = nullptr,
        .set_output_shape5d = set_extents<kOut, &Tensor::dims>,
        .set_output_shape4d = set_extents<kOut, &Tensor::quanta>,
        .set_output_data_type = set_number<kOut, &Tensor::type>,
        .set_output_layout = set_number<kOut, &Tensor::layout>,
        .get_output_scale = get_scale<kOut>,
        .get_output_zero_point = get_zero_point<kOut>,
        .create_alloc_workspace = create_from_buffers,
        .get_input_shape = get_shape<kIn>,
        .get_output_shape = get_shape<kOut>,
        .query_capability = [](const KelN_Net&, std::uint32_t) -> std::uint32_t { return kNetUnsupported; },
        .set_layer_param = set_layer_param,
        .bind_shared_record = set_shared_buffer,
        .set_ext_flag = set_flag,
        .import_shared_buffer = import_shared_buffer,
    };
    return kTable;
}

} // namespace nyxe::engine
