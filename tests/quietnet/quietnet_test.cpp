/*
 * Drives the denoiser through Quietnet_Init, Prepare, Process, Release and Uninit and checks
 * everything around the network: tiles, tone curve, gains, error codes, cancelling, threads and
 * memory. Most tests use a fixture in which the tensor processor hands its input back, so that a
 * sample lost, moved or mixed up shows as a difference from the input. Init and Prepare have to
 * come before Process; Release stops the work until the next Prepare, and Uninit ends the context.
 * Faults, hangs and idling are switched on through state of the platform that all tests share, so
 * each test has to leave it as it was. The fixture ends by counting the models and memory blocks
 * still alive.
 */
#include "quietnet/quietnet.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/result.h"
#include "ostrel/ostrel_test.h"
#include "qnnhtp/qnnhtp_test.h"
#include "quietnet/tensor_processor.h"

using namespace nyxe;

namespace {

// Sizes are in samples. Model 11 in mode 2 is what the tests here use unless they set something
// else; fields not named keep their defaults.
QuietnetParam parameters(int width, int height, std::uint32_t phase = 1) {
    QuietnetParam param;
    param.iWidth = width;
    param.iHeight = height;
    param.iModelindex = 11;
    param.iUse_hta = 2;
    param.iBayerPhase = phase;
    return param;
}

using Frame = std::vector<std::uint16_t>;

// Leaves the frame as it was unless all went well.
int process(QuietnetContext* context, const QuietnetParam& param, Frame& frame,
            KEL_NYXE_ProgressCallback callback = nullptr, void* parameter = nullptr) {
    // 0xABCD is 43981, beyond any 14-bit sample, so a sample that Process reports as done but
    // never wrote stands out.
    Frame denoised(frame.size(), 0xABCD);
    const int result = Quietnet_Process(context, param, {frame.data(), param.iWidth, param.iHeight},
                                        {denoised.data(), param.iWidth, param.iHeight}, callback, parameter);
    if (result == KEL_NYXE_OK) frame = denoised;
    return result;
}

// A prepared denoiser whose network hands back what it gets, so that everything around it shows.
class Unchanged : public testing::Test {
protected:
    // Hardly larger than a tile: one whole, and one each for the strips at the right and at the lower edge.
    static constexpr int kWidth = 2 * 515, kHeight = 2 * 514;

    // A failed ASSERT ends only this function, not the test that called it.
    void start(const QuietnetParam& param) {
        ASSERT_EQ(Quietnet_Init(context_, param), KEL_NYXE_OK);
        ASSERT_EQ(Quietnet_Prepare(nullptr, context_, param), KEL_NYXE_OK);
    }

    // Idling belongs to the platform and not to the context, so TearDown has to switch it off for
    // the tests that follow.
    void SetUp() override { platform::set_htp_idle(true); }

    void TearDown() override {
        platform::set_htp_idle(false);
        // Several tests end with context_ null, which Uninit has to accept. The counts come after
        // it, because a living context still holds its model and memory.
        Quietnet_Uninit(context_, {});
        EXPECT_EQ(platform::live_htp_models(), 0);
        EXPECT_EQ(platform::live_memory_blocks(), 0);
    }

    // The seed is fixed, so two calls with the same size give the same frame. Samples run from 0
    // to 16383, the 14-bit range.
    static Frame random_frame(int width, int height) {
        Frame frame(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
        std::mt19937 random(1);
        for (std::uint16_t& sample : frame) sample = static_cast<std::uint16_t>(random() % 16384);
        return frame;
    }

    QuietnetContext* context_ = nullptr;
};

} // namespace

TEST_F(Unchanged, EverySampleComesBackToItsPlace) {
    struct Case {
        int width, height;
        std::uint32_t phase;
        int first_x, first_y; // what lies before is left alone
    };
    // The phase says where the first full cell begins: at the corner for 1, one column in for 2,
    // one row down for 3, both for 0. The sizes cover frames with one tile and with several, odd
    // widths and heights, and frames hardly high enough. In the last row the first sample lies
    // past the end, so the whole frame has to come back untouched.
    constexpr Case kCases[] = {
        {kWidth, kHeight, 1, 0, 0}, {kWidth, kHeight, 2, 1, 0}, {kWidth, kHeight, 3, 0, 1},
        {kWidth, kHeight, 0, 1, 1}, {2048, 1990, 1, 0, 0},      {1140, 2500, 2, 1, 0},
        {601, 33, 1, 0, 0},         {601, 57, 0, 1, 1},         {600, 30, 1, 600, 30}}; // too low for a tile
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", phase " << test.phase);
        const QuietnetParam param = parameters(test.width, test.height, test.phase);
        start(param);
        const Frame frame = random_frame(test.width, test.height);
        Frame result = frame;
        ASSERT_EQ(process(context_, param, result), KEL_NYXE_OK);
        int wrong = 0, changed = 0;
        for (int y = 0; y < test.height; ++y) {
            for (int x = 0; x < test.width; ++x) {
                const auto at = static_cast<std::size_t>(y * test.width + x);
                const int difference = result[at] - frame[at];
                // The curve's tables round down twice, a shared sample's two parts not at all.
                wrong += difference > 0 || difference < -2;
                // With phase 0, column 0 and row 0 belong to no full cell and have to be exact,
                // where the line above would let them be lower by 2.
                changed += difference != 0 && (x < test.first_x || y < test.first_y);
            }
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(changed, 0);
        // Uninit takes the pointer by value and cannot clear it; left as it is, TearDown would end
        // the same context again.
        Quietnet_Uninit(context_, param);
        context_ = nullptr;
    }
}

