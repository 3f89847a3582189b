// The exported functions, as the caller sees them.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "blob_writer.h"
#include "cdsprpc/cdsprpc_test.h"
#include "fixture.h"
#include "ostrel/ostrel_test.h"
#include "record_layout.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;
namespace tools = nyxe::tools;

namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// Simulates a capture once for each padding and keeps it for later tests. The reference stays good
// while others are added, since a std::map doesn't move its elements.
const tools::Capture& capture_of(int padding) {
    static std::map<int, tools::Capture> captures;
    if (!captures.contains(padding))
        captures[padding] = sim::simulate(sim::street_scene(kSmall, kSmall), {.padding = padding});
    return captures[padding];
}

// A started context and the arguments of its calls, all of them good.
struct Calls {
    // The output takes the layout of frame 0 but a plane of its own, so size, pitch and format fit
    // the input from the start. The count of 2 is what tests have to change when they send more
    // frames.
    Calls() {
        EXPECT_EQ(KEL_NYXE_Init(&handle, 513, 3, kSmall, kSmall), KEL_NYXE_OK);
        EXPECT_EQ(KEL_NYXE_PreProcess(handle), KEL_NYXE_OK);
        describe(input, 0);
        input.count = 2;
        output_samples.resize(kSmall * kSmall);
        describe(output, 0);
        output.frames[0].planes[0] = reinterpret_cast<std::uint8_t*>(output_samples.data());
        output.count = 1;
        info = shot.capture().frames[0].info;
    }
    // The codes are ignored on purpose: some tests have closed the context or ended its processing
    // by then.
    ~Calls() {
        KEL_NYXE_PostProcess(handle);
        KEL_NYXE_Uninit(&handle);
    }

    // Writes to slot 0 whichever frame is meant. The frame's number travels apart from it, in the
    // list's index, which choose sets.
    void describe(_tag_RAWInputList& list, int frame) {
        list.camera_state = 3;
        list.frames[0] = shot.capture().descriptor(frame);
        list.ev[0] = shot.capture().frames[static_cast<std::size_t>(frame)].ev;
    }
    int add() { return KEL_NYXE_AddOneInputInfo(handle, &info, &input); }
    // Overwrites the index, descriptor, exposure value and info, so a test has to spoil these
    // after choosing a frame. The count stays as it is.
    void choose(int frame) {
        input.index = static_cast<std::uint32_t>(frame);
        describe(input, frame);
        info = shot.capture().frames[static_cast<std::size_t>(frame)].info;
    }
    // Stops at the first frame that is refused and returns its code, leaving the later ones
    // unsent.
    int add_all() {
        for (int i = 0; i < static_cast<int>(input.count); ++i) {
            choose(i);
            if (const int result = add()) return result;
        }
        return KEL_NYXE_OK;
    }
    int process(KEL_NYXE_ProgressCallback callback = nullptr) {
        return KEL_NYXE_Process(handle, nullptr, &output, nullptr, 0, &rect, callback, nullptr, 0, 0);
    }

    Shot shot{capture_of(0)};
    void* handle = nullptr;
    _tag_RAWFrameInfo info{};
    _tag_RAWInputList input{};
    _tag_RAWInputList output{};
    std::vector<std::uint16_t> output_samples;
    __tag_rect rect{};
};

} // namespace

// Besides the code, each case checks that a failed start clears the caller's handle, which is why
// it begins as a pointer to something else. The last sizes probe the arithmetic: 65536 * 65536 is
// 2^32, which is 0 when cut to 32 bits.
TEST(Boundary, InitRefusesWhatTheEngineCannotTake) {
    const struct {
        int state, width, height;
    } cases[] = {{2, 640, 640}, {3, 0, 640},   {3, 640, 0},           {3, -640, 640},
                 {3, 641, 640}, {3, 640, 526}, {3, 1 << 30, 1 << 30}, {3, 65536, 65536}};
    for (const auto& bad : cases) {
        int somewhere = 0;
        void* handle = &somewhere; // as left by a caller that doesn't clear it
        EXPECT_EQ(KEL_NYXE_Init(&handle, 513, bad.state, bad.width, bad.height), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(handle, nullptr);
        EXPECT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_ERR_NOT_READY);
    }
    EXPECT_EQ(KEL_NYXE_Init(nullptr, 513, 3, 640, 640), KEL_NYXE_ERR_INVALID_PARAM);
}

