// Every operator that both have gives on the GPU what it gives on the processor, with the parameters that its layer has
// by default. What a new one lacks on the GPU is named here.
#include "engine/every_operator.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/one_layer.h"

namespace nyxe::engine::testing {
namespace {

struct Result {
    std::uint32_t code;
    std::vector<float> values;
};

Result run(const Model& model) {
    LoadedNet net(model);
    // Returning here keeps the code below from touching a net that was not created.
    if (const std::uint32_t code = net.create(); code != kNetOk) return {code, {}};
    // The net is given raw pointers into these buffers, so they have to live until qubo_net_run
    // returns.
    std::vector<std::vector<float>> inputs(net->inputs.count);
    for (std::uint32_t i = 0; i < net->inputs.count; ++i) {
        inputs[i].resize(1 << 12);
        // The values depend only on k and i, so the GPU and processor runs see the same data. The
        // first input lies between -1 and 1, with k = 1 giving 1416 / 1000 - 1 = 0.416, and each
        // further input is raised by 0.001.
        for (std::size_t k = 0; k < inputs[i].size(); ++k)
            inputs[i][k] = static_cast<float>((k * 2654435761u >> 7) % 2001 + i) / 1000 - 1;
        qubo_set_input_data(net.get(), i, inputs[i].data());
    }
    const KelN_IOLayer& io = net->at<KelN_IOLayer>(net->element(net->outputs, 0));
    Shape shape;
    std::copy_n(io.shape, 5, shape.begin());
    Result result{kNetOk, std::vector<float>(count(shape))};
    qubo_set_output_data(net.get(), 0, result.values.data());
    result.code = qubo_net_run(net.get(), 0);
    return result;
}

TEST(GpuOperators, AreAllThere) {
    for (const KelN_LayerClass& layer : all_layer_classes()) {
        if (layer.environments.gpu == 0 || layer.type == KelN_OpType::Input || layer.type == KelN_OpType::Output)
            continue;
        SCOPED_TRACE(layer.name);
        bool ran = false;
        // Tries one to three inputs, each with 4 and then 1 channels, until a combination runs on
        // the GPU; those that yield no model are passed over.
        for (std::uint32_t inputs = 1; inputs <= 3 && !ran; ++inputs)
            for (const std::uint32_t channels : {4, 1}) {
                const auto there = one_layer_model(layer.type, inputs, channels, kF32, kPlanar, kRunnerOpenCl);
                if (!there || ran) continue;
                const Result gpu = run(*there);
                ran = gpu.code == kNetOk;
                EXPECT_NE(gpu.code, kNetNoRunner) << "its program is missing in data/kernels/engine";
                EXPECT_NE(gpu.code, kNetNotLoaded) << "its kernel is missing in data/kernels/engine";
                const auto here = one_layer_model(layer.type, inputs, channels, kF32, kPlanar);
                const Result cpu = here ? run(*here) : Result{kNetUnsupported, {}};
                if (!ran || cpu.code != kNetOk) continue;
                ASSERT_EQ(gpu.values.size(), cpu.values.size());
                // The tolerance is absolute up to a magnitude of 1 and relative above it: 0.0001
                // for 0.5, 0.025 for 250.
                for (std::size_t i = 0; i < cpu.values.size(); ++i)
                    ASSERT_NEAR(gpu.values[i], cpu.values[i], 1e-4 * std::max(1.f, std::abs(cpu.values[i]))) << i;
            }
    }
}

} // namespace
} // namespace nyxe::engine::testing
