// Captures where the system has no thread left to give.
#include <atomic>
#include <cerrno>
#include <cstdlib>

#include <pthread.h>

#include <gtest/gtest.h>

#include "client.h"

namespace {
std::atomic<int> refused = 0;
}

// Takes the place of the system's own.
extern "C" int pthread_create(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*) noexcept {
    ++refused;
    return EAGAIN;
}

TEST(NoThread, PicturesAreMadeOnTheCallersThread) {
    setenv("OCL_ICD_VENDORS", "/nowhere", 1); // a GPU's driver may need threads of its own
    const int result = client_run_drawn(640, 528, 5);
    EXPECT_TRUE(result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED) << result;
    EXPECT_GT(refused, 0);
}
