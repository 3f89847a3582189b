#include <cstring>
#include <vector>

#include <gtest/gtest.h>

#include "android/android_system.h"
#include "android/android_test.h"
#include "cdsprpc/cdsprpc.h"
#include "cdsprpc/cdsprpc_test.h"
#include "ostrel/ostrel.h"
#include "ostrel/ostrel_test.h"

TEST(Properties, MissingOnesAreEmptyAndLongOnesAreCut) {
    char value[kPropertyValueMax];
    EXPECT_EQ(__system_property_get("vendor.missing", value), 0);
    EXPECT_STREQ(value, "");
    platform::set_property("vendor.long", std::string(200, 'x'));
    EXPECT_EQ(__system_property_get("vendor.long", value), kPropertyValueMax - 1);
    platform::set_property("vendor.long", "");
}

TEST(Memory, ManagerHandsOutItsBufferAndTakesItBack) {
    std::vector<char> buffer(4096 + 64);
    void* manager = OstMemMgrCreate(buffer.data(), static_cast<std::int64_t>(buffer.size()));
    ASSERT_NE(manager, nullptr);
    void* first = OstMemAlloc(manager, 0);
    void* second = OstMemAlloc(manager, 3000);
    ASSERT_NE(first, nullptr);
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(second) % 64, 0u);
    EXPECT_EQ(OstMemAlloc(manager, 3000), nullptr);
    OstMemFree(manager, second);
    second = OstMemAlloc(manager, 3000);
    EXPECT_NE(second, nullptr);
    std::memset(second, 1, 3000);
    EXPECT_EQ(platform::live_memory_blocks(), 2);
    OstMemFree(manager, first);
    OstMemFree(manager, second);
    OstMemMgrDestroy(manager);
    EXPECT_EQ(platform::live_memory_blocks(), 0);
    EXPECT_EQ(platform::live_memory_managers(), 0);
}

TEST(Memory, ArmedFailureStrikesOnce) {
    platform::memory_fault().arm(2);
    void* first = OstMemAlloc(nullptr, 8);
    EXPECT_NE(first, nullptr);
    EXPECT_EQ(OstMemAlloc(nullptr, 8), nullptr);
    void* third = OstMemAlloc(nullptr, 8);
    EXPECT_NE(third, nullptr);
    OstMemFree(nullptr, first);
    OstMemFree(nullptr, third);
}

TEST(FastRpc, KnowsItsOwnBlocksAlone) {
    void* block = rpcmem_alloc(kRpcSystemHeap, kRpcDefaultFlags, 10000);
    ASSERT_NE(block, nullptr);
    EXPECT_GT(rpcmem_to_fd(block), 0);
    int own = 0;
    EXPECT_EQ(rpcmem_to_fd(&own), -1);
    remote_register_buf(block, 10000, rpcmem_to_fd(block));
    EXPECT_EQ(platform::live_rpc_registrations(), 1);
    remote_register_buf(block, 10000, -1);
    rpcmem_free(block);
    EXPECT_EQ(platform::live_rpc_registrations(), 0);
    EXPECT_EQ(platform::live_rpc_blocks(), 0);
}
