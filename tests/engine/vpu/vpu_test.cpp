// The VPU runner and its memory: failures of the phone's libraries, what the VPU cannot see, and the caches.
#include "engine/vpu/vpu_net.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "android/android_test.h"
#include "engine/core/runner.h"
#include "engine/foreign_image.h"
#include "engine/one_layer.h"
#include "engine/vpu/libraries.h"
#include "ion_mtk/ion_mtk_test.h"

namespace nyxe::engine::testing {
namespace {

// Batch 1, 2 channels of 6 by 5 values: 60 floats, the number that wave() gives.
constexpr Shape kShape{1, 2, 6, 5, 1};

// Every input without its negative values.
Model positive_parts(int inputs = 1) {
    NetWriter writer;
    // Each input gets a ReLU and an output of its own, so positive_parts(9) has nine of each and
    // no layer that joins them.
    for (int i = 0; i < inputs; ++i) {
        const std::uint32_t from = writer.input({kShape});
        const std::uint32_t to = writer.tensor();
        writer.layer(KelN_OpType::ReLU, {&from, 1}, {&to, 1});
        writer.output(to);
    }
    return for_vpu(writer.finish());
}

// Sines have both signs, so a ReLU that merely copied would show: value 1 is 0.84 and stays, value
// 4 is -0.76 and becomes 0.
std::vector<float> wave() {
    std::vector<float> values(2 * 6 * 5);
    for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::sin(static_cast<float>(i));
    return values;
}

TEST_F(VpuTest, EveryFailureGetsACodeAndLeavesNothing) {
    const Model model = positive_parts();
    std::vector<std::vector<float>> out{std::vector<float>(wave().size())};
    for (platform::Fault* fault : {&platform::vpu_fault(), &platform::ion_fault()}) {
        bool all_tried = false;
        // Pass n lets the n-th call into the library fail. The number of calls need not be known
        // here: the first pass in which the fault is still pending had fewer than n calls, so
        // every one has had its turn and the loop ends.
        for (int call = 1; !all_tried; ++call) {
            fault->arm(call);
            {
                // The net lives in an inner block, so that its destructor has given everything
                // back before expect_nothing_left() counts.
                VpuNet net(model);
                if (net.result == kNetOk) net.run(kShape, wave(), out);
                all_tried = fault->pending();
                // Success and an unused fault must go together: a fault that struck but left
                // kNetOk would be a swallowed failure, and an error without one would have another
                // cause.
                EXPECT_EQ(net.result == kNetOk, all_tried) << "call " << call;
                // Disarmed first, so that a net which was created but failed in its run can show
                // that it still works.
                fault->arm(0);
                if (net.get() != nullptr) {
                    net.run(kShape, wave(), out);
                    EXPECT_EQ(net.result, kNetOk) << "after call " << call;
                }
            }
            expect_nothing_left("after call " + std::to_string(call));
        }
    }
}

TEST_F(VpuTest, RefusesWhatTheVpuCannotSee) {
    const std::vector<float> in = wave();
    std::vector<float> out(in.size());
    // The image, weights and workspace are shared memory here, so what the runs below refuse lies
    // in the input and output buffers alone.
    VpuNet net(positive_parts());
    ASSERT_EQ(net.result, kNetOk);
    const SharedMemory input = shared(in.size() * sizeof(float), in.data());
    qubo_set_input_data(net.get(), 0, input.get());
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetInvalid) << "no output: the VPU's own code";
    // The vector's memory does not come from KelN_Vpu_IonAlloc(), so there is nothing by which the
    // VPU could reach it.
    qubo_set_output_data(net.get(), 0, out.data());
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetInvalid) << "an output on the heap";

    EXPECT_EQ(LoadedNet(positive_parts()).create(), kNetNoVpu) << "a net on the heap";

    // Creating this net succeeds, and the refusal comes with the run. A caller therefore has to
    // check both results.
    VpuNet wide(positive_parts(9));
    ASSERT_EQ(wide.result, kNetOk);
    EXPECT_EQ(qubo_net_run(wide.get(), 0), kNetNoVpu) << "nine inputs";
}

