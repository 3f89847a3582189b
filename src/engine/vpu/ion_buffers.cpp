/*
 * Allocates ION memory, maps it into the process, and keeps a table of it, from which an address
 * leads to its descriptor, size or tag. Allocating, freeing and synchronising hold g_operation
 * from start to end and take g_table only for moments within; lookups take g_table alone and work
 * on a copy. A buffer enters the table when it is complete and leaves it before ION gets it back,
 * so a lookup finds no half-made one.
 */
#include "engine/vpu/ion_buffers.h"

#include <algorithm>
#include <array>
#include <mutex>

#include <sys/mman.h>

#include "engine/core/log.h"
#include "engine/vpu/libraries.h"

namespace nyxe::engine {
namespace {

struct KelN_IonBuffer {
    void* address = nullptr; // null: a free entry
    // What the caller asked for; mapped() may be more.
    std::uint32_t size = 0;
    int handle = 0;
    int share = 0;
    std::uint32_t tag = 0;

    // How far an address lies in the buffer; past its end when it lies elsewhere.
    std::uint64_t place(const void* other) const {
        // The subtraction is unsigned, so an address below the buffer wraps to a huge number, and
        // one comparison with the size checks both ends. In a buffer at 0x1000, 0x1080 lies at
        // 0x80. A free entry answers with its size, which is never less than itself.
        return address != nullptr ? reinterpret_cast<std::uint64_t>(other) - reinterpret_cast<std::uint64_t>(address)
                                  : std::uint64_t{size};
    }
    std::uint64_t device_address() const { return static_cast<std::uint64_t>(share); }
    // At least 256 bytes, also for a request of 0. Allocating, mapping and unmapping have to use
    // the same length, so all take it from here.
    std::size_t mapped() const { return std::max<std::size_t>(size, 256); }
};

// The first is held while ION works, and taken before the second, which only guards the table: who looks something up
// does not wait for ION.
std::mutex g_operation, g_table;
std::array<KelN_IonBuffer, 500> KelN_IonBufferTable;

// Does not lock; the caller holds g_table for as long as it uses the pointer.
template <class Matches> KelN_IonBuffer* find_entry(const Matches& matches) {
    const auto found = std::find_if(KelN_IonBufferTable.begin(), KelN_IonBufferTable.end(), matches);
    return found != KelN_IonBufferTable.end() ? &*found : nullptr;
}

// A copy of what stands in the table; an empty one for other memory.
template <class Matches> KelN_IonBuffer look_up(const Matches& matches) {
    // The entry may change as soon as the guard is gone, which is why a copy leaves this function
    // and no pointer.
    const std::lock_guard guard(g_table);
    const KelN_IonBuffer* found =
        find_entry([&](const KelN_IonBuffer& buffer) { return buffer.address != nullptr && matches(buffer); });
    return found != nullptr ? *found : KelN_IonBuffer{};
}
KelN_IonBuffer buffer_at(const void* address) {
    return look_up([=](const KelN_IonBuffer& buffer) { return buffer.address == address; });
}
KelN_IonBuffer buffer_around(const void* address) {
    return look_up([=](const KelN_IonBuffer& buffer) { return buffer.place(address) < buffer.size; });
}

// Puts `with` where the buffer of this address stands; null: into a free entry. False when there is none.
bool replace_entry(const void* address, const KelN_IonBuffer& with) {
    const std::lock_guard guard(g_table);
    // Free entries have a null address, so a null `address` finds one of them without a search of
    // its own.
    KelN_IonBuffer* entry = find_entry([=](const KelN_IonBuffer& buffer) { return buffer.address == address; });
    if (entry != nullptr) *entry = with;
    return entry != nullptr;
}

// What fails is undone.
bool KelN_Ion_Alloc(const VpuLibraries& ion, KelN_IonBuffer& buffer) {
    constexpr std::size_t kAlignment = 64;
    constexpr unsigned kCached = 3;
    const std::size_t length = buffer.mapped();
    if (ion.ion_alloc_mm(ion.client, length, kAlignment, kCached, &buffer.handle) != 0)
        return KELN_LOG("fail to get ion buffer handle (drv_h=0x%x, len=%zu)", ion.client, length), false;
    if (ion.ion_share(ion.client, buffer.handle, &buffer.share) != 0) {
        KELN_LOG("fail to get ion buffer share handle");
        // The handle is all there is to give back at this point.
        if (ion.ion_free(ion.client, buffer.handle) != 0) KELN_LOG("ion free fail");
        return false;
    }
    // The VPU takes the descriptor 0 for none.
    void* address = buffer.share > 0
                        ? ion.ion_mmap(ion.client, nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, buffer.share, 0)
                        : nullptr;
    // Null stands for a descriptor that was refused, MAP_FAILED for a failed mapping. Both go on
    // to the clean-up below.
    if (address != nullptr && address != MAP_FAILED) {
        // Set only on success, since a buffer with an address counts as live.
        buffer.address = address;
        return true;
    }
    KELN_LOG("fail to get buffer virtual address");
    ion.ion_share_close(ion.client, buffer.share);
    ion.ion_free(ion.client, buffer.handle);
    return false;
}

// Goes on after a failure: what can be given back is.
void KelN_Ion_Release(const VpuLibraries& ion, const KelN_IonBuffer& buffer) {
    // Undone in the reverse order of KelN_Ion_Alloc: mapping, descriptor, handle.
    if (ion.ion_munmap(ion.client, buffer.address, buffer.mapped()) != 0) KELN_LOG("fail to get unmap virtual memory");
    if (ion.ion_share_close(ion.client, buffer.share) != 0) KELN_LOG("fail to close share buffer fd");
    if (ion.ion_free(ion.client, buffer.handle) != 0) KELN_LOG("fail to free ion buffer (free ion_alloc_mm ref cnt)");
}

bool KelN_Ion_CacheSync(const void* address, IonCacheSync sync) {
    // Held until the request is through, so that no other thread can free the buffer meanwhile.
    const std::lock_guard guard(g_operation);
    const KelN_IonBuffer buffer = buffer_at(address);
    if (buffer.address == nullptr) return true;
    // Needs no test for null: a buffer gets into the table only after KelN_Vpu_IonAlloc has found
    // the libraries.
    const VpuLibraries& ion = *vpu_libraries();
    IonCacheRequest request = {.handle = static_cast<std::uint32_t>(buffer.handle),
                               .address = reinterpret_cast<std::uint64_t>(address),
                               .bytes = buffer.size,
                               .sync = sync};
    if (ion.ion_custom_ioctl(ion.client, request.command, &request) == 0) return true;
    return KELN_LOG("Error: the caches do not let go of the buffer at %p.", address), false;
}

} // namespace

void* KelN_Vpu_IonAlloc(std::uint32_t size, std::uint32_t tag) {
    const VpuLibraries* ion = vpu_libraries();
    if (ion == nullptr) return nullptr;
    const std::lock_guard guard(g_operation);
    KelN_IonBuffer made;
    made.size = size;
    made.tag = tag;
    if (!KelN_Ion_Alloc(*ion, made)) return nullptr;
    // The table is tried last. When its 500 entries are taken, the finished buffer is released
    // again and the caller gets null.
    if (replace_entry(nullptr, made)) return made.address;
    KelN_Ion_Release(*ion, made);
    return KELN_LOG("Error: too many ION buffers."), nullptr;
}

void KelN_Vpu_IonFree(const void* address) {
    const std::lock_guard guard(g_operation);
    const KelN_IonBuffer buffer = buffer_at(address);
    // Null, memory from elsewhere and a buffer already freed all end here.
    if (buffer.address == nullptr) return;
    replace_entry(address, {}); // first: who takes the memory next may have the same address
    KelN_Ion_Release(*vpu_libraries(), buffer);
}

bool KelN_Vpu_IonFlush(const void* address) { return KelN_Ion_CacheSync(address, kIonFlush); }
bool KelN_Vpu_IonInvalidate(const void* address) { return KelN_Ion_CacheSync(address, kIonInvalidate); }
// Taking the lock waits for whoever holds it; it is dropped at once.
void KelN_Vpu_IonBarrier() { const std::lock_guard guard(g_operation); }

// For other memory the lookup gives an empty entry, whose 0 is the answer. Here and for the size,
// the address must be the start of the buffer.
std::uint32_t KelN_Vpu_IonShareFd(const void* address) { return static_cast<std::uint32_t>(buffer_at(address).share); }
std::uint32_t KelN_Vpu_IonSize(const void* address) { return buffer_at(address).size; }
std::uint32_t KelN_Vpu_IonTag(const void* address) { return buffer_around(address).tag; }

std::uint64_t KelN_Vpu_IonToDeviceAddress(const void* address) {
    const KelN_IonBuffer buffer = buffer_around(address);
    return buffer.address != nullptr ? buffer.device_address() + buffer.place(address) : 0;
}

void* KelN_Vpu_IonToHostAddress(std::uint64_t device_address) {
    const KelN_IonBuffer buffer =
        look_up([=](const KelN_IonBuffer& other) { return device_address - other.device_address() < other.size; });
    return buffer.address != nullptr
               ? static_cast<std::uint8_t*>(buffer.address) + (device_address - buffer.device_address())
               : nullptr;
}

int KelN_Vpu_OpenIonClient() {
    const VpuLibraries* ion = vpu_libraries();
    // These two do not touch the table or its locks; the caller keeps the client and closes it.
    return ion != nullptr ? ion->mt_ion_open("Kel_NN") : 0;
}

int KelN_Vpu_CloseIonClient(int client) {
    const VpuLibraries* ion = vpu_libraries();
    return ion != nullptr ? ion->ion_close(client) : -1;
}

} // namespace nyxe::engine
