// Closing the camera in the middle of a capture is everyday life: one context, several threads.
#include <atomic>
#include <chrono>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "fixture.h"
#include "qnnhtp/qnnhtp_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;
namespace tools = nyxe::tools;

namespace {

const tools::Capture& small_capture() {
    // Simulated once, on first use, and then shared by the tests, which only get it as const.
    static const tools::Capture capture =
        sim::simulate(sim::street_scene(kSmall, kSmall), {.exposures = {{-4}, {-2}, {}, {}}});
    return capture;
}

// A context with a capture in it, ready to be processed.
struct OpenCapture {
    // Leaves the context open, and there is no destructor to close it: each test has to call
    // KEL_NYXE_Uninit itself.
    OpenCapture() {
        EXPECT_EQ(KEL_NYXE_Init(&handle, 544, 3, kSmall, kSmall), KEL_NYXE_OK);
        EXPECT_EQ(KEL_NYXE_PreProcess(handle), KEL_NYXE_OK);
        add();
        output.count = 1;
        // The output borrows the description of frame 0, then plane 0 is pointed at the own buffer
        // so that the input isn't overwritten.
        output.frames[0] = shot.capture().descriptor(0);
        output.frames[0].planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
    }

    // Stops at the first failure and returns it, so a test can also call this during a run to see
    // the refusal.
    int add() {
        int result = KEL_NYXE_OK;
        for (int i = 0; i < 4 && result == KEL_NYXE_OK; ++i) {
            _tag_RAWInputList one = {};
            one.camera_state = 3;
            one.index = static_cast<std::uint32_t>(i);
            one.count = 4;
            one.frames[0] = shot.capture().descriptor(i);
            one.ev[0] = shot.capture().frames[static_cast<std::size_t>(i)].ev;
            result = KEL_NYXE_AddOneInputInfo(handle, &shot.capture().frames[static_cast<std::size_t>(i)].info, &one);
        }
        return result;
    }

    int process(KEL_NYXE_ProgressCallback callback, void* parameter) {
        return KEL_NYXE_Process(handle, nullptr, &output, nullptr, 0, &rect, callback, parameter, 0, 0);
    }

    Shot shot{small_capture()};
    void* handle = nullptr;
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kSmall * kSmall);
    _tag_RAWInputList output = {};
    __tag_rect rect = {};
};

} // namespace

