// The network on the neural engine, for tiles that come from the host's memory and go back to it.
#pragma once

#include <cstdint>
#include <span>

#include "base/buffer.h"
#include "engine/owned_net.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {

class EngineTiles {
public:
    // 0, or a code of the engine. `network` is the blob that has the weights.
    int create(std::span<const std::uint8_t> model, std::span<const std::uint8_t> network);
    void release() { net_.release(); }

    explicit operator bool() const { return static_cast<bool>(net_); }
    KelN_Net* net() const { return net_.get(); }

    // Both tiles are interleaved, kTileSide cells each way. The network sees the window alone.
    int run(const TileAxis::Window& rows, const TileAxis::Window& columns, const std::uint16_t* input,
            std::uint16_t* output);

private:
    OwnedNet net_;
    Buffer<float> planes_; // those that go in, then those that come out
};

} // namespace nyxe::quietnet
