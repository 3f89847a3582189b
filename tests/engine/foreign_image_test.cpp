// Images of other writers on this processor.
#include "engine/foreign_image.h"

namespace nyxe::engine::testing {
namespace {

// Runs the float net through `ForeignNet::check`, which allows small differences, and then the
// byte net, whose results must match exactly because its arithmetic is all in integers.
TEST(ForeignImage, RunsOnTheProcessor) {
    const ForeignNet foreign;
    LoadedNet net(foreign.for_processor(kRunnerCpu));
    foreign.check(net);

    LoadedNet of_bytes(ForeignBytes::model(kRunnerCpu));
    ASSERT_EQ(of_bytes.create(), kNetOk);
    const std::vector<std::uint8_t> in = ForeignBytes::numbers(126);
    std::vector<std::uint8_t> out(in.size());
    qubo_set_input_data(of_bytes.get(), 0, in.data());
    qubo_set_output_data(of_bytes.get(), 0, out.data());
    ASSERT_EQ(qubo_net_run(of_bytes.get(), 0), kNetOk);
    EXPECT_EQ(out, ForeignBytes::expected());
}

// Two tensors that share their memory: the second is the first in another shape.
template <class T> std::uint32_t reshape_in_place(KelN_OpType type, std::uint32_t channels_last, const Shape& shape) {
    NetWriter writer;
    const std::uint32_t in = writer.input({{1, 2, 4, 8, 1}, type_of<T>()});
    const std::uint32_t from = writer.tensor({.type = type_of<T>()}), to = writer.tensor({.type = type_of<T>()});
    // This layer puts an inner tensor between the net's input and the reshape, so that both sides
    // of the reshape have a start in the plan. The data are positive, so ReLU leaves them as they
    // are.
    writer.layer(KelN_OpType::ReLU, {&in, 1}, {&from, 1});
    const std::uint32_t layer = writer.layer(type, {&from, 1}, {&to, 1});
    // `shape` goes into words 8 to 11. Flatten does not get it and infers its own.
    if (type == KelN_OpType::Reshape) {
        std::copy_n(shape.data(), 4, &writer.parameters<std::uint32_t>(layer) + 8);
        (&writer.parameters<std::uint32_t>(layer))[12] = channels_last;
    }
    writer.output(to);
    Model model = writer.finish();
    KelN_Net& net = header(model);
    const KelN_OffsetList& starts = net.at<KelN_MemPlanner>(net.planner).starts;
    // Blocks are numbered from 1, hence the - 1 below. The change has to come before `LoadedNet`,
    // which copies the image.
    std::uint32_t* start = &net.at<std::uint32_t>(starts.first);
    // The longer one of both has room behind it, or before.
    start[net.at<KelN_Tensor>(from).block - 1] = start[net.at<KelN_Tensor>(to).block - 1];
    LoadedNet loaded(model);
    EXPECT_EQ(loaded.create(), kNetOk);
    std::vector<T> data(64), out(64);
    for (std::size_t i = 0; i < 64; ++i) data[i] = static_cast<T>(i + 1);
    qubo_set_input_data(loaded.get(), 0, data.data());
    qubo_set_output_data(loaded.get(), 0, out.data());
    const std::uint32_t code = qubo_net_run(loaded.get(), 0);
    if (code == kNetOk && channels_last == 0) {
        EXPECT_EQ(out, data);
    } else if (code == kNetOk) {
        // The input has two channels of 32 elements, so with channels last, element 1 is data[32].
        EXPECT_EQ(out[1], data[32]) << "the second channel's first element follows the first one's";
    }
    return code;
}

TEST(ForeignImage, ReshapesInPlaceOnlyWhatStays) {
    using Op = KelN_OpType;
    // Float planes stand in steps of four: `rows` has 64 elements and no gaps, while 64 planes of
    // one element would need 256. Byte rows stand in steps of eight: eight fill theirs, but 16
    // rows of four would need 128 bytes.
    const Shape rows{1, 1, 8, 8, 1}, columns{1, 64, 1, 1, 1}, narrow{1, 1, 16, 4, 1};
    EXPECT_EQ(reshape_in_place<float>(Op::Reshape, 0, rows), kNetOk) << "alike in memory";
    EXPECT_EQ(reshape_in_place<float>(Op::Reshape, 0, columns), kNetUnsupported) << "planes of one element have gaps";
    EXPECT_EQ(reshape_in_place<float>(Op::Flatten, 0, columns), kNetUnsupported);
    EXPECT_EQ(reshape_in_place<std::uint8_t>(Op::Reshape, 0, rows), kNetOk);
    EXPECT_EQ(reshape_in_place<std::uint8_t>(Op::Reshape, 0, narrow), kNetInvalid) << "rows of four have gaps";
    EXPECT_EQ(reshape_in_place<std::uint8_t>(Op::Reshape, 4, columns), kNetOk) << "by way of other memory";
    EXPECT_EQ(reshape_in_place<float>(Op::Reshape, 4, rows), kNetUnsupported);
}

} // namespace
} // namespace nyxe::engine::testing
