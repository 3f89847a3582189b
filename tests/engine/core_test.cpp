// The engine's core on nets without any operator: images, allocators, create and release.
#include <gtest/gtest.h>

#include <numeric>

#include "engine/core/memory.h"
#include "engine/core/net.h"
#include "engine/one_layer.h"

namespace nyxe::testing {
namespace {

Model pass_through(const TensorForm& form) {
    NetWriter writer;
    writer.output(writer.input(form));
    return writer.finish();
}

TEST(Core, PassesDataThroughAndCanBeCreatedAgain) {
    const Model model = pass_through({{2, 3, 5, 7, 1}});
    LoadedNet net(model);
    std::vector<float> in(2 * 3 * 5 * 7);
    std::iota(in.begin(), in.end(), 1.f);
    for (int round = 0; round < 100; ++round) {
        ASSERT_EQ(net.create(), kNetOk);
        std::vector<float> out(in.size());
        qubo_set_input_data(net.get(), 0, in.data());
        qubo_set_output_data(net.get(), 0, out.data());
        ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        ASSERT_EQ(out, in);
        ASSERT_EQ(net.release(), kNetOk);
    }
}

} // namespace
} // namespace nyxe::testing
