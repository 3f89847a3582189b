// Runs a whole net on a phone's VPU. The net's own input and output layers hold what callers set, and the VPU reads it
// there, because it shares the image.
#include "engine/core/runner.h"

#include <algorithm>
#include <memory>
#include <new>
#include <span>

#include "engine/core/log.h"
#include "engine/core/net.h"
#include "engine/core/runner_common.h"
#include "engine/vpu/conversation.h"
#include "engine/vpu/ion_buffers.h"

namespace nyxe::engine {
namespace {

KelN_VpuBufferRef reference(const void* address, std::uint32_t size) { return {.address = address, .size = size}; }
KelN_VpuBufferRef reference(const void* address) { return reference(address, KelN_Vpu_IonSize(address)); }

// For loading a net; a run names what the buffers really have.
KelN_VpuNetRefs references(const KelN_Net& net) {
    return {reference(&net, net.image_size), reference(net.weights + 8, net.weights_size),
            reference(net.workspace + 8, net.workspace_size)};
}

bool sync(std::span<const KelN_VpuBufferRef> buffers, bool (*one)(const void*)) {
    return std::all_of(buffers.begin(), buffers.end(), [=](const auto& buffer) { return one(buffer.address); });
}
bool flush(std::span<const KelN_VpuBufferRef> buffers) { return sync(buffers, KelN_Vpu_IonFlush); }
bool invalidate(std::span<const KelN_VpuBufferRef> buffers) { return sync(buffers, KelN_Vpu_IonInvalidate); }

bool KelN_Vpu_Load(const KelN_VpuLoadParam& param) {
    VpuConversation vpu(kVpuLoad);
    vpu.attach(kVpuNet, param.net);
    return vpu.run(param);
}

bool KelN_Vpu_Run(const KelN_VpuRunRecord& record) {
    VpuConversation vpu(kVpuForward);
    vpu.attach(kVpuNet, record.net);
    vpu.attach(kVpuExtra, std::array{record.extra});
    vpu.attach(kVpuRecord, std::array{reference(&record)});
    vpu.attach(kVpuInputs, std::span(record.inputs, record.input_count));
    vpu.attach(kVpuOutputs, std::span(record.outputs, record.output_count));
    return vpu.run(record);
}

std::uint32_t create(KelN_Net**, KelN_Net& net, const CreateArguments& arguments) {
    if (arguments.workspace == nullptr) return kNetInvalid;
    KelN_VpuLoadParam param{references(net)};
    for (KelN_VpuBufferRef& buffer : param.net) buffer.share = KelN_Vpu_IonShareFd(buffer.address);
    if (!flush(param.net) || !KelN_Vpu_Load(param) || !invalidate(param.net))
        return KELN_FAIL(kNetNoVpu, "Error: the VPU did not take the net.");
    net.runner = &vpu_runner();
    net.device = nullptr;
    return kNetOk;
}

// The data that the caller set. What the VPU cannot see has no size and is not handed over; it says what that means.
void refer(KelN_Net& net, const KelN_U32Array& layers, KelN_VpuBufferRef* buffers) {
    for (std::uint32_t i = 0; i < layers.count; ++i)
        buffers[i] = reference(net.at<KelN_IOLayer>(net.element(layers, i)).data);
}

// `record` is seen by the VPU, which writes its result there.
std::uint32_t run(KelN_Net& net, KelN_VpuRunRecord& record) {
    record.net = {reference(&net), reference(net.weights + 8), reference(net.workspace + 8)};
    record.input_count = net.inputs.count;
    record.output_count = net.outputs.count;
    refer(net, net.inputs, record.inputs);
    refer(net, net.outputs, record.outputs);
    const std::span inputs(record.inputs, record.input_count);
    const std::span outputs(record.outputs, record.output_count);
    if (!flush(record.net) || !flush(inputs) || !KelN_Vpu_IonFlush(&record)) return kNetNoVpu;
    const bool done = KelN_Vpu_Run(record);
    const bool seen = KelN_Vpu_IonInvalidate(&net) && KelN_Vpu_IonInvalidate(&record) && invalidate(outputs);
    if (done && seen && record.result == kNetOk) return kNetOk;
    // A request may fail after the VPU has written its result.
    return KELN_FAIL(record.result != kNetOk ? record.result : kNetNoVpu, "Error: the VPU did not run the net.");
}

constexpr std::uint32_t kRunRecord = 1; // marks its memory

struct IonFree {
    void operator()(void* buffer) const { KelN_Vpu_IonFree(buffer); }
};

std::uint32_t forward(KelN_Net* net, std::uint64_t) {
    if (net->inputs.count > kVpuMostBuffers || net->outputs.count > kVpuMostBuffers)
        return KELN_FAIL(kNetNoVpu, "Error: the VPU takes no more than %u inputs and outputs.", kVpuMostBuffers);
    const std::unique_ptr<void, IonFree> shared(KelN_Vpu_IonAlloc(sizeof(KelN_VpuRunRecord), kRunRecord));
    return shared != nullptr ? run(*net, *new (shared.get()) KelN_VpuRunRecord) : std::uint32_t{kNetTooSmall};
}

std::uint32_t release(KelN_Net& net) {
    KelN_Net_ClearIOPointers(net);
    return kNetOk;
}

} // namespace

const KelN_RunnerOps& vpu_runner() {
    static const KelN_RunnerOps table = [] {
        KelN_RunnerOps all = common_operations();
        all.create = create;
        all.forward = forward;
        all.release = release;
        all.create_alloc_workspace = [](KelN_Net**, KelN_Net&) { return std::uint32_t{kNetUnsupported}; };
        // Only the VPU infers the shapes of its nets.
        all.get_output_shape = [](KelN_Net&, std::uint32_t, std::uint32_t*, std::uint32_t) { return std::uint32_t{0}; };
        return all;
    }();
    return table;
}

} // namespace nyxe::engine
