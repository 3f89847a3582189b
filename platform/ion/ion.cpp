/*
 * Backs ION blocks with memory files, using the descriptor itself as the handle. The set of known
 * handles decides what may be shared or freed. Sharing duplicates the descriptor, so the memory
 * outlives ion_free while a share or a mapping remains.
 */
#include "ion/ion.h"

#include <atomic>
#include <mutex>
#include <set>

#include <sys/mman.h>
#include <unistd.h>

#include "ion/blocks.h"
#include "ion/ion_test.h"

namespace {

std::mutex g_lock;
std::atomic<long> g_mappings{0};

// A block's handle is the descriptor of its memory.
std::set<int>& blocks() {
    static std::set<int> known;
    return known;
}

bool known(int handle) {
    const std::lock_guard guard(g_lock);
    return blocks().contains(handle);
}

} // namespace

int ion_close(int client) { return close(client); }

int ion_share(int, int handle, int* share) {
    // An unknown handle does not use up an armed failure.
    if (!known(handle) || platform::ion_fault().strikes()) return -1;
    *share = dup(handle);
    return *share < 0 ? -1 : 0;
}

int ion_free(int, int handle) {
    const std::lock_guard guard(g_lock);
    // Closes only a handle that was still in the set, so a second free returns -1 and leaves a
    // reused descriptor number alone.
    return blocks().erase(handle) == 1 ? close(handle) : -1;
}

namespace platform {

int make_ion_block(std::size_t bytes) {
    const int memory = memfd_create("ion", MFD_CLOEXEC);
    // Descriptor 0 is refused too, because 0 tells the caller that no memory is left.
    if (memory <= 0 || ftruncate(memory, static_cast<off_t>(bytes)) != 0) {
        close(memory);
        return 0;
    }
    const std::lock_guard guard(g_lock);
    blocks().insert(memory);
    return memory;
}

void count_ion_mapping(int change) { g_mappings += change; }

Fault& ion_fault() {
    static Fault fault;
    return fault;
}

long live_ion_blocks() {
    const std::lock_guard guard(g_lock);
    return static_cast<long>(blocks().size());
}

long live_ion_mappings() { return g_mappings; }

} // namespace platform
