// Builds model images in memory, with the engine's own records and allocators. For tools and tests: it throws
// std::runtime_error, and the library for phones does not contain it.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "engine/core/operators.h"
#include "engine/core/runner.h"

namespace nyxe::engine {

using Shape = std::array<std::uint32_t, 5>; // N, C, H, W, D

struct TensorForm {
    Shape shape{1, 1, 1, 1, 1};
    std::uint32_t type = kF32;
    std::uint32_t layout = kPlanar;
    float scale = 1;
    std::int32_t zero_point = 0;
};

struct Model {
    std::vector<std::uint8_t> image;
    std::vector<std::uint8_t> weights;
};

// The engine has no operator for a layer.
struct MissingOperator : std::runtime_error {
    MissingOperator(const std::string& text, std::uint32_t its_layer) : std::runtime_error(text), layer(its_layer) {}
    std::uint32_t layer;
};

// Layers are added in the order in which they run. Tensors and layers are named by their offset in the image.
class NetWriter {
public:
    // With `half`, tensors and weights that are given as floats have 16 bits in the net; its callers keep theirs.
    // `room` is what the image may take while it is built: the default is enough for ten thousand layers.
    explicit NetWriter(std::uint32_t runner = kRunnerCpu, bool half = false, std::uint32_t room = 8 << 20);

    // An input of the net, and the tensor that holds it.
    std::uint32_t input(const TensorForm& form);
    // A tensor between layers. Shape inference gives it its shape.
    std::uint32_t tensor(const TensorForm& form = {});
    std::uint32_t layer(KelN_OpType type, std::span<const std::uint32_t> inputs,
                        std::span<const std::uint32_t> outputs);
    void output(std::uint32_t tensor);

    // Numbers in them are those that the processor reads, also in a net for the GPU.
    template <class Record> Record& parameters(std::uint32_t layer) { return net_->at<Record>(layer); }
    KelN_Tensor& tensor_at(std::uint32_t tensor) { return net_->at<KelN_Tensor>(tensor); }

    // Appends a constant to a layer. `data` are tight elements in the order of the shape.
    std::uint32_t constant(std::uint32_t layer, const TensorForm& form, const void* data);

    // The shapes of a layer's outputs from those of its inputs.
    void infer_shape(std::uint32_t layer);
    std::uint32_t output_of(std::uint32_t layer, std::uint32_t index = 0) const;

    // Gives the layers their environments, plans the memory and hands the blobs over. The writer is then empty.
    Model finish();

private:
    std::uint32_t checked(std::uint32_t offset) const;
    void append(KelN_U32Array& list, std::uint32_t value);
    void set_list(KelN_OffsetList& list, std::span<const std::uint32_t> values);
    std::uint32_t new_tensor(const TensorForm& form);
    void arrange_weights();
    void write_constants();
    void add_shared_scratch();
    void renumber_borders();
    void create_environments();
    void plan_memory();
    void plan_gpu_workspace();
    void plan_scratch(const LayerCall& call);
    std::uint32_t plan_block(std::uint64_t bytes);

    bool half_;
    std::unique_ptr<std::uint8_t[]> arena_;
    KelN_Net* net_;
    std::map<std::uint32_t, std::vector<std::uint8_t>> constants_; // by tensor, until they have their last order
    std::vector<std::uint8_t> weights_;
};

// The name of a layer's operator, for messages.
std::string layer_name(KelN_Net& net, std::uint32_t layer);

} // namespace nyxe::engine
