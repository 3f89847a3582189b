/*
 * Makes, runs and destroys one network in the phone maker's runtime, whose calls may hang. create
 * and run go through call_in_time with a lambda that holds a shared pointer to the model, so a
 * call that was given up still finds it alive. release drops the object's own pointer; whoever
 * drops the last one destroys the handle.
 */
#include "quietnet/tensor_network.h"

#include "base/guard.h"
#include "quietnet/tensor_processor.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {
namespace {

constexpr int kPriority = 3;

HtpTensor tensor(std::uint16_t* values) {
    constexpr std::uint32_t kChannels = 4, kBytes = kTileSide * kTileSide * kChannels * sizeof(std::uint16_t);
    return {kTileSide, kTileSide, kChannels, sizeof(std::uint16_t), kBytes, 0, values, 0};
}

} // namespace

struct TensorNetwork::Model {
    // Chosen once, so that the handle goes back to the entries that made it, even if
    // tensor_processor() hands out the empty table by then.
    const TensorProcessor& processor = tensor_processor();
    void* handle = nullptr;

    ~Model() {
        if (handle != nullptr) processor.KelHtpModelDestroy(&handle, kPriority);
    }
};

int TensorNetwork::create(std::span<const std::uint8_t> network) {
    return guarded([&] {
        const std::shared_ptr<Model> model = std::make_shared<Model>();
        const int result = call_in_time([model, network] {
            void* handle = nullptr;
            const int code = model->processor.KelHtpModelCreate(&handle, 0, network.data(),
                                                                static_cast<std::int64_t>(network.size()), kPriority);
            if (code == 0) model->handle = handle;
            return code;
        });
        if (result == 0) model_ = model;
        return result;
    });
}

void TensorNetwork::release() {
    // While another network's call hangs, not even this one's end might return: the model stays.
    if (model_.use_count() == 1 && tensor_processor_hangs()) model_->handle = nullptr;
    model_ = nullptr;
}

int TensorNetwork::run(int job, const Tensors& tensors, std::uint16_t* input, std::uint16_t* output) const {
    return guarded([&] {
        // The lambda carries its own descriptors and a share of `tensors`, since a late call may
        // still write after run has returned.
        return call_in_time([model = model_, tensors, job, in = tensor(input), out = tensor(output)]() mutable {
            return model->processor.KelHtpModelExecute(model->handle, &in, 1, &out, 1, job, kPriority);
        });
    });
}

} // namespace nyxe::quietnet