// The first call, with nothing spoiled, shows that the arguments are good, so a later refusal must
// come from the one thing that a case changes.
TEST(Boundary, FramesThatCannotBeUsedAreRefusedWithALogLine) {
    Calls calls;
    ASSERT_EQ(calls.add(), KEL_NYXE_OK);
    // Among the edges are ~0u, which is -1 to signed code, and a pitch of 2^30 bytes, where four
    // rows already make 2^32. The two digital gains of 1e3 are refused for their product of 1e6.
    const std::pair<const char*, std::function<void(Calls&)>> cases[] = {
        {"index", [](Calls& c) { c.input.index = c.input.count; }},
        {"negative index", [](Calls& c) { c.input.index = ~0u; }},
        {"count", [](Calls& c) { c.input.count = 21; }},
        {"state", [](Calls& c) { c.input.camera_state = 4; }},
        {"16 bits", [](Calls& c) { c.input.frames[0].pixelFormat = 0xD21; }},
        {"colour", [](Calls& c) { c.input.frames[0].pixelFormat = 0x201; }},
        {"width", [](Calls& c) { c.input.frames[0].width = kSmall + 2; }},
        {"height", [](Calls& c) { c.input.frames[0].height = kSmall + 2; }},
        {"plane", [](Calls& c) { c.input.frames[0].planes[0] = nullptr; }},
        {"odd plane", [](Calls& c) { ++c.input.frames[0].planes[0]; }},
        {"pitch", [](Calls& c) { c.input.frames[0].pitches[0] = 2 * kSmall - 2; }},
        {"negative pitch", [](Calls& c) { c.input.frames[0].pitches[0] = -2 * kSmall; }},
        {"odd pitch", [](Calls& c) { c.input.frames[0].pitches[0] = 2 * kSmall + 1; }},
        {"pitch beyond counting", [](Calls& c) { c.input.frames[0].pitches[0] = 1 << 30; }},
        {"ev", [](Calls& c) { c.input.ev[0] = kNan; }},
        {"sensor gain", [](Calls& c) { c.info.sensorGain = -1; }},
        {"isp gain", [](Calls& c) { c.info.ispGain = INFINITY; }},
        {"adrc gain", [](Calls& c) { c.info.adrc_gain = kNan; }},
        {"white balance", [](Calls& c) { c.info.wbGain[0] = 0; }},
        {"shutter", [](Calls& c) { c.info.shutter = 0; }},
        {"endless shutter", [](Calls& c) { c.info.shutter = INFINITY; }},
        {"black level", [](Calls& c) { c.info.blackLevel[2] = 1023; }},
        // Finite, but no camera reports them.
        {"sensor gain of 1e30", [](Calls& c) { c.info.sensorGain = 1e30f; }},
        {"isp gain of 1e6", [](Calls& c) { c.info.ispGain = 1e6f; }},
        {"adrc gain of 1e6", [](Calls& c) { c.info.adrc_gain = 1e6f; }},
        {"digital gains of 1e6 together", [](Calls& c) { c.info.ispGain = c.info.adrc_gain = 1e3f; }},
        {"isp gain of 1/100", [](Calls& c) { c.info.ispGain = 0.01f; }},
        {"white balance of 1e6", [](Calls& c) { std::ranges::fill(c.info.wbGain, 1e6f); }},
    };
    const _tag_RAWFrameInfo info = calls.info;
    const _tag_RAWInputList input = calls.input;
    for (const auto& [name, spoil] : cases) {
        // Starting again from the good copies keeps one case's damage out of the next.
        calls.info = info;
        calls.input = input;
        spoil(calls);
        // Empties the log, so that the line counted afterwards belongs to this call alone.
        platform::take_log();
        EXPECT_EQ(calls.add(), KEL_NYXE_ERR_INVALID_PARAM) << name;
        EXPECT_EQ(platform::take_log().size(), 1u) << name;
    }
    EXPECT_EQ(KEL_NYXE_AddOneInputInfo(nullptr, &info, &input), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_AddOneInputInfo(calls.handle, nullptr, &input), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_AddOneInputInfo(calls.handle, &info, nullptr), KEL_NYXE_ERR_INVALID_PARAM);
}