TEST_F(Unchanged, GainsAndWildSamplesStayWithinRange) {
    QuietnetParam param = parameters(600, 600);
    param.fGainR = 2;
    param.fGainB = 0.1f;
    param.iInputBits = 12;
    param.iOutputBits = 10;
    start(param);
    Frame frame(600 * 600, 0xFFFF); // far beyond 12 bits
    ASSERT_EQ(process(context_, param, frame), KEL_NYXE_OK);
    // The input is held to 12 bits and comes out as white in 10 bits, 1023. Red, with a gain of 2,
    // reaches half of that, 511. Sample 1 is green, and sample 601, row 1 and column 1, is blue.
    EXPECT_NEAR(frame[0], 511, 1);
    EXPECT_NEAR(frame[1], 1023, 1);
    EXPECT_NEAR(frame[601], 1023, 2);
    // Each entry spoils one field of parameters that have just worked. The size has to be the one
    // given to Init: with a width of 602 the views reach past the 600 x 600 samples, so the call
    // has to refuse before it reads any.
    constexpr void (*kSpoil[])(QuietnetParam&) = {
        [](QuietnetParam& p) { p.iInputBits = 0; }, [](QuietnetParam& p) { p.iOutputBits = 17; },
        [](QuietnetParam& p) { p.fGainG = 0; },     [](QuietnetParam& p) { p.fGainR = INFINITY; },
        [](QuietnetParam& p) { p.iWidth = 602; },   [](QuietnetParam& p) { p.iHeight = 598; },
    };
    for (const auto spoil : kSpoil) {
        QuietnetParam spoilt = param;
        spoil(spoilt);
        EXPECT_EQ(process(context_, spoilt, frame), KEL_NYXE_ERR_INVALID_PARAM);
    }
    // Input and output may not be the same memory, since tiles overlap and a later one would read
    // what an earlier one wrote.
    const View<std::uint16_t> same(frame.data(), 600, 600);
    EXPECT_EQ(Quietnet_Process(context_, param, same, same, nullptr, nullptr), KEL_NYXE_ERR_INVALID_PARAM);
}

// What the tensor processor held is gone then.
TEST_F(Unchanged, SurvivesRestartsOfTheTensorProcessor) {
    const QuietnetParam param = parameters(kWidth, kHeight);
    start(param);
    const Frame frame = random_frame(kWidth, kHeight);
    Frame expected = frame;
    ASSERT_EQ(process(context_, param, expected), KEL_NYXE_OK);
    // The fault strikes the given execution, counted over both threads. Each frame has three
    // tiles, so there are at least six executions and it lands in one frame or the other; both
    // have to come out bit for bit as without it.
    for (int tile = 1; tile <= 3; ++tile) {
        Frame results[2] = {frame, frame};
        int codes[2];
        platform::htp_execute_fault().arm(tile);
        std::thread beside([&] { codes[1] = process(context_, param, results[1]); });
        codes[0] = process(context_, param, results[0]);
        beside.join();
        // Had the fault not struck, equal results would prove nothing.
        EXPECT_FALSE(platform::htp_execute_fault().pending());
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(codes[i], KEL_NYXE_OK) << "tile " << tile;
            EXPECT_TRUE(results[i] == expected) << "tile " << tile;
        }
    }
}

