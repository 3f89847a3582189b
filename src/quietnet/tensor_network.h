// The network on the tensor processor. Its runtime is another maker's, and its processor restarts now and then: every
// call fails from then on, until the network is made anew. Or a call doesn't return.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/buffer.h"

namespace nyxe::quietnet {

class TensorNetwork {
public:
    static constexpr int kJobs = 3; // tiles that the runtime takes at once

    TensorNetwork() = default;
    TensorNetwork(const TensorNetwork&) = delete;
    TensorNetwork& operator=(const TensorNetwork&) = delete;
    ~TensorNetwork() { release(); }

    // 0, or why the processor does not take the network.
    int create(std::span<const std::uint8_t> network);
    void release();
    explicit operator bool() const { return model_ != nullptr; }

    using Tensors = std::shared_ptr<const Buffer<std::uint16_t>>;

    // Puts a tile through the network, for one caller at a time in each job. 0, or a code of the runtime. `input` and
    // `output` lie in `tensors`. These and the model stay as long as the runtime may use them, which can be after this
    // has returned.
    int run(int job, const Tensors& tensors, std::uint16_t* input, std::uint16_t* output) const;

private:
    struct Model;

    std::shared_ptr<Model> model_;
};

} // namespace nyxe::quietnet
