// The connection to the signal processor, and what goes over it.
#include "engine/dsp/dsp_net.h"

#include <thread>

#include "engine/dsp/rpc.h"

namespace nyxe::engine::testing {
namespace {

// Another process, because the connection is made once.
void connect_from_two_threads() {
    // Two failed attempts come first: a failure must be reported each time and must not be
    // remembered as the outcome of connecting.
    for (int i = 0; i < 2; ++i) {
        platform::remote_fault().arm(1);
        if (KelN_DspRpc_SetU32(1, 0) != kNetNoDsp) std::exit(1);
    }
    // Each thread counts itself and waits for the other, so that both enter Init at nearly the
    // same moment.
    std::atomic<int> ready{0};
    std::uint32_t results[2];
    const auto call = [&](std::uint32_t& result) {
        ++ready;
        while (ready < 2) std::this_thread::yield();
        result = KelN_DspRpc_Init(1, 2, 3);
    };
    std::thread other(call, std::ref(results[0]));
    call(results[1]);
    other.join();
    // Code 1 means that a failed attempt gave the wrong result, 2 that the race did. One live
    // handle shows that the two threads share a connection.
    std::exit(results[0] == kNetOk && results[1] == kNetOk && platform::live_remote_handles() == 1 ? 0 : 2);
}

TEST(DspRpc, ConnectsOnceAndTriesAgainAfterAFailure) {
    // This style starts the test program afresh for the child, so it does not inherit a connection
    // made by an earlier test.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Repeated because a race may not show itself in a single run.
    for (int i = 0; i < 5; ++i) EXPECT_EXIT(connect_from_two_threads(), ::testing::ExitedWithCode(0), "");
}

TEST(DspRpc, SendsNetsWithTheSmallestMethodThatFits) {
    struct Case {
        std::uint32_t inputs, outputs, call;
        std::size_t slots;
    };
    const TensorForm form{{1, 1, 3, 4, 1}};
    const std::vector<float> in(12, 1.f);
    // The larger of the two counts decides: 1 and 2 need the method with four slots each way, 5
    // and 1 the one with eight. Nine fit none, and then no call is expected.
    for (const Case& each : {Case{1, 1, 0x02030200, 1}, Case{1, 2, 0x03060500, 4}, Case{5, 1, 0x040a0900, 8},
                             Case{1, 9, 0, 0}, Case{9, 1, 0, 0}}) {
        SCOPED_TRACE(each.call);
        LoadedNet net(for_dsp(positive_parts(form, each.inputs, each.outputs)));
        ASSERT_EQ(net.create(), kNetOk);
        std::vector<std::vector<float>> out(each.outputs, std::vector<float>(12));
        for (std::uint32_t i = 0; i < each.inputs; ++i) qubo_set_input_data(net.get(), i, in.data());
        for (std::uint32_t i = 0; i < each.outputs; ++i) {
            // The net's outputs are floats, yet the values must arrive unchanged with this type
            // set.
            qubo_set_output_data_type(net.get(), i, kI32);
            qubo_set_output_data(net.get(), i, out[i].data());
        }
        std::uint32_t seen = 0;
        platform::watch_remote_calls([&](std::uint32_t call, RemoteBuffer* buffers) {
            seen = call;
            EXPECT_EQ(buffers[1].bytes, (each.inputs + each.outputs) * 64);
            const std::uint32_t* lengths = static_cast<const std::uint32_t*>(buffers[0].data) + 3;
            // Three words, a length for each slot and one more word: with four slots, 4 * (3 + 8 +
            // 1) = 48 bytes.
            EXPECT_EQ(buffers[0].bytes, 4 * (3 + 2 * each.slots + 1));
            for (std::size_t i = 0; i < 2 * each.slots; ++i) {
                const bool used = i < each.slots ? i < each.inputs : i - each.slots < each.outputs;
                // With four slots the inputs are buffers 2 to 5, the status is 6 and the first
                // output is 7. Slots without a tensor are still passed, as null with length 0.
                const RemoteBuffer& buffer = buffers[2 + i + (i >= each.slots)]; // behind the status
                EXPECT_EQ(buffer.data != nullptr, used) << i;
                EXPECT_EQ(buffer.bytes, used ? 48u : 0u) << i;
                EXPECT_EQ(lengths[i], buffer.bytes) << i;
            }
        });
        EXPECT_EQ(qubo_net_run(net.get(), 0), each.call != 0 ? std::uint32_t{kNetOk} : std::uint32_t{kNetUnsupported});
        // The watcher refers to locals of this round, so it has to go before they do.
        platform::watch_remote_calls({});
        EXPECT_EQ(seen, each.call);
        if (each.call != 0) {
            EXPECT_EQ(out.back(), in);
        }
    }
    EXPECT_EQ(platform::live_dsp_nets(), 0);
}

} // namespace
} // namespace nyxe::engine::testing
