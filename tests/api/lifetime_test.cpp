// A camera process takes pictures for hours: nothing of a capture may stay behind, whatever went wrong in it.
#include <fstream>
#include <limits>
#include <string>
#include <tuple>

#include <malloc.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "cdsprpc/cdsprpc_test.h"
#include "fixture.h"
#include "ostrel/ostrel_test.h"
#include "qnnhtp/qnnhtp_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;
namespace tools = nyxe::tools;

namespace {

constexpr Balance kNothing{};

// Sanitizers make every capture many times slower: their builds try one call in so many.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kCallStep = 7;
#else
constexpr int kCallStep = 1;
#endif
constexpr char kHardCopy[] = "vendor.telvane.nyxe_isHardCopy";

bool has_picture(int result) { return result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED; }

const tools::Capture& small_capture() {
    static const tools::Capture capture =
        sim::simulate(sim::street_scene(kSmall, kSmall), {.exposures = {{-4}, {-2}, {}, {}}});
    return capture;
}

// A network takes longer than the rest of the capture, and it is the platform's.
class Lifetime : public testing::Test {
protected:
    void SetUp() override { platform::set_htp_idle(true); }
    void TearDown() override { platform::set_htp_idle(false); }
};

std::size_t heap_in_use() {
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

int run_small() { return client_run(&Shot(small_capture()).client()); }

} // namespace

TEST_F(Lifetime, TenCapturesLeaveNothingBehind) {
    const tools::Capture capture = sim::simulate(sim::street_scene(1024, 768));
    for (const char* copied : {"0", "1"}) {
        const Property hard_copy(kHardCopy, copied);
        for (int run = 0; run < 5; ++run) {
            Shot shot(capture);
            EXPECT_TRUE(has_picture(client_run(&shot.client())));
            EXPECT_EQ(Balance::now(), kNothing);
        }
    }
}

// A camera keeps its context for hours, and has other uses for the memory.
TEST_F(Lifetime, StoppingTheEngineGivesBackWhatItTook) {
    const auto capture_and_stop = [](void* handle, bool given_up) {
        Shot shot(small_capture());
        ClientCapture& client = shot.client();
        if (given_up) client.frames[3].ev = std::numeric_limits<float>::quiet_NaN(); // which is refused
        const int result = client_run_in(handle, &client);
        EXPECT_TRUE(given_up ? result == KEL_NYXE_ERR_INVALID_PARAM : has_picture(result)) << result;
        EXPECT_EQ(KEL_NYXE_PostProcess(handle), KEL_NYXE_OK);
    };
    run_small(); // what the first capture of a process sets up stays
    constexpr std::size_t kHalfFrame = kSmall * kSmall;
    for (const char* copied : {"0", "1"}) {
        const Property hard_copy(kHardCopy, copied);
        void* handle = nullptr;
        ASSERT_EQ(KEL_NYXE_Init(&handle, 544, 3, kSmall, kSmall), KEL_NYXE_OK);
        const Balance opened = Balance::now();
        const std::size_t heap = heap_in_use();
        for (const bool given_up : {false, true}) {
            capture_and_stop(handle, given_up);
            EXPECT_EQ(Balance::now(), opened) << "frames copied: " << copied << ", given up: " << given_up;
            EXPECT_LT(heap_in_use(), heap + kHalfFrame) << "frames copied: " << copied << ", given up: " << given_up;
        }
        EXPECT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
    }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what is free
// An open context keeps its engine for the next capture, but not the memory that the last one worked in.
TEST_F(Lifetime, AWaitingContextHoldsLittleMoreThanAStoppedOne) {
    constexpr int kWidth = 2048, kHeight = 1536, kLittle = 10; // frames; what the work took is twice that
    const auto resident = [] {
        long pages = 0;
        std::ifstream("/proc/self/statm") >> pages >> pages;
        return pages * sysconf(_SC_PAGESIZE) / (2 * kWidth * kHeight);
    };
    Shot first(sim::simulate(sim::street_scene(kWidth, kHeight))), second(first.capture());
    void* handle = nullptr;
    ASSERT_EQ(KEL_NYXE_Init(&handle, 544, 3, kWidth, kHeight), KEL_NYXE_OK);
    EXPECT_TRUE(has_picture(client_run_in(handle, &first.client())));
    EXPECT_EQ(KEL_NYXE_PostProcess(handle), KEL_NYXE_OK);
    const long stopped = resident();
    EXPECT_TRUE(has_picture(client_run_in(handle, &second.client())));
    for (int i = 0; i < 10000 && resident() > stopped + kLittle; ++i)
        usleep(10000); // the caller has the picture already
    EXPECT_LE(resident(), stopped + kLittle);
    EXPECT_EQ(KEL_NYXE_Uninit(&handle), KEL_NYXE_OK);
}
#endif

// One call after another of those that the platform may refuse. Memory is asked for many times: these calls are shared
// among several tests.
struct Refusals {
    const char* name;
    platform::Fault& (*fault)();
    int share = 0, shares = 1;
    bool for_denoiser = false;
};

class PlatformFailure : public Lifetime, public testing::WithParamInterface<std::tuple<Refusals, const char*>> {};

TEST_P(PlatformFailure, LeavesNothingBehind) {
    const auto& [refusals, copied] = GetParam();
    const Property hard_copy(kHardCopy, copied);
    platform::Fault& fault = refusals.fault();
    for (int call = 1 + refusals.share * kCallStep;; call += refusals.shares * kCallStep) {
        fault.arm(call);
        const int result = run_small();
        const bool all_tried = fault.pending();
        fault.arm(0);
        if (refusals.for_denoiser) {
            EXPECT_TRUE(has_picture(result)) << "without the denoiser, call " << call;
        }
        EXPECT_EQ(Balance::now(), kNothing) << "call " << call << " failed, result " << result;
        if (all_tried) break;
    }
}

std::string name_of(const testing::TestParamInfo<PlatformFailure::ParamType>& test) {
    const auto& [refusals, copied] = test.param;
    return refusals.name + std::string(*copied == '1' ? "Copied" : "");
}

INSTANTIATE_TEST_SUITE_P(
    Lifetime, PlatformFailure,
    testing::Combine(testing::Values(Refusals{"Memory0", platform::memory_fault, 0, 4},
                                     Refusals{"Memory1", platform::memory_fault, 1, 4},
                                     Refusals{"Memory2", platform::memory_fault, 2, 4},
                                     Refusals{"Memory3", platform::memory_fault, 3, 4},
                                     Refusals{"SharedMemory", platform::rpc_fault},
                                     Refusals{"DenoiserStart", platform::htp_init_fault, 0, 1, true},
                                     Refusals{"DenoiserRun", platform::htp_execute_fault, 0, 1, true}),
                     testing::Values("0", "1")),
    name_of);
