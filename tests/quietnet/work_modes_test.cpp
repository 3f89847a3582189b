// The network's three roads, tensor processor, GPU and processor, lead to the same picture, and each takes over from
// one that is closed.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

#include "base/result.h"
#include "opencl_probe.h"
#include "ostrel/ostrel_test.h"
#include "qnnhtp/qnnhtp_test.h"
#include "quietnet/dark_frame.h"
#include "quietnet/quietnet.h"

using namespace nyxe;

namespace {

using test::dark_frame;
using test::Frame;
using test::Size;

constexpr Size kSmall = {600, 400};         // one tile
constexpr Size kWide = {2 * 554, 300};      // a tile and a narrow strip
constexpr Size kLarge = {2 * 730, 2 * 730}; // two each way: in mode 1 the GPU has the last one

QuietnetParam parameters(std::uint32_t mode, Size size, int bayer = ZBP_RGGB) {
    // Turns a Bayer order from 0 to 3 into the network's phase; order 3 becomes phase 0.
    constexpr std::uint32_t kPhases[4] = {1, 2, 3, 0};
    QuietnetParam param;
    param.iWidth = size.width;
    param.iHeight = size.height;
    param.iModelindex = 11;
    param.iUse_hta = mode;
    param.iAdd_noise = 1;
    param.iBayerPhase = kPhases[bayer];
    return param;
}

// A denoiser that is ready, unless `code` says why not.
struct Denoiser {
    // Prepare runs only after a successful Init, and `code` keeps the first failure. Nothing is
    // asserted here, so tests that need a ready denoiser check `code` or the result of run().
    explicit Denoiser(const QuietnetParam& parameters) : param(parameters) {
        code = Quietnet_Init(context, param);
        if (code == KEL_NYXE_OK) code = Quietnet_Prepare(nullptr, context, param);
    }
    // Runs after a failed start too. A denoiser made as a temporary is gone at the end of its
    // statement, so two never compete for GPU or tensor processor.
    ~Denoiser() { Quietnet_Uninit(context, param); }

    // Leaves the frame as it was unless all went well.
    int run(Frame& frame, KEL_NYXE_ProgressCallback callback = nullptr, void* parameter = nullptr) {
        Frame denoised(frame.size(), 0xABCD);
        const int result = Quietnet_Process(context, param, {frame.data(), param.iWidth, param.iHeight},
                                            {denoised.data(), param.iWidth, param.iHeight}, callback, parameter);
        if (result == KEL_NYXE_OK) frame = denoised;
        return result;
    }

