/*
 * Carries calls to a library on the DSP through one handle that all threads share. Each public
 * function packs its arguments into a small request record, adds the caller's spans as further
 * buffers and lets invoke send them, inputs ahead of outputs. The handle is opened by whichever
 * call comes first and then kept. Create yields the context that the calls for executing,
 * querying, setting and releasing take.
 */
#include "engine/dsp/rpc.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "engine/core/log.h"
#include "engine/core/result.h"

namespace nyxe::engine {
namespace {

using Method = KelN_DspRpcMethod;

// Changes only once, from kNoDspHandle to the handle of the first thread that succeeds.
std::atomic<std::uint32_t> KelN_DspRpcHandle{kNoDspHandle};

// Refers to the record instead of copying it, so the record must live until the call returns. The
// cast is needed because the same buffer type serves inputs and outputs.
template <class Record> RemoteBuffer buffer(Record& record) {
    return {const_cast<std::remove_const_t<Record>*>(&record), sizeof record};
}
template <class T> RemoteBuffer buffer(std::span<T> values) { return {values.data(), values.size_bytes()}; }

template <std::size_t kInputs, std::size_t kOutputs>
std::uint32_t invoke(Method method, const RemoteBuffer (&inputs)[kInputs], const RemoteBuffer (&outputs)[kOutputs]) {
    const std::uint32_t handle = KelN_DspRpc_Open();
    if (handle == kNoDspHandle) return KELN_FAIL(kNetNoDsp, "Error: the library %s cannot be opened.", kQuboLibrary);
    std::array<RemoteBuffer, kInputs + kOutputs> all;
    // The inner copy returns the position after the last input, which is where the outputs begin.
    std::copy_n(outputs, kOutputs, std::copy_n(inputs, kInputs, all.begin()));
    // The method number takes the bits from 24 up, the count of inputs those from 16 and the count
    // of outputs those from 8. Two inputs and one output give 0x20100.
    constexpr std::uint32_t kCounts = kInputs << 16 | kOutputs << 8;
    return static_cast<std::uint32_t>(
        remote_handle_invoke(handle, static_cast<std::uint32_t>(method) << 24 | kCounts, all.data()));
}

// The number of buffers is fixed by kSlots, because invoke puts the counts into the call at
// compile time. Slots that are not used go along as empty buffers. The caller must not pass more
// than kSlots inputs or outputs.
template <int kSlots>
std::uint32_t execute(Method method, std::uint64_t context, DspTensors tensors, std::span<const RemoteBuffer> inputs,
                      std::span<const RemoteBuffer> outputs) {
    QuboExecute<kSlots> request{.context = context, .tensors = static_cast<std::uint32_t>(tensors.size())};
    std::uint32_t status = 0;
    RemoteBuffer in[2 + kSlots] = {buffer(request), buffer(tensors)};
    RemoteBuffer out[1 + kSlots] = {buffer(status)};
    const auto size = [](const RemoteBuffer& each) { return static_cast<std::uint32_t>(each.bytes); };
    // The sizes may be filled in after the buffer for the request was made, as that buffer only
    // points to it.
    std::transform(inputs.begin(), inputs.end(), request.input_bytes, size);
    std::transform(outputs.begin(), outputs.end(), request.output_bytes, size);
    std::copy(inputs.begin(), inputs.end(), in + 2);
    std::copy(outputs.begin(), outputs.end(), out + 1);
    return invoke(method, in, out);
}

// For the methods that return a status, which nobody needs.
template <class Request> std::uint32_t tell(Method method, const Request& request) {
    std::uint32_t status = 0;
    return invoke(method, {buffer(request)}, {buffer(status)});
}

// The same span is sent as input and as output, so the reply overwrites the caller's values. The
// request counts elements, not bytes.
template <class T> std::uint32_t exchange(Method method, std::uint64_t context, std::span<T> values) {
    const auto count = static_cast<std::uint32_t>(values.size());
    const QuboRequest request{context, count, count};
    std::uint32_t status = 0;
    return invoke(method, {buffer(request), buffer(values)}, {buffer(status), buffer(values)});
}

} // namespace

std::uint32_t KelN_DspRpc_Open() {
    std::uint32_t shared = KelN_DspRpcHandle.load(std::memory_order_acquire);
    if (shared != kNoDspHandle) return shared;
    std::uint32_t own = kNoDspHandle;
    // No lock is held, so several threads may get this far at once. A failure leaves the shared
    // handle unset, and the next call tries again.
    if (remote_handle_open(kQuboLibrary, &own) != 0) return kNoDspHandle;
    // Only the first thread can replace kNoDspHandle. For the others the exchange fails and loads
    // the winner's handle into shared, which is what they return after closing their own.
    if (KelN_DspRpcHandle.compare_exchange_strong(shared, own, std::memory_order_acq_rel)) return own;
    remote_handle_close(own); // another thread was faster
    return shared;
}

std::uint32_t KelN_DspRpc_Init(std::uint32_t first, std::uint32_t second, std::uint32_t third) {
    const std::uint32_t handle = KelN_DspRpc_Open();
    if (handle == kNoDspHandle) return kNetNoDsp;
    QuboInit request{{first, second, third}};
    RemoteBuffer only = buffer(request);
    // Same layout as in invoke: method 0 with one input and no output. It is called directly
    // because invoke takes its outputs as an array, which cannot have zero elements.
    return static_cast<std::uint32_t>(remote_handle_invoke(handle, 1 << 16, &only));
}

std::uint32_t KelN_DspRpc_Create(DspBytes model, DspBytes weights, std::uint32_t workspace_size,
                                 std::uint64_t& context) {
    const QuboCreate request{static_cast<std::uint32_t>(model.size()), static_cast<std::uint32_t>(weights.size()),
                             workspace_size};
    QuboCreated reply{};
    const std::uint32_t result =
        invoke(Method::Create, {buffer(request), buffer(model), buffer(weights)}, {buffer(reply)});
    // On failure the caller's context keeps its former value.
    if (result == kNetOk) context = reply.context;
    return result;
}

std::uint32_t KelN_DspRpc_Execute(std::uint64_t context, DspTensors tensors, std::span<const RemoteBuffer> inputs,
                                  std::span<const RemoteBuffer> outputs) {
    // The larger of the two counts decides, as inputs and outputs have the same number of slots:
    // one input with two outputs already needs the method with four.
    const std::size_t most = std::max(inputs.size(), outputs.size());
    if (inputs.size() == 1 && outputs.size() == 1)
        return execute<1>(Method::Execute1, context, tensors, inputs, outputs);
    if (most <= 4) return execute<4>(Method::Execute4, context, tensors, inputs, outputs);
    if (most <= kMostDspBuffers) return execute<8>(Method::Execute8, context, tensors, inputs, outputs);
    return kNetUnsupported;
}

std::uint32_t KelN_DspRpc_Release(std::uint64_t context) { return tell(Method::Release, QuboRelease{context}); }

std::uint32_t KelN_DspRpc_QueryTensors(std::uint64_t context, DspTensors tensors) {
    return exchange(Method::QueryTensors, context, tensors);
}

// Sends the bytes one way; only a status comes back, whereas KelN_DspRpc_ExchangeBuffer has them
// overwritten by the reply.
std::uint32_t KelN_DspRpc_SetBuffer(std::uint64_t context, DspBytes bytes) {
    const QuboRequest request{context, static_cast<std::uint32_t>(bytes.size())};
    std::uint32_t status = 0;
    return invoke(Method::SetBuffer, {buffer(request), buffer(bytes)}, {buffer(status)});
}

std::uint32_t KelN_DspRpc_ExchangeBuffer(std::uint64_t context, DspBytes bytes) {
    return exchange(Method::ExchangeBuffer, context, bytes);
}

std::uint32_t KelN_DspRpc_SetU32(std::uint64_t context, std::uint32_t value) {
    return tell(Method::SetU32, QuboRequest{context, value});
}

std::uint32_t KelN_DspRpc_SetParam(std::uint64_t context, std::uint32_t key, std::uint64_t value, std::uint32_t type) {
    return tell(Method::SetParam, QuboParam{.context = context, .key = key, .value = value, .type = type});
}

} // namespace nyxe::engine
