// The large block in which the processor denoises, and the manager that hands out parts of it; all else takes memory
// from the heap. The system gives pages only to what is touched.
#pragma once

#include <cstdint>

#include <malloc.h>
#include <sys/mman.h>

#include "ostrel/ostrel.h"

namespace nyxe {

class WorkingMemory {
public:
    WorkingMemory() = default;
    WorkingMemory(const WorkingMemory&) = delete;
    WorkingMemory& operator=(const WorkingMemory&) = delete;
    ~WorkingMemory() {
        close_manager();
        if (block_ != nullptr) munmap(block_, static_cast<std::size_t>(bytes_));
    }

    bool map(std::int64_t bytes) {
        void* block =
            mmap(nullptr, static_cast<std::size_t>(bytes), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (block == MAP_FAILED) return false;
        block_ = block;
        bytes_ = bytes;
        return true;
    }
    bool mapped() const { return block_ != nullptr; }

    bool open_manager() {
        manager_ = OstMemMgrCreate(block_, bytes_);
        return manager_ != nullptr;
    }
    void close_manager() {
        if (manager_ != nullptr) OstMemMgrDestroy(manager_);
        manager_ = nullptr;
    }
    void* manager() const { return manager_; }

private:
    void* block_ = nullptr;
    std::int64_t bytes_ = 0;
    void* manager_ = nullptr;
};

// Heaps keep large blocks that were freed, and a camera has other uses for them.
inline void return_free_memory() {
#if defined(M_PURGE)
    mallopt(M_PURGE, 0);
#elif !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // Under sanitizers, which have a heap of their own, two threads at once would set up the system's.
    malloc_trim(0);
#endif
}

} // namespace nyxe