    QuietnetParam param;
    QuietnetContext* context = nullptr;
    int code;
};

// On the network's curve. What a strip shares its tile with has a faint influence, most near black.
double tolerance(const Size& size) { return size.width == kWide.width ? 0.01 : 0.002; }

// The largest difference on the network's curve. Near black a single step of the samples is larger than any that
// counts.
double farthest(const Frame& one, const Frame& other) {
    // From 0 to 1 the curve climbs by about 0.012, more than either tolerance, while at 8000 one
    // step is about 0.00004. This is why differences of a single step are passed over below.
    const auto curve = [](int sample) { return std::pow(sample / 16383.0, 1 / 2.2); };
    double most = 0;
    for (std::size_t i = 0; i < one.size(); ++i)
        if (std::abs(one[i] - other[i]) > 1) most = std::max(most, std::abs(curve(one[i]) - curve(other[i])));
    return most;
}

class WorkModes : public testing::Test {
protected:
    void TearDown() override {
        // Disarms the GPU fault first, as a test that failed early may have left it set. The
        // denoisers are local to the tests and gone by now, so anything still counted was left
        // behind.
        opencl_probe::fail_call(0);
        EXPECT_EQ(opencl_probe::objects(), 0);
        EXPECT_EQ(platform::live_htp_models(), 0);
        EXPECT_EQ(platform::live_memory_blocks(), 0);
    }
};

TEST_F(WorkModes, GiveTheSamePicture) {
    struct Case {
        Size size;
        int bayer;
        std::uint32_t mode;
    };
    constexpr Case kCases[] = {
        {kLarge, ZBP_RGGB, 0}, {kLarge, ZBP_BGGR, 1}, {kWide, ZBP_GRBG, 0}, {kWide, ZBP_GBRG, 0}, {kWide, ZBP_BGGR, 0}};
    for (const auto& [size, bayer, mode] : kCases) {
        const Frame noisy = dark_frame(size, bayer);
        Frame expected = noisy, frame = noisy;
        // Mode 2, on the tensor processor, gives the picture that the other modes are held
        // against.
        ASSERT_EQ(Denoiser(parameters(2, size, bayer)).run(expected), KEL_NYXE_OK);
        // A network that changed nothing would make all roads agree; this rules it out.
        EXPECT_GT(farthest(expected, noisy), 0.02);
        // Also starts the count of calls afresh, so that calls() below covers this one denoiser
        // from start to end.
        opencl_probe::fail_call(0);
        ASSERT_EQ(Denoiser(parameters(mode, size, bayer)).run(frame), KEL_NYXE_OK);
        EXPECT_GT(opencl_probe::calls(), 100) << "the GPU did nothing";
        EXPECT_LT(farthest(frame, expected), tolerance(size)) << "mode " << mode << ", Bayer order " << bayer;
    }
}

TEST_F(WorkModes, TakeOverWhereTheTensorProcessorRefuses) {
    const Frame noisy = dark_frame(kWide);
    Frame expected = noisy;
    ASSERT_EQ(Denoiser(parameters(2, kWide)).run(expected), KEL_NYXE_OK);
    for (const bool gpu : {true, false}) {
        // The first attempt to set up the tensor processor fails. In the second round the first
        // GPU call fails as well, which leaves only the processor.
        platform::htp_create_fault().arm(1);
        opencl_probe::fail_call(gpu ? 0 : 1);
        Denoiser denoiser(parameters(2, kWide));
        ASSERT_EQ(denoiser.code, KEL_NYXE_OK);
        // Restarts the count after the denoiser has started. A GPU that failed then has to stay
        // closed, so no call may follow even though it would work again.
        opencl_probe::fail_call(0);
        Frame frame = noisy;
        ASSERT_EQ(denoiser.run(frame), KEL_NYXE_OK);
        EXPECT_EQ(opencl_probe::calls() > 0, gpu);
        EXPECT_LT(farthest(frame, expected), tolerance(kWide));
    }
}

TEST_F(WorkModes, TakeOverWhereTheTensorProcessorDoesNotComeBack) {
    const Frame noisy = dark_frame(kWide);
    Frame expected = noisy;
    ASSERT_EQ(Denoiser(parameters(2, kWide)).run(expected), KEL_NYXE_OK);
    for (const bool gpu : {true, false}) {
        Denoiser denoiser(parameters(2, kWide));
        opencl_probe::fail_call(gpu ? 0 : 1);
        // The denoiser has started in good health by now. The second execution, within the first
        // frame's two tiles, fails, and so does the attempt to set the tensor processor up anew.
        platform::htp_execute_fault().arm(2);
        platform::htp_create_fault().arm(1);
        // The first frame loses the tensor processor halfway; the second has to do without it from
        // the beginning.
        for (int frames = 0; frames < 2; ++frames) {
            Frame frame = noisy;
            ASSERT_EQ(denoiser.run(frame), KEL_NYXE_OK);
            EXPECT_LT(farthest(frame, expected), tolerance(kWide));
        }
        // Shows that setting it up again was really tried before another road took over.
        EXPECT_FALSE(platform::htp_create_fault().pending());
        opencl_probe::fail_call(0);
    }
}

TEST_F(WorkModes, SurviveEveryFailedCallOfTheGpu) {
    for (const std::uint32_t mode : {0u, 1u}) {
        const Size size = mode == 0 ? kSmall : kLarge;
        const Frame noisy = dark_frame(size);
        Frame good = noisy;
        int calls = 0;
        {
            // A run without faults gives both the picture to compare with and the number of GPU
            // calls in one frame. The block ends this denoiser before the next one starts.
            Denoiser denoiser(parameters(mode, size));
            opencl_probe::fail_call(0);
            ASSERT_EQ(denoiser.run(good), KEL_NYXE_OK);
            calls = opencl_probe::calls();
        }
        std::vector<int> failing = {calls - 1, calls}; // when the frame is coming back
        // About seven more calls, spread over the frame: with 100 calls the step is 15, which
        // gives 1, 16, 31 and so on up to 91. Trying each one would take far longer.
        for (int call = 1; call < calls - 1; call += calls / 7 + 1) failing.push_back(call);
        for (const int call : failing) {
            // Even numbers fail with `lost` set, odd ones without. The last two calls follow each
            // other, so the end of the frame meets both kinds.
            const bool lost = call % 2 == 0;
            Denoiser denoiser(parameters(mode, size));
            opencl_probe::fail_call(call, lost);
            // The fault strikes in the first frame, which still has to come out right; the second
            // shows that the denoiser remains usable.
            for (int frames = 0; frames < 2; ++frames) {
                Frame frame = noisy;
                ASSERT_EQ(denoiser.run(frame), KEL_NYXE_OK) << "mode " << mode << ", call " << call;
                EXPECT_LT(farthest(frame, good), tolerance(size)) << "mode " << mode << ", call " << call;
            }
            opencl_probe::fail_call(0);
        }
    }
}

// Where GPU and processor share no addresses, the frame goes through a buffer.
TEST_F(WorkModes, GiveTheSameBitsWithAndWithoutSharedMemory) {
    // The second size is odd both ways, 1109 x 301, so that rows and columns outside the full
    // cells go through the buffer too.
    for (const Size size : {kWide, Size{kWide.width + 1, kWide.height + 1}}) {
        Frame noisy = dark_frame(kWide), frames[2];
        // The samples were made for kWide. In the larger frame they wrap differently and the rest
        // is filled with 77; as both runs get the same input, what it shows does not matter.
        noisy.resize(static_cast<std::size_t>(size.width) * size.height, 77);
        for (const bool hidden : {false, true}) {
            opencl_probe::hide_shared_memory(hidden);
            Frame& frame = frames[hidden] = noisy;
            ASSERT_EQ(Denoiser(parameters(0, size, ZBP_GBRG)).run(frame), KEL_NYXE_OK);
            // Without this, two frames that both came back untouched would pass as equal.
            EXPECT_NE(frame, noisy);
        }
        opencl_probe::hide_shared_memory(false);
        EXPECT_EQ(frames[0], frames[1]);
    }
}

// What fails before the first frame closes the GPU, not the denoiser.
TEST_F(WorkModes, DoWithoutAGpuThatDoesNotStart) {
    opencl_probe::fail_call(0);
    ASSERT_EQ(Denoiser(parameters(0, kSmall)).code, KEL_NYXE_OK);
    // The denoiser above is a temporary, so this covers the GPU calls of its start and its end,
    // with no frame in between.
    const int calls = opencl_probe::calls();
    const Frame noisy = dark_frame(kSmall);
    Frame expected = noisy;
    ASSERT_EQ(Denoiser(parameters(2, kSmall)).run(expected), KEL_NYXE_OK);
    // At most five calls are tried: with 50 of them the step is 11, which gives 1, 12, 23, 34 and
    // 45.
    for (int call = 1; call <= calls; call += calls / 5 + 1) {
        opencl_probe::fail_call(call);
        Denoiser denoiser(parameters(0, kSmall));
        // Disarmed before the frame, so that only the start is disturbed.
        opencl_probe::fail_call(0);
        ASSERT_EQ(denoiser.code, KEL_NYXE_OK) << call;
        Frame frame = noisy;
        EXPECT_EQ(denoiser.run(frame), KEL_NYXE_OK) << call;
        EXPECT_LT(farthest(frame, expected), 0.002) << call;
    }
}

TEST_F(WorkModes, EndWhenTheCallerAsks) {
    // The pictures are not looked at here, so the tensor processor need not compute anything.
    platform::set_htp_idle(true);
    const Frame noisy = dark_frame(kLarge);
    const auto callback = [](std::int64_t, std::int64_t, void* left) -> std::int64_t {
        return --*static_cast<std::atomic<int>*>(left) == 0 ? KEL_NYXE_ERR_CANCELLED : 0;
    };
    for (const std::uint32_t mode : {0u, 1u}) {
        Denoiser denoiser(parameters(mode, kLarge));
        // The large frame has four tiles, so this asks for the end at the first and at the last,
        // which in mode 1 is the GPU's. The same denoiser serves both rounds and has to take a new
        // frame after a cancelled one.
        for (const int tile : {1, 4}) {
            Frame frame = noisy;
            std::atomic<int> left{tile};
            EXPECT_EQ(denoiser.run(frame, callback, &left), KEL_NYXE_ERR_CANCELLED);
        }
    }
    platform::set_htp_idle(false);
}

} // namespace