TEST_F(VpuTest, SeesWholeBuffersHoweverShortTheNet) {
    Model model = positive_parts();
    // VpuNet copies the enlarged image into a shared block of the same size. The 5000 bytes behind
    // the net belong to no object of it, yet the VPU must be told the length of the block, not
    // that of the net.
    const std::size_t longer = model.image.size() + 5000;
    model.image.resize(longer);
    VpuNet net(model);
    ASSERT_EQ(net.result, kNetOk);
    std::vector<std::vector<float>> out{std::vector<float>(wave().size())};
    net.run(kShape, wave(), out);
    EXPECT_EQ(net.result, kNetOk);
    EXPECT_EQ(platform::vpu_image_bytes(), longer);
}

TEST_F(VpuTest, RunsImagesOfOtherWriters) {
    const ForeignNet foreign;
    VpuNet net(foreign.for_processor(kRunnerVpu));
    ASSERT_EQ(net.result, kNetOk);
    // run() copies back as many floats as these vectors hold, so they need their sizes beforehand.
    // The input has 3 * 6 * 7 = 126 values.
    std::vector<std::vector<float>> given{std::vector<float>(336), std::vector<float>(126)};
    net.run({1, 3, 6, 7, 1}, ForeignNet::input(), given);
    ASSERT_EQ(net.result, kNetOk);
    foreign.expect_near(given);
}

// What a layer runs by is the VPU's business, as is what it refuses.
TEST_F(VpuTest, LeavesTheLayersToTheVpu) {
    // Creates a net whose first middle layer has a changed environment id and one parameter under
    // key 7. With 0 the parameter is the word right behind the layer's KelN_Layer; any other
    // number is itself taken as the parameter's offset in the image.
    const auto result = [](std::uint32_t parameter) {
        Model model = positive_parts();
        KelN_Net& net = header(model);
        const std::uint32_t layer = net.element(net.middle, 0);
        net.at<std::uint32_t>(net.at<KelN_Layer>(layer).environment) = kIdBit | 5000;
        // A parameter that callers change by its key, in room behind the net's last object.
        const std::uint32_t lists = net.first_free;
        // Room for two lists of 8 bytes: the key goes to the front one, the offset of its
        // parameter to the one behind. Moving first_free makes them part of the net.
        net.first_free += 16;
        extension(net)->key_count = 1;
        extension(net)->keys = lists;
        extension(net)->values = lists + 8;
        net.at<std::uint32_t>(lists) = 7;
        net.at<std::uint32_t>(lists + 8) = parameter != 0 ? parameter : layer + sizeof(KelN_Layer);
        return VpuNet(model).result;
    };
    ::testing::internal::CaptureStdout();
    // The offset is a proper one here, so it is the VPU that turns the net down, because of the
    // layer's id.
    EXPECT_EQ(result(0), kNetNoVpu);
    EXPECT_EQ(::testing::internal::GetCapturedStdout(), "") << "which is the camera process's own";
    // The reason has to be in the phone's log, since nothing may go to standard output.
    EXPECT_TRUE(std::ranges::any_of(platform::take_log(), [](const platform::LogLine& line) {
        return line.text.find("the VPU did not take the net") != std::string::npos;
    }));
    // This offset lies in the net's header and not in a layer. The code differs from the one
    // above, which tells a bad image from a net that the VPU does not take.
    EXPECT_EQ(result(offsetof(KelN_Net, inputs)), kNetInvalid) << "a parameter that would change the net itself";
}

TEST_F(VpuTest, TellsWhatWentWrongThere) {
    VpuNet net(positive_parts());
    ASSERT_EQ(net.result, kNetOk);
    // 6000 values, a hundred times what the net was made for.
    std::vector<std::vector<float>> out{std::vector<float>(2 * 60 * 50)};
    net.run({1, 2, 60, 50, 1}, std::vector<float>(out[0].size()), out);
    EXPECT_EQ(net.result, kNetTooSmall) << "the VPU's own code";
    // The same net then runs with its own shape again: a failed run must not spoil the ones after
    // it.
    out[0].resize(wave().size());
    net.run(kShape, wave(), out);
    EXPECT_EQ(net.result, kNetOk);
}

