/*
 * Serves ION calls with ordinary file descriptors and mmap, and records cache requests instead of
 * carrying them out. The requests gather in one list for the whole process, under a lock, until
 * take_ion_syncs() collects them. ion_fault() can make an allocation, a mapping or a cache request
 * fail.
 */
#include "ion_mtk/ion_mtk.h"

#include <mutex>
#include <utility>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "ion/blocks.h"
#include "ion/ion_test.h"
#include "ion_mtk/ion_mtk_test.h"

namespace {

std::mutex g_lock;

std::vector<IonCacheRequest>& syncs() {
    static std::vector<IonCacheRequest> all;
    return all;
}

} // namespace

int mt_ion_open(const char*) { return open("/dev/null", O_RDONLY | O_CLOEXEC); }

// Handle 0 stands for failure, so handle and return value agree: 0 comes with -1.
int ion_alloc_mm(int, std::size_t bytes, std::size_t, unsigned, int* handle) {
    *handle = platform::ion_fault().strikes() ? 0 : platform::make_ion_block(bytes);
    return *handle == 0 ? -1 : 0;
}

void* ion_mmap(int, void* address, std::size_t bytes, int protection, int flags, int share, off_t offset) {
    if (platform::ion_fault().strikes()) return MAP_FAILED;
    void* mapping = mmap(address, bytes, protection, flags, share, offset);
    if (mapping != MAP_FAILED) platform::count_ion_mapping(1);
    return mapping;
}

int ion_munmap(int, void* address, std::size_t bytes) {
    platform::count_ion_mapping(-1);
    return munmap(address, bytes);
}

int ion_share_close(int, int share) { return close(share); }

// All processors of the host see the same memory: what a phone must do is only noted.
int ion_custom_ioctl(int, unsigned command, void* request) {
    if (command != 0 || platform::ion_fault().strikes()) return -1;
    const std::lock_guard guard(g_lock);
    syncs().push_back(*static_cast<const IonCacheRequest*>(request));
    return 0;
}

namespace platform {

std::vector<IonCacheRequest> take_ion_syncs() {
    const std::lock_guard guard(g_lock);
    // Leaves an empty list behind, so that a request is handed out once.
    return std::exchange(syncs(), {});
}

} // namespace platform
