// Runs a packed net on the engine with data from outside.
#pragma once

#include "base/buffer.h"
#include "engine/engine.h"
#include "netpack/packer.h"

namespace nyxe::tools {

// What a tensor held, from the lowest to the highest.
struct Range {
    float low = 0, high = 0;
};

// All in the shapes and types that the ONNX file gave. Throws std::runtime_error.
class NetRun {
public:
    explicit NetRun(const PackedNet& net);
    ~NetRun();
    NetRun(const NetRun&) = delete;

    // An input may have another shape than the file says, no larger: the net then takes that.
    void set_input(std::size_t index, const Array& array);
    // Returns how long the net ran, in milliseconds.
    double run();
    Array output(std::size_t index) const;

    // Runs the net layer by layer and widens the range of every tensor, in the order of the image, to what it holds.
    void measure(std::vector<Range>& ranges);

    std::size_t memory() const; // bytes of image, weights and workspace

private:
    void prepare_outputs();
    const engine::KelN_IOLayer& input_layer(std::size_t index) const;
    const engine::KelN_Tensor& input_tensor(std::size_t index) const;
    const engine::KelN_Tensor& output_tensor(std::size_t index) const;

    struct Buffer {
        std::vector<std::uint8_t> bytes;
        std::uint32_t type;
    };

    const PackedNet& packed_;
    std::vector<std::uint8_t> image_, weights_;
    nyxe::Buffer<std::uint8_t> workspace_;
    std::vector<Buffer> inputs_, outputs_;
    engine::KelN_Net* net_ = nullptr;
};

} // namespace nyxe::tools