TEST(Closing, EndsTheRunAndWaitsForIt) {
    struct Words {
        std::atomic<std::int64_t> asked{0};
        // While this is not 0 the callback doesn't return, which keeps the run in the middle for
        // as long as the test needs.
        std::atomic<std::int64_t> hold{1};
        void* reference = nullptr; // the third word says where its index goes
    } words;
    const auto callback = [](std::int64_t, std::int64_t, void* parameter) -> std::int64_t {
        auto& self = *static_cast<Words*>(parameter);
        ++self.asked;
        while (self.hold) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The callback itself never asks for an end, so the KEL_NYXE_ERR_CANCELLED expected below
        // can only come from closing the context.
        return 0;
    };
    OpenCapture open;
    int result = -1;
    std::thread camera([&] { result = open.process(callback, &words); });
    while (words.asked == 0) std::this_thread::yield();

    // The run is in the middle: everybody else gets a code at once.
    EXPECT_EQ(open.add(), KEL_NYXE_ERR_NOT_READY);
    // Filled with values other than 0 to show that even a refused call clears the rectangle. It is
    // a separate one because the run in the other thread was given open.rect.
    __tag_rect rect = {1, 2, 3, 4};
    EXPECT_EQ(KEL_NYXE_Process(open.handle, nullptr, &open.output, nullptr, 0, &rect, nullptr, nullptr, 0, 0),
              KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(rect.right, 0);
    EXPECT_EQ(KEL_NYXE_PreProcess(open.handle), KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(KEL_NYXE_PostProcess(open.handle), KEL_NYXE_ERR_NOT_READY);

    // Of two threads that close it, one waits for the run. The other learns at once that somebody does, and then the
    // run has been told to end.
    void* const stale = open.handle;
    // Each thread gets its own copy of the handle, since KEL_NYXE_Uninit writes null through the
    // pointer when it succeeds.
    void* handles[2] = {stale, stale};
    int closed[2];
    const auto close = [&](int i) {
        closed[i] = KEL_NYXE_Uninit(&handles[i]);
        // The thread that is refused returns first and sets hold to 0, which lets the callback and
        // then the run finish. Only after that may the waiting thread get KEL_NYXE_OK. Had it not
        // waited, hold would still be 1 here.
        if (closed[i] == KEL_NYXE_OK) {
            EXPECT_EQ(words.hold, 0);
        }
        words.hold = 0;
    };
    std::thread other(close, 0);
    close(1);
    other.join();
    // result is a plain int written by the camera thread, so it may be read only after this join.
    camera.join();
    EXPECT_EQ(result, KEL_NYXE_ERR_CANCELLED);
    // Either thread can win, so this picks the index of the winner: results of {NOT_READY, OK}
    // give 1, and closed[0] must then be the refusal. If both had succeeded, the check of closed[1
    // - waited] would fail.
    const int waited = closed[1] == KEL_NYXE_OK;
    EXPECT_EQ(closed[waited], KEL_NYXE_OK);
    EXPECT_EQ(closed[1 - waited], KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(handles[waited], nullptr);
    EXPECT_EQ(KEL_NYXE_PreProcess(stale), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(Balance::now(), Balance{});
}

// Addresses come back at once, so late calls from the last capture would reach the reopened camera.
TEST(Closing, HandlesNeverComeBack) {
    std::set<void*> seen;
    for (int opened = 0; opened < 50; ++opened) {
        void* handle = nullptr;
        ASSERT_EQ(KEL_NYXE_Init(&handle, 544, 3, kSmall, kSmall), KEL_NYXE_OK);
        EXPECT_TRUE(seen.insert(handle).second);
        // The set is sorted by value, so this is the first handle as long as later ones compare
        // greater. In round 0 it would be the one still open, hence the condition below.
        void* stale = *seen.begin();
        if (opened > 0) {
            EXPECT_EQ(KEL_NYXE_Uninit(&stale), KEL_NYXE_ERR_INVALID_PARAM);
        }
        ASSERT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
    }
}

TEST(Closing, WithinTheCallbackIsRefused) {
    OpenCapture open;
    struct Words {
        void** handle;
        // Stays -1 if the callback is never called, which fails the check below.
        std::int64_t result = -1;
        void* reference = nullptr;
    } words = {&open.handle};
    const auto callback = [](std::int64_t, std::int64_t, void* parameter) -> std::int64_t {
        auto& self = *static_cast<Words*>(parameter);
        // Closing waits for the run, and the run waits for this callback, so waiting here would
        // never end. The call has to be refused instead, and it must leave the handle usable for
        // the close at the end of the test.
        self.result = KEL_NYXE_Uninit(self.handle);
        return KEL_NYXE_ERR_CANCELLED;
    };
    EXPECT_EQ(open.process(callback, &words), KEL_NYXE_ERR_CANCELLED);
    EXPECT_EQ(words.result, KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(KEL_NYXE_Uninit(&open.handle), KEL_NYXE_OK);
}

TEST(Closing, OtherContextsComeAndGoBesideCaptures) {
    platform::set_htp_idle(true);
    std::atomic<bool> done = false;
    std::thread other([&] {
        // done is looked at only between whole rounds, so the thread never leaves a context open
        // when it ends.
        while (!done) {
            void* handle = nullptr;
            EXPECT_EQ(KEL_NYXE_Init(&handle, 544, 3, kSmall, kSmall), KEL_NYXE_OK);
            EXPECT_EQ(KEL_NYXE_PreProcess(handle), KEL_NYXE_OK);
            EXPECT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
        }
    });
    // The temporary Shot lives until the end of the full expression, so what client() refers to
    // outlasts the run.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(client_run(&Shot(small_capture()).client()), KEL_NYXE_OK);
    done = true;
    other.join();
    // Put back after both threads are through, as the setting would otherwise carry over into
    // later tests.
    platform::set_htp_idle(false);
    EXPECT_EQ(Balance::now(), Balance{});
}