// Whoever gave a call up may be gone when it returns after all. Then the processor is there again.
TEST_F(Unchanged, DoesWithoutTheTensorProcessorWhileItHangs) {
    const QuietnetParam param = parameters(600, 64);
    const Frame frame = random_frame(600, 64);
    Frame usual = frame;
    start(param);
    ASSERT_EQ(process(context_, param, usual), KEL_NYXE_OK);
    // First the processor stops answering under a denoiser that is running, then it hangs already
    // when the denoiser starts.
    for (const bool before_start : {false, true}) {
        if (before_start) Quietnet_Uninit(context_, param);
        platform::set_htp_hangs(true);
        if (before_start) start(param);
        // The second round begins with a denoiser started during the hang, which has to find
        // another road at once.
        for (int camera = 0; camera < 2; ++camera) {
            Frame result = frame;
            EXPECT_EQ(process(context_, param, result), KEL_NYXE_OK);
            EXPECT_FALSE(result == usual); // a real network took over
            Quietnet_Uninit(context_, param);
            // A call that hangs still uses its model and memory, so Uninit has to leave them
            // alive: one model, not two, even after the second camera. Where the hang came before
            // the start, none was ever made.
            EXPECT_EQ(platform::live_htp_models(), before_start ? 0 : 1);
            EXPECT_EQ(platform::live_memory_blocks() > 0, !before_start);
            start(param);
        }
        Quietnet_Uninit(context_, param);
        // Lets the call that hung return. It then frees what it held, possibly on its own thread,
        // so the counts are right only once the loop below has ended.
        platform::set_htp_hangs(false);
        while (quietnet::tensor_processor_hangs()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(platform::live_htp_models(), 0);
        EXPECT_EQ(platform::live_memory_blocks(), 0);
        start(param);
        Frame result = frame;
        EXPECT_EQ(process(context_, param, result), KEL_NYXE_OK);
        EXPECT_TRUE(result == usual);
    }
}

// Some runtimes compute on the processor, which may have much else to do.
TEST(TensorProcessorCalls, AreNotGivenUpWhileTheyCompute) {
    // The six seconds are spent computing and not asleep: a call that uses processor time has to
    // be waited for, however long it takes, and its result handed on. Only one that stands still
    // is given up.
    const int result = quietnet::call_in_time([] {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(6);
        while (std::chrono::steady_clock::now() < end) {
        }
        return 7;
    });
    EXPECT_EQ(result, 7);
}

// The tiles of one follow those of the other, and what ends one of them is nothing to the other.
TEST_F(Unchanged, TakesTwoFramesAtOnce) {
    const QuietnetParam param = parameters(kWidth, kHeight);
    start(param);
    const Frame first = random_frame(kWidth, kHeight);
    Frame second = first;
    // Same size, other content: a tile that goes to the wrong frame cannot go unnoticed.
    std::reverse(second.begin(), second.end());
    const Frame* frames[2] = {&first, &second};
    Frame alone[2] = {first, second};
    for (Frame& frame : alone) ASSERT_EQ(process(context_, param, frame), KEL_NYXE_OK);
    // Any parameter that is not null cancels at the first call; the callback never reads what it
    // points to.
    const auto cancel = [](std::int64_t, std::int64_t, void* cancelled) -> std::int64_t {
        return cancelled != nullptr ? KEL_NYXE_ERR_CANCELLED : 0;
    };
    // Cancels the frame on the other thread, then the one on this thread, then neither.
    for (int cancelled = 0; cancelled <= 2; ++cancelled) { // 2: none of them
        Frame results[2] = {first, second};
        int codes[2];
        const auto run = [&](int i) {
            codes[i] = process(context_, param, results[i], cancel, i == cancelled ? codes : nullptr);
        };
        std::thread beside(run, 0);
        run(1);
        beside.join();
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(codes[i], i == cancelled ? KEL_NYXE_ERR_CANCELLED : KEL_NYXE_OK);
            // A cancelled frame equals its input because process() copies the output back only on
            // success. The other has to match what it gave when it ran alone.
            EXPECT_TRUE(results[i] == (i == cancelled ? *frames[i] : alone[i])) << i << " of " << cancelled;
        }
    }
}

TEST_F(Unchanged, ReleaseEndsWhatRuns) {
    const QuietnetParam param = parameters(kWidth, kHeight);
    start(param);
    const Frame frame = random_frame(kWidth, kHeight);
    // The delays from 0 to 19 ms let Release arrive before the frame has begun, in the middle of
    // it or after it, hence the three codes allowed below.
    for (int delay = 0; delay < 20; ++delay) {
        Frame result = frame;
        int code = -1;
        std::thread worker([&] { code = process(context_, param, result); });
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        EXPECT_EQ(Quietnet_Release(nullptr, context_, param), KEL_NYXE_OK);
        worker.join();
        if (code != KEL_NYXE_OK) {
            EXPECT_TRUE(code == KEL_NYXE_ERR_CANCELLED || code == KEL_NYXE_ERR_NOT_READY) << code;
        }
        // Release keeps the context but closes it: a frame is refused until Prepare has run again,
        // which the next round relies on.
        EXPECT_EQ(process(context_, param, result), KEL_NYXE_ERR_NOT_READY);
        ASSERT_EQ(Quietnet_Prepare(nullptr, context_, param), KEL_NYXE_OK);
    }
}