TEST_F(VpuTest, AnswersAsOtherRunnersDo) {
    VpuNet net(positive_parts());
    ASSERT_EQ(net.result, kNetOk);
    const KelN_RunnerOps& runner = *net.get()->runner;
    // The net has one output, so 5 names none, and the scale is 1 nevertheless.
    EXPECT_EQ(runner.get_output_scale(*net.get(), 5), 1.f);
    // With a null pointer and room for 0 numbers, the return value is the whole answer: 4 for the
    // input, 0 for the output.
    EXPECT_EQ(runner.get_input_shape(*net.get(), 0, nullptr, 0), 4u);
    EXPECT_EQ(runner.get_output_shape(*net.get(), 0, nullptr, 0), 0u) << "which only the VPU knows";
    EXPECT_EQ(qubo_query_model(net.get(), kRunnerWorkspace), net.get()->workspace_size);
    EXPECT_EQ(qubo_query_model(net.get(), 0x80000003), 0u);
}

// On a phone, a buffer that is missing here holds what it held before, now and then.
TEST_F(VpuTest, CachesLetGoOfEveryBuffer) {
    VpuNet net(positive_parts());
    ASSERT_EQ(net.result, kNetOk);
    const std::vector<float> in = wave();
    const SharedMemory input = shared(in.size() * sizeof(float), in.data());
    const SharedMemory output = shared(in.size() * sizeof(float));
    qubo_set_input_data(net.get(), 0, input.get());
    qubo_set_output_data(net.get(), 0, output.get());
    // Empties the record of requests, so that the list taken after the run holds those of the run
    // alone and none from creating the net.
    platform::take_ion_syncs();
    ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    const std::vector<IonCacheRequest> syncs = platform::take_ion_syncs();
    // Finds a request for a block with its full length. One that covered less would leave some of
    // the block's cache lines as they were.
    const auto asked = [&](const void* address, IonCacheSync sync) {
        return std::any_of(syncs.begin(), syncs.end(), [&](const IonCacheRequest& request) {
            return request.address == reinterpret_cast<std::uint64_t>(address) && request.sync == sync &&
                   request.bytes == KelN_Vpu_IonSize(address);
        });
    };
    // What the VPU reads has to be flushed, or it could read memory that the processor's newest
    // writes have not reached yet.
    for (const void* read : {static_cast<const void*>(net.get()), static_cast<const void*>(net.get()->weights + 8),
                             static_cast<const void*>(input.get())})
        EXPECT_TRUE(asked(read, kIonFlush));
    // What the VPU writes has to be invalidated instead, or the processor could go on reading old
    // bytes from its cache.
    EXPECT_TRUE(asked(output.get(), kIonInvalidate));
    // The exact number, so that a flush too many, for instance of the output, fails as well as a
    // missing one.
    EXPECT_EQ(std::count_if(syncs.begin(), syncs.end(), [](const auto& one) { return one.sync == kIonFlush; }), 5)
        << "with the workspace and the record of the run";
}

TEST_F(VpuTest, MemoryIsKnownByItsAddressUntilItIsFreed) {
    std::vector<SharedMemory> all;
    while (SharedMemory next = shared(100)) all.push_back(std::move(next));
    // The loop above ends with the first null pointer: 500 blocks can live at a time, and one more
    // is refused with null.
    EXPECT_EQ(all.size(), 500u);
    std::uint8_t* first = all.front().get();
    EXPECT_EQ(KelN_Vpu_IonSize(first), 100u);
    EXPECT_GT(KelN_Vpu_IonShareFd(first), 0u);
    // The size is found by the first address alone; one byte further on the answer is 0.
    EXPECT_EQ(KelN_Vpu_IonSize(first + 1), 0u);
    // Erasing frees the block. From here on, first is just a number to ask with and must not be
    // read through.
    all.erase(all.begin());
    EXPECT_EQ(KelN_Vpu_IonShareFd(first), 0u);
    // A second free of the same address must do nothing, and the line after it shows that the
    // freed place can be used again.
    KelN_Vpu_IonFree(first); // again
    EXPECT_NE(shared(100), nullptr);
}