// The counterpart of the refusals above: values that look odd but do occur must pass both the
// adding and the checks at the start of a run. The second case multiplies 128 by 64, a gain of
// 8192 in total.
TEST(Boundary, FramesOfUnusualSensorsAreTaken) {
    const std::pair<const char*, std::function<void(_tag_RAWFrameInfo&)>> cases[] = {
        {"nothing cut to save highlights", [](auto& info) { info.adrc_gain = 0; }},
        {"ISO 400,000 with much of it digital",
         [](auto& info) {
             info.sensorGain = 128;
             info.ispGain = 64;
         }},
        {"candles", [](auto& info) { info.wbGain[3] = 9; }},
        {"green above one", [](auto& info) { std::ranges::fill(info.wbGain, 2.0f); }},
        {"lens", [](auto& info) { info.lscTable[0][0] = 12; }},
        {"black that drifts, another for each colour",
         [](auto& info) {
             std::ranges::copy(std::array{52u, 64u, 70u, 90u}, info.blackLevel);
         }},
    };
    Calls calls;
    for (const auto& [name, change] : cases) {
        calls.shot = Shot(capture_of(0));
        calls.input.count = 7;
        // Frames go in from last to first, since their order is free. Frame 3 gets a black level
        // 12 higher in one position, so the burst also drifts within itself.
        for (int i = 6; i >= 0; --i) {
            calls.choose(i);
            change(calls.info);
            if (i == 3) calls.info.blackLevel[1] += 12;
            EXPECT_EQ(calls.add(), KEL_NYXE_OK) << name;
        }
        // Ends the run from its progress callback. The code for cancelling proves that the capture
        // was accepted, as a refusal would return another one, and spares the test a whole merge.
        const KEL_NYXE_ProgressCallback enough = [](std::int64_t, std::int64_t, void*) -> std::int64_t { return 6; };
        EXPECT_EQ(calls.process(enough), KEL_NYXE_ERR_CANCELLED) << name;
    }
}

// These faults show only when the capture is seen as a whole, so adding the frames has to succeed
// and the run has to refuse. The frames' samples must be the same afterwards.
TEST(Boundary, CapturesThatCannotBeRunAreRefusedUntouched) {
    const std::pair<const char*, std::function<void(Calls&)>> cases[] = {
        {"one frame", [](Calls& c) { c.input.count = 1; }},
        {"frames that never came", [](Calls& c) { c.input.count = 3; }},
        {"one memory for two",
         [](Calls& c) {
             // Sends frame 1 a second time, now starting one row into frame 0's plane, so the two
             // overlap. Index and plane are then put back, because the loop still adds frame 0
             // after this.
             std::uint8_t* const plane = c.input.frames[0].planes[0];
             c.input.index = 1;
             c.input.frames[0].planes[0] += c.input.frames[0].pitches[0]; // all rows but one
             EXPECT_EQ(c.add(), KEL_NYXE_OK);
             c.input.index = 0;
             c.input.frames[0].planes[0] = plane;
         }},
        {"mixed formats", [](Calls& c) { c.input.frames[0].pixelFormat ^= 3; }},
        {"lens gains", [](Calls& c) { c.info.lscTable[2][5] = kNan; }},
        {"lens gains of 1e6", [](Calls& c) { c.info.lscTable[0][7] = 1e6f; }},
        {"black level far above the other's", [](Calls& c) { std::ranges::fill(c.info.blackLevel, 1000); }},
        {"black level far below the other's", [](Calls& c) { c.info.blackLevel[3] = 1; }},
        {"no gain", [](Calls& c) { c.info.sensorGain = 0; }},
        {"no digital gain", [](Calls& c) { c.info.ispGain = 0; }},
        {"next to no digital gain", [](Calls& c) { c.info.ispGain = 0.001f; }},
        {"no output", [](Calls& c) { c.output.count = 0; }},
        {"output plane", [](Calls& c) { c.output.frames[0].planes[0] = nullptr; }},
        {"output format", [](Calls& c) { c.output.frames[0].pixelFormat = 0x701; }},
        {"output size",
         [](Calls& c) {
             // The pitch grows by 4 bytes for the 2 samples, so it still fits the width and the
             // size alone is wrong.
             c.output.frames[0].width += 2;
             c.output.frames[0].pitches[0] += 4;
         }},
        {"output pitch", [](Calls& c) { c.output.frames[0].pitches[0] -= 2; }},
    };
    Calls calls;
    const tools::Capture before = calls.shot.capture();
    const _tag_RAWInputList output = calls.output;
    // A run before any frame was added is refused too.
    EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM);
    for (const auto& [name, spoil] : cases) {
        calls.output = output;
        calls.input.count = 2;
        // Frame 1 goes in unspoiled; the case then changes frame 0, or the count or output that
        // both share. Frames of the round before are replaced.
        calls.choose(1);
        ASSERT_EQ(calls.add(), KEL_NYXE_OK);
        calls.choose(0);
        spoil(calls);
        ASSERT_EQ(calls.add(), KEL_NYXE_OK) << name;
        EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM) << name;
        EXPECT_EQ(calls.shot.capture().frames[0].samples, before.frames[0].samples) << name;
    }
    calls.output = output;
    calls.input.count = 2;
    ASSERT_EQ(calls.add_all(), KEL_NYXE_OK);
    EXPECT_EQ(KEL_NYXE_Process(calls.handle, nullptr, nullptr, nullptr, 0, &calls.rect, nullptr, nullptr, 0, 0),
              KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_Process(calls.handle, nullptr, &calls.output, nullptr, 0, nullptr, nullptr, nullptr, 0, 0),
              KEL_NYXE_ERR_INVALID_PARAM);
}