TEST_F(Unchanged, TheEndWaitsForWhatRuns) {
    const QuietnetParam param = parameters(600, 600);
    // Tells the test that Process is under way, then lets it carry on.
    const auto note = [](std::int64_t, std::int64_t, void* begun) -> std::int64_t {
        *static_cast<std::atomic<bool>*>(begun) = true;
        static_cast<std::atomic<bool>*>(begun)->notify_one();
        return 0;
    };
    for (int round = 0; round < 20; ++round) {
        start(param);
        Frame frame = random_frame(600, 600);
        std::atomic<bool> begun = false;
        int code = -1;
        std::thread worker([&] { code = process(context_, param, frame, note, &begun); });
        // Returns once the callback has run. From then on Uninit surely meets a call in progress,
        // and the worker has already read context_, so the next line may clear it.
        begun.wait(false);
        EXPECT_EQ(Quietnet_Uninit(std::exchange(context_, nullptr), param), KEL_NYXE_OK);
        worker.join();
        // Uninit may let the frame finish or cancel it, but `frame` and `begun` are in use until
        // the worker has returned.
        EXPECT_TRUE(code == KEL_NYXE_OK || code == KEL_NYXE_ERR_CANCELLED) << code;
    }
}

TEST_F(Unchanged, TheCallbackEndsIt) {
    const QuietnetParam param = parameters(kWidth, kHeight);
    start(param);
    Frame result = random_frame(kWidth, kHeight);
    // The frame has three tiles, so the third call, the one that answers 6, does come. Whatever
    // value other than 0 the callback returns, the caller gets KEL_NYXE_ERR_CANCELLED.
    std::atomic<int> left{3};
    const auto callback = [](std::int64_t, std::int64_t, void* count) -> std::int64_t {
        return --*static_cast<std::atomic<int>*>(count) == 0 ? 6 : 0;
    };
    EXPECT_EQ(process(context_, param, result, callback, &left), KEL_NYXE_ERR_CANCELLED);
}

TEST(Quietnet, AnswersWhatItCannotDo) {
    struct Case {
        std::uint32_t model, mode;
        int code;
    };
    // Init itself answers for a model or mode it does not take. As Prepare is left out, a frame is
    // refused in every row, whether Init went well or not, and Release and Uninit still have to
    // succeed.
    constexpr Case kCases[] = {{1, 0, KEL_NYXE_ERR_INVALID_PARAM}, // the defaults
                               {7, 2, KEL_NYXE_ERR_INVALID_PARAM},
                               {11, 3, kUnavailable},
                               {12, 2, KEL_NYXE_OK},
                               {40, 2, KEL_NYXE_OK}};
    for (const Case& test : kCases) {
        QuietnetParam param = parameters(600, 600);
        param.iModelindex = test.model;
        param.iUse_hta = test.mode;
        QuietnetContext* context = nullptr;
        EXPECT_EQ(Quietnet_Init(context, param), test.code) << test.model << " in mode " << test.mode;
        Frame frame(600 * 600);
        EXPECT_EQ(process(context, param, frame), KEL_NYXE_ERR_NOT_READY);
        EXPECT_EQ(Quietnet_Release(nullptr, context, param), KEL_NYXE_OK);
        EXPECT_EQ(Quietnet_Uninit(context, param), KEL_NYXE_OK);
    }
}

TEST_F(Unchanged, SurvivesEveryFailedAllocation) {
    const QuietnetParam param = parameters(600, 600);
    Frame frame(600 * 600, 1000);
    const Frame before = frame;
    int failures = 0;
    // Lets the first allocation fail, then the second, and so on, until a round ends with the
    // fault still pending because there were fewer allocations than that.
    for (bool struck = true; struck; ++failures) {
        platform::memory_fault().arm(failures + 1);
        QuietnetContext* context = nullptr;
        // The result is not checked, as some failures end a step and others are made up for; what
        // counts is that nothing stays behind. Each step runs only if the one before it went well.
        int result = Quietnet_Init(context, param);
        if (result == KEL_NYXE_OK) result = Quietnet_Prepare(nullptr, context, param);
        if (result == KEL_NYXE_OK) result = process(context, param, frame);
        struck = !platform::memory_fault().pending();
        frame = before; // without its threads it works all the same
        Quietnet_Uninit(context, param);
        EXPECT_EQ(platform::live_memory_blocks(), 0);
    }
    // The last fault armed never struck and would otherwise hit a later test.
    platform::memory_fault().arm(0);
    // `failures` includes the last round, in which nothing failed, so at least five allocations
    // were struck.
    EXPECT_GT(failures, 5);
}
