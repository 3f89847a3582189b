#include "quietnet/tensor_network.h"

#include <chrono>
#include <new>
#include <span>

#include "base/log.h"
#include "base/result.h"
#include "quietnet/networks.h"
#include "quietnet/tensor_processor.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {
namespace {

constexpr int kPriority = 3;
constexpr std::chrono::seconds kPatience(5); // a tile takes a few hundredths of one

HtpTensor tensor(std::uint16_t* values) {
    constexpr std::uint32_t kChannels = 4, kBytes = kTileSide * kTileSide * kChannels * sizeof(std::uint16_t);
    return {kTileSide, kTileSide, kChannels, sizeof(std::uint16_t), kBytes, 0, values, 0};
}

} // namespace

int TensorNetwork::create() {
    const std::span<const std::uint8_t> network = quietnet::network();
    void* model = nullptr;
    const int result = tensor_processor().KelHtpModelCreate(&model, 0, network.data(),
                                                            static_cast<std::int64_t>(network.size()), kPriority);
    if (result != 0) return result;
    model_ = model;
    for (int job = 0; job < kJobs; ++job) {
        calls_[job].reset(new (std::nothrow) Call{model, job});
        if (calls_[job] == nullptr) {
            release();
            return KEL_NYXE_ERR_NO_MEMORY;
        }
        calls_[job]->worker.open();
    }
    return KEL_NYXE_OK;
}

void TensorNetwork::release() {
    for (std::unique_ptr<Call>& call : calls_) call = nullptr;
    if (model_ != nullptr) tensor_processor().KelHtpModelDestroy(&model_, kPriority);
    model_ = nullptr;
}

int TensorNetwork::run(int job, const Tensors& tensors, std::uint16_t* input, std::uint16_t* output) {
    std::unique_ptr<Call>& call = calls_[job];
    if (call == nullptr) return kUnavailable; // it was given up
    call->tensors = tensors;
    call->input = tensor(input);
    call->output = tensor(output);
    const auto execute = [](void* context) {
        Call& own = *static_cast<Call*>(context);
        own.result =
            tensor_processor().KelHtpModelExecute(own.model, &own.input, 1, &own.output, 1, own.job, kPriority);
    };
    call->worker.start(execute, call.get());
    if (call->worker.wait_for(kPatience)) {
        call->tensors = nullptr;
        return call->result;
    }
    PRAX_qv::notice("the tensor processor hangs: this process does without it from now on");
    give_up_tensor_processor();
    static_cast<void>(call.release()); // its thread may never end
    return kUnavailable;
}

} // namespace nyxe::quietnet
