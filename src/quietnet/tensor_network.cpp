#include "quietnet/tensor_network.h"

#include <chrono>
#include <exception>
#include <future>
#include <span>
#include <thread>
#include <utility>

#include "base/guard.h"
#include "base/log.h"
#include "base/result.h"
#include "quietnet/networks.h"
#include "quietnet/tensor_processor.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {
namespace {

constexpr int kPriority = 3;

HtpTensor tensor(std::uint16_t* values) {
    constexpr std::uint32_t kChannels = 4, kBytes = kTileSide * kTileSide * kChannels * sizeof(std::uint16_t);
    return {kTileSide, kTileSide, kChannels, sizeof(std::uint16_t), kBytes, 0, values, 0};
}

// Whether it returns within 5 s; a tile takes a few hundredths of one. Short waits add up to them, so that a process
// that was frozen, or a phone that hardly gets to this, has more patience.
bool returns(const std::future<int>& result) {
    constexpr std::chrono::milliseconds kWait(100);
    constexpr int kWaits = 50;
    for (int i = 0; i < kWaits; ++i)
        if (result.wait_for(kWait) == std::future_status::ready) return true;
    return false;
}

} // namespace

struct TensorNetwork::Model {
    const TensorProcessor& processor = tensor_processor();
    void* handle = nullptr;

    ~Model() {
        if (handle != nullptr) processor.KelHtpModelDestroy(&handle, kPriority);
    }
};

// One tile in the hands of the runtime, and all that it uses.
struct TensorNetwork::Call {
    std::shared_ptr<Model> model;
    Tensors tensors;
    HtpTensor input, output;
    int job;
    std::promise<int> result = {};

    void run() {
        const int code = model->processor.KelHtpModelExecute(model->handle, &input, 1, &output, 1, job, kPriority);
        // Whoever learns that a late call is back may close the runtime: the model has to be gone before.
        model = nullptr;
        tensors = nullptr;
        result.set_value(code);
    }
};

int TensorNetwork::create() {
    return guarded([&] {
        const std::span<const std::uint8_t> network = quietnet::network();
        const std::shared_ptr<Model> model = std::make_shared<Model>();
        void* handle = nullptr;
        const int result = model->processor.KelHtpModelCreate(&handle, 0, network.data(),
                                                              static_cast<std::int64_t>(network.size()), kPriority);
        if (result != 0) return result;
        model->handle = handle;
        model_ = model;
        return 0;
    });
}

void TensorNetwork::release() {
    // While another network's call hangs, not even this one's end might return: the model stays.
    if (model_.use_count() == 1 && tensor_processor_hangs()) model_->handle = nullptr;
    model_ = nullptr;
}

int TensorNetwork::run(int job, const Tensors& tensors, std::uint16_t* input, std::uint16_t* output) const {
    if (tensor_processor_hangs()) return kUnavailable; // perhaps in this very job
    return guarded([&] {
        std::shared_ptr<Call> call(new Call{model_, tensors, tensor(input), tensor(output), job});
        std::future<int> result = call->result.get_future();
        std::thread thread;
        try {
            thread = std::thread([call] { call->run(); });
        } catch (const std::exception&) { // no thread, or no memory for it
            call->run();
            return result.get();
        }
        call = nullptr;
        if (returns(result)) {
            thread.join();
            return result.get();
        }
        thread.detach();
        PRAX_qv::notice("the tensor processor hangs: this process does without it until the call returns");
        give_up_tensor_processor(std::move(result));
        return int{kUnavailable};
    });
}

} // namespace nyxe::quietnet
