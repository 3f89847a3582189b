// The network that finds people goes to the GPU first, and to the processor when that fails.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "opencl_probe.h"
#include "partis/net.h"
#include "partis/partis.h"

namespace nyxe::partis {
namespace {

class GpuNet : public ::testing::Test {
protected:
    GpuNet()
        : description(PARTIS_FindModel(kPartisPortraitModel).netDescs.at(0)), picture(description.inputs[0].size()) {
        for (std::size_t i = 0; i < picture.size(); ++i)
            picture[i] = static_cast<std::uint8_t>(120 + 100 * std::sin(static_cast<double>(i) * 0.001));
        PARTIS_NetDesc processor = description;
        processor.gpuModel = {};
        PARTIS_Net net(processor, nullptr);
        EXPECT_EQ(net.Load(), 0);
        expected = run(net);
        EXPECT_EQ(opencl_probe::objects(), 0);
    }

    std::vector<float> run(PARTIS_Net& net) const {
        std::vector<float> scores(description.outputs[0].size());
        const std::uint8_t* in = picture.data();
        float* out = scores.data();
        EXPECT_EQ(net.Run({&in, 1}, {&out, 1}), 0);
        return scores;
    }

    PARTIS_NetDesc description;
    std::vector<std::uint8_t> picture;
    std::vector<float> expected;
};

TEST_F(GpuNet, ScoresAsTheProcessorDoes) {
    PARTIS_Net net(description, nullptr);
    ASSERT_EQ(net.Load(), 0);
    EXPECT_GT(opencl_probe::objects(), 0);
    const std::vector<float> scores = run(net);
    const auto [low, high] = std::minmax_element(expected.begin(), expected.end());
    for (std::size_t i = 0; i < scores.size(); ++i) ASSERT_NEAR(scores[i], expected[i], 5e-3f * (*high - *low));
    net.Release();
    EXPECT_EQ(opencl_probe::objects(), 0);
}

TEST_F(GpuNet, GivesWayToTheProcessorWheneverTheGpuFails) {
    PARTIS_Net net(description, nullptr);
    opencl_probe::fail_call(0);
    ASSERT_EQ(net.Load(), 0);
    const int loading = opencl_probe::calls();
    run(net);
    const int all = opencl_probe::calls();
    net.Release();
    for (const int call : {1, loading / 2, loading + 1, (loading + all) / 2, all - 1}) {
        SCOPED_TRACE(call);
        opencl_probe::fail_call(call);
        ASSERT_EQ(net.Load(), 0);
        EXPECT_EQ(run(net), expected);
        EXPECT_EQ(opencl_probe::objects(), 0);
        net.Release();
    }
    opencl_probe::fail_call(0);
}

TEST_F(GpuNet, RefusesPartsOfAnotherNetwork) {
    description.gpuModel = {};
    for (std::span<const std::uint8_t>* part : {&description.model, &description.weights}) {
        const std::span<const std::uint8_t> whole = *part;
        *part = whole.first(whole.size() - 1);
        EXPECT_EQ(PARTIS_Net(description, nullptr).Load(), KEL_NYXE_ERR_INVALID_PARAM);
        *part = whole;
    }
}

} // namespace
} // namespace nyxe::partis
