// Captures where the system gives fewer threads or less memory than the library asks for. Each runs in a process of its
// own, since a process keeps what it got.
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fstream>

#include <dlfcn.h>
#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "client.h"
#include "qnnhtp/qnnhtp_test.h"

namespace {

constexpr int kNever = 1 << 20;

// The calls, counted from 1, that get no thread.
std::atomic<int> g_first_refused = kNever;
std::atomic<int> g_last_refused = kNever;
std::atomic<int> g_calls = 0;

// Ends the process with 0 when there is a picture, or the code that will do as well.
[[noreturn]] void take_picture(int also_good = KEL_NYXE_OK) {
    constexpr unsigned kPatience = 600; // seconds
    alarm(kPatience);
    setenv("OCL_ICD_VENDORS", "/nowhere", 1); // a GPU's driver may need threads of its own
    const int result = client_run_drawn(528, 528, 4);
    _exit(result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED || result == also_good ? 0 : 1);
}

void refuse_and_take_picture(int first, int last) {
    g_first_refused = first;
    g_last_refused = last;
    take_picture();
}

// `mebibytes` beyond what the process has mapped already.
void limit_memory_and_take_picture(rlim_t mebibytes) {
    rlim_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const rlim_t bytes = pages * static_cast<rlim_t>(sysconf(_SC_PAGESIZE)) + (mebibytes << 20);
    const rlimit limit = {bytes, bytes};
    if (setrlimit(RLIMIT_AS, &limit) != 0) _exit(2);
    platform::htp_init_fault().arm(1); // the stand-in's networks stand on a library that does not survive this
    take_picture(KEL_NYXE_ERR_NO_MEMORY);
}

[[noreturn]] void take_pictures_while_the_tensor_processor_hangs() {
    platform::set_htp_hangs(true);
    for (int i = 0; i < 2; ++i) {
        const int result = client_run_drawn(528, 528, 4);
        if (result != KEL_NYXE_OK && result != KEL_NYXE_MERGED_NOT_FUSED) _exit(1);
    }
    take_picture();
}

// The limit counts every process and thread of a user and does not bind root, so this becomes a user that has none.
void limit_and_take_picture(rlim_t processes) {
    constexpr uid_t kNobodyElse = 61234;
    const rlimit limit = {processes, processes};
    if (setrlimit(RLIMIT_NPROC, &limit) != 0 || setuid(kNobodyElse) != 0) _exit(2);
    take_picture();
}

} // namespace

// Takes the place of the system's own.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*body)(void*),
                              void* argument) noexcept {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    const int call = ++g_calls;
    if (call >= g_first_refused && call <= g_last_refused) return EAGAIN;
    return create(thread, attributes, body, argument);
}

TEST(Limits, PictureIsMadeWithTheThreadsThatThereAre) {
    for (const int first : {1, 2, 5, 9})
        EXPECT_EXIT(refuse_and_take_picture(first, kNever), testing::ExitedWithCode(0), "") << "from call " << first;
}

TEST(Limits, OneThreadThatIsRefusedDoesNoHarm) {
    for (const int call : {1, 2, 8, 9})
        EXPECT_EXIT(refuse_and_take_picture(call, call), testing::ExitedWithCode(0), "") << "call " << call;
}

TEST(Limits, PictureIsMadeWithinTheUsersProcesses) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can become a user without other processes";
    for (const rlim_t processes : {1, 2, 3, 7})
        EXPECT_EXIT(limit_and_take_picture(processes), testing::ExitedWithCode(0), "") << processes << " processes";
}

TEST(Limits, ATensorProcessorThatHangsIsGivenUp) {
    EXPECT_EXIT(take_pictures_while_the_tensor_processor_hangs(), testing::ExitedWithCode(0), "");
}

TEST(Limits, MemoryThatRunsOutGivesACode) {
    for (const rlim_t mebibytes : {200, 270, 290, 330, 400, 600})
        EXPECT_EXIT(limit_memory_and_take_picture(mebibytes), testing::ExitedWithCode(0), "") << mebibytes << " MiB";
}
