// Runs a single layer of the engine, as its own small net.
//
//   OneLayer relu(KelN_OpType::ReLU);
//   relu.input(Values<float>{{1, 3, 5, 7}, numbers});
//   relu.parameters<KelN_ReLULayer>().slope = 0.1f;
//   const auto out = relu.run();           // one float output, unless `outputs` names others
//   out.shape, out.data
//
// Elements stand tightly in the order of the shape: N, C, H, W, D, where D counts only in five dimensions and then lies
// before H. The net is created, run twice, released, created again and run: all runs must agree.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/engine.h"
#include "engine/writer/net_writer.h"

namespace nyxe::engine::testing {

template <class T> constexpr std::uint32_t type_of() {
    if constexpr (std::is_same_v<T, float>) return kF32;
    if constexpr (std::is_same_v<T, std::uint8_t>) return kU8;
    if constexpr (std::is_same_v<T, std::uint16_t>) return kU16;
    if constexpr (std::is_same_v<T, std::int32_t>) return kI32;
}

inline std::size_t count(const Shape& shape) {
    std::size_t all = 1;
    for (const std::uint32_t extent : shape) all *= extent;
    return all;
}

inline Shape full(std::initializer_list<std::uint32_t> extents) {
    Shape shape{1, 1, 1, 1, 1};
    std::copy(extents.begin(), extents.end(), shape.begin());
    return shape;
}

template <class T> struct Values {
    Shape shape{1, 1, 1, 1, 1};
    std::vector<T> data;

    Values() = default;
    Values(std::initializer_list<std::uint32_t> extents, std::vector<T> values)
        : shape(full(extents)), data(std::move(values)) {}
    // Filled by a function of the element's number.
    template <class Fill>
    requires std::is_invocable_v<Fill, std::size_t> Values(std::initializer_list<std::uint32_t> extents, Fill fill)
        : shape(full(extents)), data(count(shape)) {
        for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<T>(fill(i));
    }
};

inline KelN_Net& header(Model& model) { return *reinterpret_cast<KelN_Net*>(model.image.data()); }

// Copies of a model in memory of exactly its size, so that the address sanitizer sees every step outside.
class LoadedNet {
public:
    explicit LoadedNet(const Model& model)
        : image_(copy(model.image)), weights_(copy(model.weights)), image_size_(model.image.size()),
          weights_size_(model.weights.size()), workspace_size_(qubo_query_model(model.image.data(), kWorkspaceSize)),
          // The signal processor has its own.
          workspace_(qubo_query_model(model.image.data(), kRunnerType) != kRunnerDsp ? block(workspace_size_)
                                                                                     : nullptr) {}
    ~LoadedNet() { release(); }
    LoadedNet(const LoadedNet&) = delete;

    std::uint32_t create() {
        return qubo_create_net(&net_, image_.get(), static_cast<std::uint32_t>(image_size_), weights_.get(),
                               static_cast<std::uint32_t>(weights_size_), workspace_.get(), workspace_size_);
    }
    std::uint32_t release() {
        KelN_Net* net = std::exchange(net_, nullptr);
        return net != nullptr ? qubo_net_destroy(net) : std::uint32_t{kNetOk};
    }
    KelN_Net* operator->() const { return net_; }
    KelN_Net* get() const { return net_; }

private:
    struct Free {
        void operator()(std::uint8_t* bytes) const { std::free(bytes); }
    };
    using Block = std::unique_ptr<std::uint8_t, Free>;

    // A caller's memory holds anything; damaged images ask for gigabytes of it.
    static Block block(std::size_t size) {
        Block made(static_cast<std::uint8_t*>(std::malloc(size + (size == 0))));
        std::memset(made.get(), 0xCD, std::min<std::size_t>(size, 1 << 20));
        return made;
    }
    static Block copy(const std::vector<std::uint8_t>& bytes) {
        Block made = block(bytes.size());
        std::memcpy(made.get(), bytes.data(), bytes.size());
        return made;
    }

    Block image_, weights_;
    std::size_t image_size_, weights_size_;
    std::uint32_t workspace_size_;
    Block workspace_;
    KelN_Net* net_ = nullptr;
};

class OneLayer {
public:
    // The forms of the outputs say their types, scales and zero points; their shapes are inferred.
    explicit OneLayer(KelN_OpType type, std::vector<TensorForm> outputs = {TensorForm{}})
        : type_(type), outputs_(std::move(outputs)) {}

    template <class T> OneLayer& input(const Values<T>& values, TensorForm form = {}) {
        return keep(inputs_, values, form);
    }
    // Weights, bias and so on, in the layer's order.
    template <class T> OneLayer& constant(const Values<T>& values, TensorForm form = {}) {
        return keep(constants_, values, form);
    }
    // The layer's parameters; they start as its class's defaults.
    template <class Record> Record& parameters() {
        if (parameters_.empty()) {
            NetWriter defaults;
            const std::uint32_t layer = defaults.layer(type_, {}, {});
            const auto* bytes = reinterpret_cast<const std::uint8_t*>(&defaults.parameters<KelN_Layer>(layer));
            parameters_.assign(bytes, bytes + find_layer_class(type_)->object_size);
            parameters_.resize(parameters_.size() + 8);
        }
        return *reinterpret_cast<Record*>(parameters_.data());
    }