TEST_F(VpuTest, MemoryIsKnownByEveryAddressInIt) {
    // The second argument is the tag. shared() passes none, and its blocks answer 0, as freed or
    // unknown addresses do.
    std::uint8_t* marked = static_cast<std::uint8_t*>(KelN_Vpu_IonAlloc(100, 1));
    const SharedMemory other = shared(100);
    // The number from KelN_Vpu_IonShareFd() is also the block's first device address, so offsets
    // carry over: start + 10 and marked + 10 are the same byte.
    const std::uint64_t start = KelN_Vpu_IonShareFd(marked);
    EXPECT_EQ(KelN_Vpu_IonTag(marked + 99), 1u);
    EXPECT_EQ(KelN_Vpu_IonTag(other.get()), 0u);
    EXPECT_EQ(KelN_Vpu_IonToDeviceAddress(marked + 10), start + 10);
    EXPECT_EQ(KelN_Vpu_IonToHostAddress(start + 10), marked + 10);
    // Offsets 0 to 99 belong to the block of 100 bytes; 100 is the first that does not.
    EXPECT_EQ(KelN_Vpu_IonToDeviceAddress(marked + 100), 0u) << "behind the end";
    EXPECT_EQ(KelN_Vpu_IonToHostAddress(start + 5000), nullptr);
    KelN_Vpu_IonFree(marked);
    EXPECT_EQ(KelN_Vpu_IonTag(marked), 0u);
    EXPECT_EQ(KelN_Vpu_IonToDeviceAddress(nullptr), 0u);
}

TEST_F(VpuTest, ManyThreadsShareIon) {
    std::vector<std::thread> threads;
    for (std::uint32_t thread = 0; thread < 4; ++thread)
        threads.emplace_back([=] {
            for (std::uint32_t round = 0; round < 200; ++round) {
                // Sizes of 300 to 303 and tags of 0 to 3 differ by thread, so an answer about
                // another thread's block would be noticed. Offset 299 is inside even the smallest.
                const std::uint32_t size = 300 + thread;
                auto* memory = static_cast<std::uint8_t*>(KelN_Vpu_IonAlloc(size, thread));
                ASSERT_NE(memory, nullptr);
                EXPECT_EQ(KelN_Vpu_IonSize(memory), size);
                EXPECT_EQ(KelN_Vpu_IonTag(memory + 299), thread);
                EXPECT_TRUE(KelN_Vpu_IonFlush(memory));
                KelN_Vpu_IonBarrier();
                KelN_Vpu_IonFree(memory);
            }
        });
    for (std::thread& thread : threads) thread.join();
    // Drops the requests that the threads' flushes left, so that they do not pile up for later
    // tests.
    platform::take_ion_syncs();
}

TEST_F(VpuTest, LibrariesAreThereForOthersToo) {
    // Without the flag the version function stays null, and it must not be called. Both sets are
    // held at once, so loading one must not disturb the other.
    const std::shared_ptr<const VpuLibraries> plain = KelN_Vpu_LoadLibs(0), more = KelN_Vpu_LoadLibs(kVpuWithVersion);
    ASSERT_TRUE(plain != nullptr && more != nullptr);
    EXPECT_EQ(plain->version, nullptr);
    EXPECT_EQ(more->version(), getVPUVersion());
    const int client = KelN_Vpu_OpenIonClient();
    EXPECT_GT(client, 0);
    EXPECT_EQ(KelN_Vpu_CloseIonClient(client), 0);
    EXPECT_NE(KelN_Vpu_CloseIonClient(client), 0) << "it is closed";
}

// Another process, because the libraries are looked for once.
TEST_F(VpuTest, PhonesWithoutAVpuGetACode) {
    // In this style GoogleTest starts the test program anew for the child. A plain fork would
    // inherit libraries that earlier tests have already loaded.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto try_it = [] {
        // SetUp() has run in the child too and pointed it to the libraries, so it has to leave
        // that folder before the first lookup.
        std::filesystem::current_path("/");
        // Both ways in have to fail in an orderly manner: creating a net gives a code, allocating
        // gives null. The exit status carries the answer to the parent.
        std::exit(LoadedNet(positive_parts()).create() == kNetNoVpu && shared(100) == nullptr ? 0 : 1);
    };
    EXPECT_EXIT(try_it(), ::testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace nyxe::engine::testing