// Ending the processing works once, and a second call returns 1. Until the next
// KEL_NYXE_PreProcess, adding and running get the code for a context that isn't ready.
TEST(Boundary, CallsOutOfOrderGetTheirCodes) {
    Calls calls;
    EXPECT_EQ(KEL_NYXE_PostProcess(calls.handle), KEL_NYXE_OK);
    EXPECT_EQ(KEL_NYXE_PostProcess(calls.handle), 1);
    EXPECT_EQ(calls.add(), KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(calls.process(), KEL_NYXE_ERR_NOT_READY);
    // Lets one allocation after another fail, the first, then the second and so on, until a start
    // needs fewer than that and the fault is still pending. After each attempt frames are taken
    // exactly if the start succeeded, so a failed start leaves nothing half open and can be
    // repeated.
    for (int allocation = 1; allocation == 1 || !platform::memory_fault().pending(); ++allocation) {
        platform::memory_fault().arm(allocation);
        const int result = KEL_NYXE_PreProcess(calls.handle);
        EXPECT_EQ(calls.add(), result == KEL_NYXE_OK ? KEL_NYXE_OK : KEL_NYXE_ERR_NOT_READY) << allocation;
    }
    // Disarms the fault that the last round left pending, so it can't hit the calls below.
    platform::memory_fault().arm(0);
    EXPECT_EQ(KEL_NYXE_PreProcess(nullptr), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_PostProcess(nullptr), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_Uninit(nullptr), KEL_NYXE_ERR_NOT_READY);

    void* without_mode = nullptr;
    EXPECT_EQ(KEL_NYXE_Init(&without_mode, 0, 3, kSmall, kSmall), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(without_mode, nullptr);
}

// A run uses its frames up: a second one without new frames is refused and leaves the finished
// picture alone.
TEST(Boundary, EachCaptureNeedsFramesOfItsOwn) {
    Calls calls;
    calls.input.count = 7;
    ASSERT_EQ(calls.add_all(), KEL_NYXE_OK);
    calls.output.frames[0].pixelFormat = KEL_NYXE_RAW14 + 2; // only its size matters: it gets the frames' format
    ASSERT_EQ(calls.process(), KEL_NYXE_OK);
    const std::vector<std::uint16_t> picture = calls.output_samples;
    EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(calls.output_samples, picture);

    // The next one is as good, also when the camera leaves the usual black level out.
    calls.shot = Shot(capture_of(0));
    // choose copies the info from the shot, so clearing the levels here reaches every frame that
    // add_all sends. The same picture must come out, which shows that zeros are read as the usual
    // level.
    for (tools::CapturedFrame& frame : calls.shot.capture().frames) std::ranges::fill(frame.info.blackLevel, 0);
    ASSERT_EQ(calls.add_all(), KEL_NYXE_OK);
    ASSERT_EQ(calls.process(), KEL_NYXE_OK);
    EXPECT_EQ(calls.output_samples, picture);
}

// The signal processor works on them.
TEST(Boundary, CopiesOfFramesAreSharedForOneCapture) {
    const Property hard_copy("vendor.telvane.nyxe_isHardCopy", "1");
    Calls calls;
    // Taken before the frames are added, so that copies made while adding would show up in the
    // comparison at the end.
    const Balance before = Balance::now();
    ASSERT_EQ(calls.add_all(), KEL_NYXE_OK);
    // The callback is a plain function pointer, and a lambda can't capture anything then, so the
    // count is static. It is set to 0 apart from its definition, which runs just once even if the
    // test is repeated.
    static long registered;
    registered = 0;
    const KEL_NYXE_ProgressCallback callback = [](std::int64_t, std::int64_t, void*) -> std::int64_t {
        registered = std::max(registered, platform::live_rpc_registrations());
        return KEL_NYXE_ERR_CANCELLED;
    };
    EXPECT_EQ(KEL_NYXE_Process(calls.handle, nullptr, &calls.output, nullptr, 0, &calls.rect, callback, nullptr, 0, 0),
              KEL_NYXE_ERR_CANCELLED);
    // The highest count seen during the run. Cancelling must still give everything back, as the
    // balance on the next line tells.
    EXPECT_EQ(registered, 3) << "two frames and the output";
    EXPECT_EQ(Balance::now(), before);
}

TEST(Boundary, ClosedContextsGiveTheirMemoryBack) {
    // The first number of statm is the size of the address space in pages, here taken as 4 KiB:
    // 256 pages make 1 MiB.
    const auto mapped = [] {
        long pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages * 4 / 1024;
    };
    const long before = mapped();
    for (int i = 0; i < 10; ++i) {
        void* handle = nullptr;
        ASSERT_EQ(KEL_NYXE_Init(&handle, 513, 3, kSmall, kSmall), KEL_NYXE_OK);
        ASSERT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
    }
    // The allowance is below two contexts, 520 MiB, so losing as few as two of the ten would show.
    EXPECT_LT(mapped(), before + 500) << "MiB, of which each context has 260";
}

// The modules cannot take planes that fill whole pages with rows that do not.
TEST(Boundary, SomeFramesDoWithoutTheirLastRows) {
    // 544 * 576 samples of two bytes are 626688 bytes, exactly 153 pages, while a row has 1088
    // bytes and fills none. With 568 rows the plane no longer ends on a page.
    constexpr int kWidth = 544, kHeight = 576, kUsed = 568;
    Shot shot(sim::simulate(sim::street_scene(kWidth, kHeight)));
    ASSERT_EQ(client_run(&shot.client()), KEL_NYXE_OK);
    EXPECT_LE(shot.client().rect.bottom, kUsed);
    // The last row in use must have no zero in it, and the 8 rows after it nothing else: 544 * 8 =
    // 4352 samples.
    const auto end = shot.output().begin() + kWidth * kUsed;
    EXPECT_EQ(std::count(end - kWidth, end, 0), 0);
    EXPECT_EQ(std::count(end, shot.output().end(), 0), kWidth * (kHeight - kUsed));
}

// A capture that was given up leaves no frames to the next one: their memory may be gone.
TEST(Boundary, EachStartForgetsTheFramesBeforeIt) {
    // Both frames are sent, the context is ended and started again, and then only frame 0 comes.
    // If frame 1 had survived the restart, the capture would seem complete and run; instead it is
    // refused, and the old frame's samples stay as they were.
    Calls calls;
    const tools::Capture before = calls.shot.capture();
    ASSERT_EQ(calls.add_all(), KEL_NYXE_OK);
    ASSERT_EQ(KEL_NYXE_PostProcess(calls.handle), KEL_NYXE_OK);
    ASSERT_EQ(KEL_NYXE_PreProcess(calls.handle), KEL_NYXE_OK);
    calls.choose(0);
    ASSERT_EQ(calls.add(), KEL_NYXE_OK);
    EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(calls.shot.capture().frames[1].samples, before.frames[1].samples);
}

// On a context that is kept, without a call between the captures.
TEST(Boundary, NoCaptureGetsFramesOfAnEarlierOne) {
    // Describes one capture of three frames by the frame it lacks, with -1 for none.
    struct Lacking {
        int frame;
        bool refused; // else it never comes
        bool processed;
    };
    // The frame that one capture lacks is there in the other. In the first case frames 0 and 1
    // come, and after the refused run 1 and 2; an old frame 0 that was kept would complete the
    // second set. Cases differ in whether the frame is refused or absent, and whether the first
    // capture is run at all.
    constexpr std::pair<Lacking, Lacking> kCases[] = {
        {{2, false, true}, {0, false, true}},
        {{2, true, false}, {0, true, true}},
        {{1, true, true}, {2, true, true}},
        {{-1, false, false}, {1, false, true}}, // complete, but the camera thought better of it
    };
    for (const auto& [first, second] : kCases) {
        Calls calls;
        calls.input.count = 3;
        for (const Lacking& capture : {first, second}) {
            for (int i = 0; i < 3; ++i) {
                if (i == capture.frame && !capture.refused) continue;
                calls.choose(i);
                // Has to follow choose, which would put the good shutter time back.
                if (i == capture.frame) calls.info.shutter = 0;
                EXPECT_EQ(calls.add(), i == capture.frame ? KEL_NYXE_ERR_INVALID_PARAM : KEL_NYXE_OK);
            }
            if (!capture.processed) continue;
            // Filled with other values first, so that the check below proves that a refused run
            // clears the rectangle.
            calls.rect = {1, 2, 3, 4};
            EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM) << first.frame << ", " << second.frame;
            EXPECT_EQ(calls.rect.right, 0);
        }
    }
}

// The camera sends the next one as its frames come, and needs no call between them.
TEST(Boundary, ACaptureThatWasGivenUpSpoilsNoLaterOne) {
    // Each case sends some frames, gives them up without a call, and then sends a full capture of
    // 7 in another order. The third case gives up a complete one, and the last changes the count
    // from 3 to 7.
    const struct {
        std::vector<int> given_up;
        std::uint32_t count; // of the capture that was given up
        std::vector<int> next;
    } cases[] = {{{0}, 7, {3, 4, 5, 6, 1, 2, 0}},
                 {{5, 2, 0}, 7, {0, 1, 2, 3, 4, 5, 6}},
                 {{6, 5, 4, 3, 2, 1, 0}, 7, {2, 0, 6, 1, 5, 3, 4}},
                 {{1, 0}, 3, {6, 5, 4, 3, 2, 1, 0}}};
    const KEL_NYXE_ProgressCallback enough = [](std::int64_t, std::int64_t, void*) -> std::int64_t { return 6; };
    Calls calls;
    for (const auto& [given_up, count, next] : cases) {
        calls.shot = Shot(capture_of(0));
        calls.input.count = count;
        for (const int frame : given_up) {
            calls.choose(frame);
            // The frames that are given up share one plane, which isn't the next capture's. If one
            // of them were kept, the run would work on this memory.
            calls.input.frames[0].planes[0] = reinterpret_cast<std::uint8_t*>(calls.output_samples.data()); // long gone
            ASSERT_EQ(calls.add(), KEL_NYXE_OK);
        }
        calls.input.count = 7;
        for (const int frame : next) {
            calls.choose(frame);
            ASSERT_EQ(calls.add(), KEL_NYXE_OK);
        }
        // The code for cancelling means that the run got past its checks, so the 7 new frames were
        // taken as a capture of their own.
        EXPECT_EQ(calls.process(enough), KEL_NYXE_ERR_CANCELLED) << "frames of the first: " << given_up.size();
    }
    // Frame 0 is announced as one of 7 and frame 1 as one of 2. Together they would fill the
    // smaller capture, but another count means another capture, so frame 0 doesn't belong to it.
    calls.input.count = 7;
    calls.choose(0);
    ASSERT_EQ(calls.add(), KEL_NYXE_OK);
    calls.input.count = 2;
    calls.choose(1);
    ASSERT_EQ(calls.add(), KEL_NYXE_OK);
    EXPECT_EQ(calls.process(), KEL_NYXE_ERR_INVALID_PARAM) << "frames of captures of 7 and of 2";
}

// Runs with the old value of a closed handle and with null. Either has to be refused with one log
// line, and the rectangle, filled beforehand, has to come back empty so that a caller who
// overlooks the code crops nothing.
TEST(Boundary, AContextThatWasClosedLeavesNoRectangle) {
    Calls calls;
    void* const closed = calls.handle;
    ASSERT_EQ(KEL_NYXE_Uninit(&calls.handle), KEL_NYXE_OK);
    for (void* handle : {closed, static_cast<void*>(nullptr)}) {
        calls.rect = {1, 2, 3, 4};
        platform::take_log();
        EXPECT_EQ(KEL_NYXE_Process(handle, nullptr, &calls.output, nullptr, 0, &calls.rect, nullptr, nullptr, 0, 0),
                  KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(platform::take_log().size(), 1u);
        EXPECT_EQ(calls.rect.right, 0);
        EXPECT_EQ(calls.rect.bottom, 0);
    }
}

// A blob is set for the whole library, without a context, so one that is accepted must still let a
// context start. Junk has to be refused; a damaged blob may pass if the changed byte leaves a
// usable header.
TEST(Boundary, BadTuningBlobsAreRefusedAndCostNoContext) {
    const auto set = [](const std::vector<std::uint8_t>& blob) {
        return KEL_NYXE_SetBinData(static_cast<int>(blob.size()), blob.data());
    };
    const std::vector<std::uint8_t> good = write_blob(table(64));
    // A fixed seed gives the same blobs in every run, so a failing number can be looked up again.
    std::mt19937 random(1);
    int accepted = 0;
    // Even rounds make 1 to 400 random bytes. Odd ones change a byte among the first 20, where
    // write_blob puts the mark, version, format, row length and rows; the exclusive or with 1..255
    // can't leave it as it was.
    for (int i = 0; i < 3000; ++i) { // junk, and blobs of which a few bytes are damaged
        std::vector<std::uint8_t> blob = i % 2 == 0 ? std::vector<std::uint8_t>(1 + random() % 400) : good;
        if (i % 2 == 0)
            for (std::uint8_t& byte : blob) byte = static_cast<std::uint8_t>(random());
        else
            blob[random() % 20] ^= static_cast<std::uint8_t>(1 + random() % 255);
        const bool junk = i % 2 == 0;
        const int result = set(blob);
        EXPECT_TRUE(result == KEL_NYXE_ERR_INVALID_PARAM || (!junk && result == KEL_NYXE_OK)) << i;
        if (result != KEL_NYXE_OK) continue;
        ++accepted;
        void* handle = nullptr;
        ASSERT_EQ(KEL_NYXE_Init(&handle, 513, 3, kSmall, kSmall), KEL_NYXE_OK);
        ASSERT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
    }
    // 1500 of the 3000 blobs are damaged ones, so at least a third of these must be refused.
    EXPECT_LT(accepted, 1000) << "such as a later version, or another width";
    EXPECT_EQ(KEL_NYXE_SetBinData(0, good.data()), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KEL_NYXE_SetBinData(200, nullptr), KEL_NYXE_ERR_INVALID_PARAM);
    // Comes last so that later tests start with a good blob in place.
    EXPECT_EQ(set(good), KEL_NYXE_OK);
}

// With the property set, the output has to be a copy of the third frame. Rows are compared one at
// a time over 2 * kSmall bytes, because what stands in the 24 samples of padding doesn't matter,
// and the rectangle must span the whole width.
TEST(Boundary, BypassReturnsFrameTwo) {
    const Property bypass("vendor.camera.telvane.nyxe.bypass", "A");
    for (const int padding : {0, 24}) {
        Shot shot(capture_of(padding));
        ASSERT_EQ(client_run(&shot.client()), KEL_NYXE_OK);
        const tools::Capture& sent = capture_of(padding);
        for (int y = 0; y < kSmall; ++y) {
            const auto offset = static_cast<std::size_t>(y * (kSmall + padding));
            ASSERT_EQ(std::memcmp(&shot.output()[offset], &sent.frames[2].samples[offset], 2 * kSmall), 0) << y;
        }
        EXPECT_EQ(shot.client().rect.right, kSmall);
    }
}

// The property may change while a context lives: the context keeps the mode that it was made for.
TEST(Boundary, BypassHoldsForTheWholeContext) {
    // This context starts before the property is set, so it keeps the normal mode; the one in the
    // block below starts in bypass. The property's object goes at the end of the block, and the
    // first context must still start its processing after that.
    Calls calls;
    {
        const Property bypass("vendor.camera.telvane.nyxe.bypass", "A");
        void* passing = nullptr;
        ASSERT_EQ(KEL_NYXE_Init(&passing, 513, 3, kSmall, kSmall), KEL_NYXE_OK);
        const auto process = [&] {
            return KEL_NYXE_Process(passing, nullptr, &calls.output, nullptr, 0, &calls.rect, nullptr, nullptr, 0, 0);
        };
        // The bypass wants frame 2, and takes it although the list's count is still 2; a normal
        // context refuses an index equal to the count.
        calls.input.index = 2;
        // One sample too short for a row. The refused frame must not be kept, so the run after it
        // has nothing to return.
        calls.input.frames[0].pitches[0] -= 2;
        EXPECT_EQ(KEL_NYXE_AddOneInputInfo(passing, &calls.info, &calls.input), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(process(), KEL_NYXE_ERR_INVALID_PARAM) << "without a frame";
        calls.input.frames[0].pitches[0] += 2;
        EXPECT_EQ(KEL_NYXE_AddOneInputInfo(passing, &calls.info, &calls.input), KEL_NYXE_OK);
        EXPECT_EQ(process(), KEL_NYXE_OK);
        EXPECT_EQ(process(), KEL_NYXE_ERR_INVALID_PARAM) << "the frame was another capture's";
        // The frame is sent again because the run before used it up. That leaves the output's
        // short pitch as the one reason to refuse.
        EXPECT_EQ(KEL_NYXE_AddOneInputInfo(passing, &calls.info, &calls.input), KEL_NYXE_OK);
        calls.output.frames[0].pitches[0] -= 2;
        EXPECT_EQ(process(), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(KEL_NYXE_Uninit(&passing), KEL_NYXE_OK);
        // Closing again returns success here, while the first test gets another code for a handle
        // that was never started.
        EXPECT_EQ(KEL_NYXE_Uninit(&passing), KEL_NYXE_OK);
    }
    EXPECT_EQ(KEL_NYXE_PreProcess(calls.handle), KEL_NYXE_OK);
}

// Starts from an even grey, 100 above black, so that differences in the result come from the
// gains. Black is taken off and the rest stretched to 10 bits: with a black of 64 the middle
// becomes 100 * 1023 / 959, about 107, and the corner must be over a quarter brighter.
TEST(Boundary, CorrectImageEvensOutTheLens) {
    Calls calls;
    const int black = static_cast<int>(calls.info.blackLevel[0]);
    for (std::uint16_t& sample : calls.output_samples) sample = static_cast<std::uint16_t>(black + 100);
    calls.info.ispGain = 1;
    ASSERT_EQ(KEL_NYXE_CorrectImage(calls.handle, &calls.info, &calls.output), KEL_NYXE_OK);
    const int corner = calls.output_samples.front();
    const int middle = calls.output_samples[kSmall * kSmall / 2 + kSmall / 2];
    EXPECT_NEAR(middle, 100 * 1023 / (1023 - black), 3);
    EXPECT_GT(corner, middle * 5 / 4);

    // A small image, and no word of how it was taken.
    calls.output.frames[0].width = calls.output.frames[0].height = 64;
    // Zeros that would make KEL_NYXE_AddOneInputInfo refuse a frame are accepted here.
    calls.info.shutter = calls.info.sensorGain = calls.info.wbGain[0] = 0;
    EXPECT_EQ(KEL_NYXE_CorrectImage(calls.handle, &calls.info, &calls.output), KEL_NYXE_OK);

    // A missing handle gets the code for not being ready, other missing arguments the one for a
    // bad parameter.
    EXPECT_EQ(KEL_NYXE_CorrectImage(nullptr, &calls.info, &calls.output), KEL_NYXE_ERR_NOT_READY);
    EXPECT_EQ(KEL_NYXE_CorrectImage(calls.handle, nullptr, &calls.output), KEL_NYXE_ERR_INVALID_PARAM);
    calls.info.blackLevel[1] = 1023;
    EXPECT_EQ(KEL_NYXE_CorrectImage(calls.handle, &calls.info, &calls.output), KEL_NYXE_ERR_INVALID_PARAM);
    // Back to a level that is taken, so that the next refusal comes from the format.
    calls.info.blackLevel[1] = 0;
    calls.output.frames[0].pixelFormat = 0x701;
    EXPECT_EQ(KEL_NYXE_CorrectImage(calls.handle, &calls.info, &calls.output), KEL_NYXE_ERR_INVALID_PARAM);
}

// A constant gain for each channel takes the lens's shape out of the picture, so the result at a
// position tells which channel was used for it. In GRBG the first sample is Gr and has to get
// 1.25, the next is R and gets 1.
TEST(Boundary, CorrectImageFindsTheColoursOfEveryBayerOrder) {
    constexpr float kGains[] = {1, 1.25f, 1.5f, 2}; // R, Gr, Gb, B
    constexpr struct {
        _tag_KEL_BAYER_ORDER order;
        float gains[4]; // of the first cell, in raster order
    } kCases[] = {{ZBP_RGGB, {1, 1.25f, 1.5f, 2}},
                  {ZBP_GRBG, {1.25f, 1, 2, 1.5f}},
                  {ZBP_GBRG, {1.5f, 2, 1, 1.25f}},
                  {ZBP_BGGR, {2, 1.5f, 1.25f, 1}}};
    Calls calls;
    calls.info.ispGain = 1;
    calls.info.bEnableLSC = 1;
    for (int channel = 0; channel < 4; ++channel) std::ranges::fill(calls.info.lscTable[channel], kGains[channel]);
    for (const auto& [order, gains] : kCases) {
        const int black = static_cast<int>(calls.info.blackLevel[0]);
        // The image is corrected in place, so each order needs a fresh grey.
        std::ranges::fill(calls.output_samples, static_cast<std::uint16_t>(black + 100));
        calls.output.frames[0].pixelFormat = std::uint32_t{KEL_NYXE_RAW10} + order;
        ASSERT_EQ(KEL_NYXE_CorrectImage(calls.handle, &calls.info, &calls.output), KEL_NYXE_OK);
        // Positions 0 to 3 walk the first cell: position 2 is row 1, column 0, which is sample
        // kSmall.
        for (int position = 0; position < 4; ++position)
            EXPECT_NEAR(calls.output_samples[static_cast<std::size_t>(position / 2 * kSmall + position % 2)],
                        gains[position] * 100 * 1023 / static_cast<float>(1023 - black), 2)
                << "order " << order << ", position " << position;
    }
}