    // Where the layer runs; with `half`, its tensors have 16 bits.
    OneLayer& on(std::uint32_t runner, bool half = false) {
        runner_ = runner;
        half_ = half;
        return *this;
    }

    // On the GPU, another environment than the writer's choice. Its record is as large as that one's.
    OneLayer& by(std::uint32_t environment) {
        environment_ = environment;
        return *this;
    }

    // The same, and what else another writer would do to the image.
    OneLayer& written(std::function<Model(Model)> by_another) {
        writer_ = std::move(by_another);
        return *this;
    }

    // The code of the create, shape inference or run that failed. Throws when the writer refuses the layer.
    std::uint32_t run_code() {
        std::vector<std::vector<std::uint8_t>> results;
        const Model model = build();
        LoadedNet net(model);
        const std::uint32_t created = net.create();
        return created != kNetOk ? created : run_once(net, results);
    }

    // Output `index`, after all runs.
    template <class T = float> Values<T> run(std::uint32_t index = 0) {
        std::vector<std::vector<std::uint8_t>> first;
        std::vector<std::vector<std::uint8_t>> again;
        const Model model = build();
        LoadedNet net(model);
        EXPECT_EQ(net.create(), kNetOk);
        Values<T> result;
        if (net.get() == nullptr) return result;
        EXPECT_EQ(run_once(net, first), kNetOk);
        EXPECT_EQ(run_once(net, again), kNetOk);
        EXPECT_TRUE(first == again) << "a second run differs";
        if (runner_ == kRunnerCpu) { // others take their time to create, and have tests of their own for that
            EXPECT_EQ(net.release(), kNetOk);
            EXPECT_EQ(net.create(), kNetOk);
            EXPECT_EQ(run_once(net, again), kNetOk);
            EXPECT_TRUE(first == again) << "a net created again differs";
        }
        const KelN_IOLayer& io = output_layer(net, index);
        std::copy_n(io.shape, 5, result.shape.begin());
        EXPECT_EQ(io.type, type_of<T>()) << "the output has another type";
        result.data.resize(count(result.shape));
        if (first[index].size() == result.data.size() * sizeof(T))
            std::memcpy(result.data.data(), first[index].data(), first[index].size());
        return result;
    }

private:
    struct Operand {
        TensorForm form;
        std::vector<std::uint8_t> bytes;
    };

    template <class T> OneLayer& keep(std::vector<Operand>& list, const Values<T>& values, TensorForm form) {
        form.shape = values.shape;
        form.type = type_of<T>();
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(values.data.data());
        list.push_back({form, {bytes, bytes + values.data.size() * sizeof(T)}});
        return *this;
    }

    Model build() {
        NetWriter writer(runner_, half_);
        std::vector<std::uint32_t> inputs;
        std::vector<std::uint32_t> outputs;
        for (const Operand& operand : inputs_) inputs.push_back(writer.input(operand.form));
        for (const TensorForm& form : outputs_) outputs.push_back(writer.tensor(form));
        const std::uint32_t layer = writer.layer(type_, inputs, outputs);
        if (!parameters_.empty())
            std::memcpy(&writer.parameters<std::uint8_t>(layer) + sizeof(KelN_Layer),
                        parameters_.data() + sizeof(KelN_Layer),
                        find_layer_class(type_)->object_size - sizeof(KelN_Layer));
        for (const Operand& operand : constants_) writer.constant(layer, operand.form, operand.bytes.data());
        for (const std::uint32_t output : outputs) writer.output(output);
        Model model = writer.finish();
        if (environment_ != 0 && runner_ == kRunnerOpenCl) {
            KelN_Net& net = header(model);
            net.at<std::uint32_t>(net.at<KelN_Layer>(net.element(net.middle, 0)).environment) = kIdBit | environment_;
        }
        if (writer_ && runner_ == kRunnerOpenCl) model = writer_(std::move(model));
        return model;
    }

    static const KelN_IOLayer& output_layer(LoadedNet& net, std::uint32_t index) {
        return net->at<KelN_IOLayer>(net->element(net->outputs, index));
    }

    std::uint32_t run_once(LoadedNet& net, std::vector<std::vector<std::uint8_t>>& results) {
        for (std::uint32_t i = 0; i < inputs_.size(); ++i) qubo_set_input_data(net.get(), i, inputs_[i].bytes.data());
        results.assign(outputs_.size(), {});
        for (std::uint32_t i = 0; i < outputs_.size(); ++i) {
            const KelN_IOLayer& io = output_layer(net, i);
            Shape shape;
            std::copy_n(io.shape, 5, shape.begin());
            results[i].assign(count(shape) * element_size(io.type), 0xCD);
            qubo_set_output_data(net.get(), i, results[i].data());
        }
        return qubo_net_run(net.get(), 0);
    }

    KelN_OpType type_;
    std::uint32_t runner_ = kRunnerCpu;
    bool half_ = false;
    std::uint32_t environment_ = 0;
    std::function<Model(Model)> writer_;
    std::vector<TensorForm> outputs_;
    std::vector<Operand> inputs_, constants_;
    std::vector<std::uint8_t> parameters_;
};

} // namespace nyxe::engine::testing
