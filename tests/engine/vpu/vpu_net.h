// A net on the VPU's stand-in, with all that it needs in memory that the VPU sees.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <memory>
#include <vector>

#include "engine/engine.h"
#include "engine/vpu/ion_buffers.h"
#include "engine/writer/net_writer.h"
#include "ion/ion_test.h"
#include "vpu/vpu_test.h"

namespace nyxe::engine::testing {

struct IonFree {
    void operator()(std::uint8_t* buffer) const { KelN_Vpu_IonFree(buffer); }
};
using SharedMemory = std::unique_ptr<std::uint8_t, IonFree>;

inline SharedMemory shared(std::size_t size, const void* data = nullptr) {
    SharedMemory made(static_cast<std::uint8_t*>(KelN_Vpu_IonAlloc(static_cast<std::uint32_t>(size))));
    if (made != nullptr && data != nullptr) std::memcpy(made.get(), data, size);
    return made;
}

// The stand-in runs the processor's models, once they are marked as the VPU's.
inline Model for_vpu(Model model) {
    reinterpret_cast<KelN_Net*>(model.image.data())->runner_type = kRunnerVpu;
    return model;
}

class VpuNet {
public:
    // From a model that for_vpu() marked.
    explicit VpuNet(const Model& model)
        : image_(shared(model.image.size(), model.image.data())),
          weights_(shared(model.weights.size(), model.weights.data())),
          workspace_(shared(qubo_query_model(model.image.data(), kWorkspaceSize))) {
        if (image_ == nullptr || weights_ == nullptr || workspace_ == nullptr) return;
        result =
            qubo_create_net(&net_, image_.get(), KelN_Vpu_IonSize(image_.get()), weights_.get(),
                            KelN_Vpu_IonSize(weights_.get()), workspace_.get(), KelN_Vpu_IonSize(workspace_.get()));
        EXPECT_EQ(net_ != nullptr, result == kNetOk);
    }
    ~VpuNet() {
        if (net_ != nullptr) {
            EXPECT_EQ(qubo_net_destroy(net_), kNetOk);
        }
    }
    VpuNet(const VpuNet&) = delete;

    KelN_Net* get() const { return net_; }

    // For nets of one input. `outputs` have the sizes that they should.
    void run(const Shape& shape, const std::vector<float>& input, std::vector<std::vector<float>>& outputs) {
        const SharedMemory from = shared(input.size() * sizeof(float), input.data());
        std::vector<SharedMemory> to;
        for (const std::vector<float>& output : outputs) to.push_back(shared(output.size() * sizeof(float)));
        qubo_set_input_shape5d(net_, 0, shape.data());
        qubo_set_input_data(net_, 0, from.get());
        for (std::uint32_t i = 0; i < to.size(); ++i) qubo_set_output_data(net_, i, to[i].get());
        result = qubo_net_run(net_, 0);
        for (std::size_t i = 0; i < to.size() && result == kNetOk; ++i)
            std::memcpy(outputs[i].data(), to[i].get(), outputs[i].size() * sizeof(float));
    }

    std::uint32_t result = kNetTooSmall; // of the last step

private:
    SharedMemory image_, weights_, workspace_;
    KelN_Net* net_ = nullptr;
};

class VpuTest : public ::testing::Test {
protected:
    // Where the libraries are looked for when the phone's folder for them has none.
    void SetUp() override { std::filesystem::current_path(VPU_LIBRARIES); }
    void TearDown() override { expect_nothing_left("at the end"); }

    static void expect_nothing_left(const std::string& when) {
        EXPECT_EQ(platform::live_vpu_objects(), 0) << when;
        EXPECT_EQ(platform::live_ion_blocks(), 0) << when;
        EXPECT_EQ(platform::live_ion_mappings(), 0) << when;
    }
};

} // namespace nyxe::engine::testing
