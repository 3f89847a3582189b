// A net with the memory that it lives in: copies of its model image and its weights, and a workspace.
#pragma once

#include <cstdint>
#include <span>

#include "base/buffer.h"
#include "engine/engine.h"

namespace nyxe {

class OwnedNet {
public:
    using Memory = Buffer<std::uint8_t>;

    OwnedNet() = default;
    OwnedNet(const OwnedNet&) = delete;
    OwnedNet& operator=(const OwnedNet&) = delete;
    ~OwnedNet() { release(); }

    // Results are the engine's.
    std::uint32_t create(Memory model, Memory weights, Memory workspace);
    // Makes the copies, on the heap.
    std::uint32_t create(std::span<const std::uint8_t> model, std::span<const std::uint8_t> weights);
    std::uint32_t release();

    explicit operator bool() const { return net_ != nullptr; }
    KelN_Net* get() const { return net_; }

private:
    Memory model_, weights_, workspace_;
    KelN_Net* net_ = nullptr;
};

} // namespace nyxe
