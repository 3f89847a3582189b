// The library's networks give on the VPU what they give on the processor, the denoiser's also with pictures smaller
// than planned.
#include "engine/vpu/vpu_net.h"

#include <fstream>

#include "netpack/denoiser_exporter.h"
#include "netpack/soft_light.h"
#include "netrun/net_run.h"
#include "quietnet/networks.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using engine::testing::VpuNet;
using engine::testing::VpuTest;

void compare(const onnx::ModelProto& model, const std::vector<Array>& pictures) {
    const PackedNet packed = pack(Graph(model, {}), {});
    NetRun judge(packed);
    // Both sides run the same packed net, so a difference can only come from the running, not from
    // the packing.
    VpuNet net(testing::for_vpu(packed.model));
    ASSERT_EQ(net.result, kNetOk);
    for (const Array& input : pictures) {
        judge.set_input(0, input);
        judge.run();
        std::vector<std::vector<float>> expected, outputs;
        for (std::size_t i = 0; i < packed.outputs.size(); ++i) {
            expected.push_back(judge.output(i).floats());
            // The VPU's outputs get their sizes from the processor's results, so the judge has to
            // run first.
            outputs.emplace_back(expected.back().size());
        }
        net.run(form_of(input.dims).shape, input.floats(), outputs);
        ASSERT_EQ(net.result, kNetOk);
        // No tolerance: each element must be equal.
        EXPECT_TRUE(outputs == expected);
    }
}

TEST_F(VpuTest, DenoisesAsTheProcessorDoes) {
    // Planned for a side of 64, then given 48, then 64 again: one net serves all three pictures,
    // so the last also shows that the smaller one left nothing behind that disturbs a full one.
    compare(DenoiserExporter(quietnet::network(11), 64).model(), {picture(4, 64), picture(4, 48), picture(4, 64)});
}

TEST_F(VpuTest, FindsPeopleAsTheProcessorDoes) {
    onnx::ModelProto model;
    std::ifstream in(NETWORKS "/portrait.onnx", std::ios::binary);
    ASSERT_TRUE(model.ParseFromIstream(&in));
    compare(model, {picture(3, 320)});
}

} // namespace
} // namespace nyxe::tools
