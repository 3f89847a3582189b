/*
 * Replaces the global operator new and OpenCV's allocator with ones that count requests and refuse
 * a chosen run of them. Requests through operator new count only if the calling code lies in the
 * library's executable segment, while those through cv::fastMalloc count whoever asks. Both share
 * one counter, which arming sets back to zero. All blocks come from posix_memalign, so that free
 * can take back each of them.
 */
#include "heap_fault.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

#include <link.h>

#include <opencv2/core.hpp>

namespace {

struct Range {
    std::uintptr_t begin = 0;
    std::uintptr_t end = 0;
};

std::atomic<long> g_count{0};
std::atomic<long> g_struck{0};
std::atomic<long> g_in_a_row{0};

// That of libnyxe.so, or of the program itself where the library is built into it.
Range library_code() {
    Range range;
    dl_iterate_phdr(
        [](dl_phdr_info* info, std::size_t, void* found) {
            // The program has an empty name and is taken first, as a fallback. The search goes on
            // after it, and a libnyxe.so found later overwrites the range and ends the search.
            const bool program = info->dlpi_name[0] == '\0' && static_cast<Range*>(found)->end == 0;
            const bool library = std::strstr(info->dlpi_name, "libnyxe.so") != nullptr;
            if (!program && !library) return 0;
            for (int i = 0; i < info->dlpi_phnum; ++i) {
                const auto& segment = info->dlpi_phdr[i];
                const std::uintptr_t begin = info->dlpi_addr + segment.p_vaddr;
                if (segment.p_type == PT_LOAD && (segment.p_flags & PF_X) != 0)
                    *static_cast<Range*>(found) = {begin, begin + segment.p_memsz};
            }
            return library ? 1 : 0;
        },
        &range);
    return range;
}

// With g_struck at 5 and g_in_a_row at 2, requests 5 and 6 fail and 7 succeeds. Zero in g_struck
// disarms the fault, but counting goes on. The difference is compared because first + g_in_a_row
// would overflow for a run of the greatest long.
bool strikes() {
    const long count = ++g_count, first = g_struck;
    return first > 0 && count >= first && count - first < g_in_a_row;
}

// The range is looked up once, at the first call, so the library must be loaded by then. The
// address is tested first: requests from elsewhere must not move the counter.
bool strikes(void* caller) {
    static const Range library = library_code();
    const auto address = reinterpret_cast<std::uintptr_t>(caller);
    return address >= library.begin && address < library.end && strikes();
}

// posix_memalign takes no alignment below a pointer's size, and at least one byte is asked for
// because operator new must not return null for zero bytes.
void* allocate(std::size_t bytes, std::size_t alignment) {
    void* block = nullptr;
    return posix_memalign(&block, std::max(alignment, sizeof(void*)), std::max<std::size_t>(bytes, 1)) == 0 ? block
                                                                                                            : nullptr;
}

void* allocate_or_throw(std::size_t bytes, std::size_t alignment, void* caller) {
    void* block = strikes(caller) ? nullptr : allocate(bytes, alignment);
    if (block == nullptr) throw std::bad_alloc();
    return block;
}

constexpr std::size_t kPlain = alignof(std::max_align_t);

} // namespace

void nyxe::test::arm_heap_fault(long n, long in_a_row) {
    g_struck = n;
    g_in_a_row = in_a_row;
    g_count = 0;
}

long nyxe::test::heap_allocations() { return g_count; }

// The return address is taken here, in the operator itself: one call deeper it would lie in this
// file.
void* operator new(std::size_t bytes) { return allocate_or_throw(bytes, kPlain, __builtin_return_address(0)); }
void* operator new[](std::size_t bytes) { return allocate_or_throw(bytes, kPlain, __builtin_return_address(0)); }
void* operator new(std::size_t bytes, std::align_val_t alignment) {
    return allocate_or_throw(bytes, static_cast<std::size_t>(alignment), __builtin_return_address(0));
}
void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
    return strikes(__builtin_return_address(0)) ? nullptr : allocate(bytes, kPlain);
}
void* operator new[](std::size_t bytes, const std::nothrow_t&) noexcept {
    return strikes(__builtin_return_address(0)) ? nullptr : allocate(bytes, kPlain);
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete[](void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }
void operator delete[](void* block, std::size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, std::size_t, std::align_val_t) noexcept { std::free(block); }

void* cv::fastMalloc(std::size_t bytes) {
    void* block = strikes() ? nullptr : allocate(bytes, 64);
    if (block == nullptr) CV_Error(cv::Error::StsNoMem, "out of memory");
    return block;
}
void cv::fastFree(void* block) { std::free(block); }
