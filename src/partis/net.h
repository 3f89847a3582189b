// One network of a model on the neural engine.
#pragma once

#include "base/buffer.h"
#include "engine/owned_net.h"
#include "partis/model.h"

namespace nyxe::partis {

class PARTIS_Net {
public:
    PARTIS_Net(PARTIS_NetDesc description, void* memory_manager)
        : description_(std::move(description)), memory_manager_(memory_manager) {}
    PARTIS_Net(const PARTIS_Net&) = delete;
    ~PARTIS_Net() { Release(); }

    const std::vector<PARTIS_TensorDesc>& inputs() const { return description_.inputs; }
    const std::vector<PARTIS_TensorDesc>& outputs() const { return description_.outputs; }

    // 0, a code of the engine, or that of a file: -1 cannot be opened, -3 cannot be read.
    std::int32_t Load();

    // One buffer of interleaved bytes for each input, one of channel planes for each output.
    std::int32_t Run(std::span<const std::uint8_t* const> inputs, std::span<float* const> outputs);

    std::int32_t Release();

private:
    // Where a part of the network lies: in memory, or in a file with a name.
    struct Part {
        std::span<const std::uint8_t> memory;
        const char* file = nullptr;
    };
    std::int32_t Copy(const Part& part, std::uint32_t size, Buffer<std::uint8_t>& copy) const;
    std::int32_t Create(const Part& model, const Part& weights);
    std::int32_t CreateOnProcessor();
    std::int32_t RunOnce(std::span<const std::uint8_t* const> inputs, std::span<float* const> outputs);

    PARTIS_NetDesc description_;
    void* memory_manager_;
    OwnedNet net_;
    bool onGpu_ = false;
};

} // namespace nyxe::partis
