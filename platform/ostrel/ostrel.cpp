/*
 * Hands out blocks aligned to 64 bytes, from the heap or from a manager that divides up a buffer
 * of the caller's. A block must be released with the manager pointer it was allocated with, since
 * that pointer alone decides between free() and Manager::release(). Two atomic counters follow the
 * blocks and managers that are out, for tests to read.
 */
#include "ostrel/ostrel.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <new>

#include "ostrel/ostrel_test.h"

namespace {

constexpr std::int64_t kAlignment = 64;

std::atomic<long> g_blocks{0};
std::atomic<long> g_managers{0};

std::int64_t round_up(std::int64_t bytes) { return (bytes + kAlignment - 1) / kAlignment * kAlignment; }

// First fit over one buffer. Its list of blocks is kept beside the buffer, so that a write past the end of a block
// damages another block's contents at worst.
class Manager {
public:
    // Skips up to 63 bytes to reach an aligned base: 256 bytes at 0x1010 give base 0x1040 and size
    // 208.
    Manager(void* buffer, std::int64_t bytes) {
        const auto start = reinterpret_cast<std::uintptr_t>(buffer);
        const std::uintptr_t aligned = (start + kAlignment - 1) / kAlignment * kAlignment;
        base_ = reinterpret_cast<std::uint8_t*>(aligned);
        size_ = bytes - static_cast<std::int64_t>(aligned - start);
    }

    void* allocate(std::int64_t bytes) {
        const std::int64_t wanted = round_up(std::max<std::int64_t>(bytes, 1));
        const std::lock_guard guard(lock_);
        // The map is sorted by offset, and `offset` is the end of the block before. With 64-byte
        // blocks at 0 and 192, a request for 100 becomes 128 and fits the gap at 64.
        std::int64_t offset = 0;
        for (const auto& [used, length] : blocks_) {
            if (used - offset >= wanted) break;
            offset = used + length;
        }
        // Decides about the space after the last block; a gap found above passes, as it ends where
        // a block begins.
        if (wanted > size_ - offset) return nullptr;
        blocks_[offset] = wanted;
        return base_ + offset;
    }

    bool release(void* block) {
        const std::lock_guard guard(lock_);
        // Finds just the start of a live block: a second release gives false.
        return blocks_.erase(static_cast<std::uint8_t*>(block) - base_) == 1;
    }

private:
    std::mutex lock_;
    std::uint8_t* base_;
    std::int64_t size_;
    std::map<std::int64_t, std::int64_t> blocks_; // offset to length
};

} // namespace

void* OstMemAlloc(void* manager, std::int64_t bytes) {
    if (bytes < 0 || platform::memory_fault().strikes()) return nullptr;
    void* block = nullptr;
    if (manager != nullptr)
        block = static_cast<Manager*>(manager)->allocate(bytes);
    else if (posix_memalign(&block, kAlignment, static_cast<std::size_t>(std::max<std::int64_t>(bytes, 1))) != 0)
        block = nullptr;
    if (block != nullptr) ++g_blocks;
    return block;
}

void OstMemFree(void* manager, void* block) {
    if (block == nullptr) return;
    if (manager == nullptr)
        std::free(block);
    else if (!static_cast<Manager*>(manager)->release(block))
        std::abort(); // not a block of this manager: the caller is broken
    --g_blocks;
}

void OstMemSet(void* block, std::int32_t value, std::int64_t bytes) {
    std::memset(block, value, static_cast<std::size_t>(bytes));
}

void OstMemCpy(void* to, const void* from, std::int64_t bytes) {
    std::memcpy(to, from, static_cast<std::size_t>(bytes));
}

void* OstMemMgrCreate(void* buffer, std::int64_t bytes) {
    // At least 64 bytes, so that size_ stays positive after the skip to an aligned base.
    if (buffer == nullptr || bytes < kAlignment || platform::memory_fault().strikes()) return nullptr;
    auto* manager = new (std::nothrow) Manager(buffer, bytes);
    if (manager != nullptr) ++g_managers;
    return manager;
}

void OstMemMgrDestroy(void* manager) {
    if (manager == nullptr) return;
    delete static_cast<Manager*>(manager);
    --g_managers;
}

namespace platform {

Fault& memory_fault() {
    static Fault fault;
    return fault;
}

long live_memory_blocks() { return g_blocks; }
long live_memory_managers() { return g_managers; }

} // namespace platform
