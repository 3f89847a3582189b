// The denoiser's network gives on the GPU what it gives on the processor, also with pictures smaller than planned.
#include <gtest/gtest.h>

#include <cmath>

#include "engine/denoiser_net.h"
#include "engine/one_layer.h"

namespace nyxe::testing {
namespace {

// A soft light with noise.
std::vector<float> picture(std::uint32_t size) {
    std::vector<float> values(4u * size * size);
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = 0.3f + 0.2f * std::sin(static_cast<float>(i % size) * 0.1f) +
                    static_cast<float>(i * 2654435761u >> 20) / 4096 * 0.1f;
    return values;
}

// Sets the shape before each run, so one net can serve several sizes. The output starts as NAN,
// which makes elements that the run leaves out visible to farthest.
std::vector<float> run(LoadedNet& net, std::uint32_t size) {
    const std::vector<float> in = picture(size);
    std::vector<float> out(in.size(), NAN);
    const std::uint32_t shape[] = {1, 4, size, size, 1};
    qubo_set_input_shape5d(net.get(), 0, shape);
    qubo_set_input_data(net.get(), 0, in.data());
    qubo_set_output_data(net.get(), 0, out.data());
    // EXPECT rather than ASSERT, since gtest's ASSERT returns without a value and this function
    // has one to give.
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    return out;
}

// The largest difference, as a part of the largest value.
double farthest(const std::vector<float>& result, const std::vector<float>& expected) {
    double most = 0, largest = 0;
    for (std::size_t i = 0; i < result.size(); ++i) {
        // Needed because std::max(most, NAN) returns most, which would hide the element.
        if (std::isnan(result[i])) return INFINITY;
        most = std::max(most, std::abs(double{result[i]} - expected[i]));
        largest = std::max(largest, std::abs(double{expected[i]}));
    }
    return most / largest;
}

TEST(GpuNetworks, DenoiseAsTheProcessorDoes) {
    const DenoiserNet denoiser(NETWORKS "/denoiser-11.upna");
    // One processor net, planned for 64, gives both references, so the small picture is also
    // computed there in a net planned for more.
    LoadedNet judge(denoiser.model(64, kRunnerCpu));
    ASSERT_EQ(judge.create(), kNetOk);
    const std::vector<float> large = run(judge, 64), small = run(judge, 48);
    for (const bool images : {false, true})
        for (const bool half : {false, true}) {
            SCOPED_TRACE(std::string(images ? "images" : "buffers") + (half ? ", 16 bits" : ", 32 bits"));
            // Set before the net is created, so that creation and runs see the same choice.
            images ? setenv("NYXE_TENSOR_IMAGES", "1", 1) : unsetenv("NYXE_TENSOR_IMAGES");
            const double near = half ? 2e-3 : 2e-6;
            LoadedNet net(denoiser.model(64, kRunnerOpenCl, half));
            ASSERT_EQ(net.create(), kNetOk);
            EXPECT_LT(farthest(run(net, 64), large), near);
            EXPECT_LT(farthest(run(net, 48), small), near);
            // Back to the full size after the small one: the smaller run must leave nothing behind
            // that changes the larger.
            EXPECT_LT(farthest(run(net, 64), large), near);
        }
    unsetenv("NYXE_TENSOR_IMAGES");
}

} // namespace
} // namespace nyxe::testing
