// The library's networks give on the signal processor what they give on this one.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <fstream>

#include "engine/one_layer.h"
#include "netpack/denoiser_exporter.h"
#include "netpack/soft_light.h"
#include "netrun/quantise.h"
#include "qubo/qubo_test.h"
#include "quietnet/networks.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using engine::testing::LoadedNet;

// Runs a packed network twice, on the processor with NetRun and through the qubo calls with its
// runner type set to the signal processor, and compares the outputs. DspRun changes the model
// image before the net is created, and its destructor releases the net and expects that none is
// left alive. Networks of floats must agree exactly; the quantised one may differ by 1e-6.
Array run_here(const PackedNet& packed, const Array& input) {
    NetRun net(packed);
    net.set_input(0, input);
    net.run();
    return net.output(0);
}

// The input in the net's own type, and the output's four-byte elements.
class DspRun {
public:
    explicit DspRun(const PackedNet& packed) : net_(on_dsp(packed.model)) { EXPECT_EQ(net_.create(), kNetOk); }
    ~DspRun() {
        EXPECT_EQ(net_.release(), kNetOk);
        EXPECT_EQ(platform::live_dsp_nets(), 0);
    }

    // T has to be the type of the net's input, since the bytes go over as they are. The output
    // type has to be four bytes wide, because the buffer holds one float for each element that the
    // first four extents of the shape give.
    template <class T> std::vector<float> run(const std::vector<T>& input, std::uint32_t output_type) {
        qubo_set_input_data(net_.get(), 0, input.data());
        qubo_set_output_data_type(net_.get(), 0, output_type);
        std::uint32_t shape[6] = {};
        net_->runner->get_output_shape(*net_.get(), 0, shape, 6);
        std::vector<float> output(std::size_t{shape[0]} * shape[1] * shape[2] * shape[3]);
        qubo_set_output_data(net_.get(), 0, output.data());
        EXPECT_EQ(qubo_net_run(net_.get(), 0), kNetOk);
        return output;
    }

    LoadedNet& net() { return net_; }

private:
    static Model on_dsp(Model model) {
        // The runner type is written into the image's header, so this has to happen before
        // create() reads the model.
        reinterpret_cast<KelN_Net*>(model.image.data())->runner_type = kRunnerDsp;
        return model;
    }

    LoadedNet net_;
};

// It hands floats over only as words that nobody converts.
void compare(const onnx::ModelProto& model, const Array& input) {
    const PackedNet packed = pack(Graph(model, {}), {});
    // The temporary DspRun ends with this comparison, which releases its net before the next one
    // is created.
    EXPECT_EQ(DspRun(packed).run(input.floats(), kI32), run_here(packed, input).floats());
}

TEST(DspNetworks, DenoiseAsTheProcessorDoes) {
    for (const int index : {11, 12, 40})
        compare(DenoiserExporter(quietnet::network(index), 64).model(), picture(4, 64));
}

TEST(DspNetworks, FindPeopleAsTheProcessorDoes) {
    onnx::ModelProto model;
    std::ifstream in(NETWORKS "/portrait.onnx", std::ios::binary);
    ASSERT_TRUE(model.ParseFromIstream(&in));
    compare(model, picture(3, 320));
}

// The form that signal processors are quickest with: bytes inside, floats for the caller.
TEST(DspNetworks, DenoiseInBytes) {
    const Array input = picture(4, 64);
    const PackedNet floats = pack(Graph(DenoiserExporter(quietnet::network(11), 64).model(), {}), {});
    std::vector<Range> ranges;
    NetRun measured(floats);
    measured.set_input(0, input);
    measured.measure(ranges);
    const PackedNet bytes = quantise(floats, ranges);
    const Array expected = run_here(bytes, input);

    DspRun run(bytes);
    const KelN_RunnerOps& runner = *run.net()->runner;
    const float scale = runner.get_input_scale(*run.net().get(), 0);
    const auto zero = static_cast<std::int32_t>(runner.get_input_zero_point(*run.net().get(), 0));
    std::vector<std::uint8_t> in(input.values.size());
    // The caller quantises here, as run() converts nothing. With scale 0.5 and zero point 10, 3.2
    // becomes 6 + 10 = 16, and -8 becomes -16 + 10 = -6, which is clamped to 0.
    std::transform(input.values.begin(), input.values.end(), in.begin(), [&](double value) {
        return static_cast<std::uint8_t>(std::clamp(std::nearbyint(value / scale) + zero, 0., 255.));
    });
    const std::vector<float> out = run.run(in, kF32);
    ASSERT_EQ(out.size(), expected.values.size());
    for (std::size_t i = 0; i < out.size(); ++i) ASSERT_NEAR(out[i], expected.values[i], 1e-6) << i;
}

} // namespace
} // namespace nyxe::tools
