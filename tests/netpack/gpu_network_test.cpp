// The library's networks give on the GPU what they give on the processor, the denoiser's also with pictures smaller
// than planned.
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>

#include "netpack/denoiser_exporter.h"
#include "netpack/soft_light.h"
#include "netrun/net_run.h"
#include "quietnet/networks.h"

namespace nyxe::tools {

using namespace engine;

namespace {

std::vector<double> run(NetRun& net, const Array& input) {
    net.set_input(0, input);
    net.run();
    return net.output(0).values;
}

// The largest difference, as a part of the largest value.
double farthest(const std::vector<double>& result, const std::vector<double>& expected) {
    if (result.size() != expected.size()) return INFINITY;
    double most = 0, largest = 0;
    for (std::size_t i = 0; i < result.size(); ++i) {
        if (std::isnan(result[i])) return INFINITY;
        most = std::max(most, std::abs(result[i] - expected[i]));
        largest = std::max(largest, std::abs(expected[i]));
    }
    return most / largest;
}

// The first picture has the size that the net was planned for.
void compare(const onnx::ModelProto& model, const std::vector<Array>& pictures) {
    const Graph graph(model, {});
    const PackedNet packed = pack(graph, {});
    NetRun judge(packed);
    std::vector<std::vector<double>> expected;
    for (const Array& each : pictures) expected.push_back(run(judge, each));
    for (const bool images : {false, true})
        for (const bool half : {false, true}) {
            SCOPED_TRACE(std::string(images ? "images" : "buffers") + (half ? ", 16 bits" : ", 32 bits"));
            images ? setenv("NYXE_TENSOR_IMAGES", "1", 1) : unsetenv("NYXE_TENSOR_IMAGES");
            const double near = half ? 5e-3 : 1e-5;
            const PackedNet on_gpu = pack(graph, {.runner = kRunnerOpenCl, .half = half});
            NetRun net(on_gpu);
            for (std::size_t i = 0; i < pictures.size(); ++i)
                EXPECT_LT(farthest(run(net, pictures[i]), expected[i]), near) << i;
        }
    unsetenv("NYXE_TENSOR_IMAGES");
}

TEST(GpuNetworks, DenoiseAsTheProcessorDoes) {
    compare(DenoiserExporter(quietnet::network(11), 64).model(), {picture(4, 64), picture(4, 48), picture(4, 64)});
}

TEST(GpuNetworks, FindPeopleAsTheProcessorDoes) {
    onnx::ModelProto model;
    std::ifstream in(NETWORKS "/portrait.onnx", std::ios::binary);
    ASSERT_TRUE(model.ParseFromIstream(&in));
    compare(model, {picture(3, 320)}); // takes no other size
}

} // namespace
} // namespace nyxe::tools
