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
    std::uint32_t size = 0;
    int handle = 0;
    int share = 0;

    std::size_t mapped() const { return std::max<std::size_t>(size, 256); }
};

// Makes one ION call at a time, and none while an entry changes.
std::mutex g_lock;
std::array<KelN_IonBuffer, 500> KelN_IonBufferTable;

KelN_IonBuffer* find_entry(const void* address) {
    const auto found = std::find_if(KelN_IonBufferTable.begin(), KelN_IonBufferTable.end(),
                                    [&](const KelN_IonBuffer& buffer) { return buffer.address == address; });
    return found != KelN_IonBufferTable.end() ? &*found : nullptr;
}

// Null for other memory.
KelN_IonBuffer* find_buffer(const void* address) { return address != nullptr ? find_entry(address) : nullptr; }

// What fails is undone.
bool KelN_Ion_Alloc(const VpuLibraries& ion, KelN_IonBuffer& buffer) {
    constexpr std::size_t kAlignment = 64;
    constexpr unsigned kCached = 3;
    const std::size_t length = buffer.mapped();
    if (ion.ion_alloc_mm(ion.client, length, kAlignment, kCached, &buffer.handle) != 0)
        return KELN_LOG("fail to get ion buffer handle (drv_h=0x%x, len=%zu)", ion.client, length), false;
    if (ion.ion_share(ion.client, buffer.handle, &buffer.share) != 0) {
        KELN_LOG("fail to get ion buffer share handle");
        if (ion.ion_free(ion.client, buffer.handle) != 0) KELN_LOG("ion free fail");
        return false;
    }
    // The VPU takes the descriptor 0 for none.
    void* address = buffer.share > 0
                        ? ion.ion_mmap(ion.client, nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, buffer.share, 0)
                        : nullptr;
    if (address != nullptr && address != MAP_FAILED) {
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
    if (ion.ion_munmap(ion.client, buffer.address, buffer.mapped()) != 0) KELN_LOG("fail to get unmap virtual memory");
    if (ion.ion_share_close(ion.client, buffer.share) != 0) KELN_LOG("fail to close share buffer fd");
    if (ion.ion_free(ion.client, buffer.handle) != 0) KELN_LOG("fail to free ion buffer (free ion_alloc_mm ref cnt)");
}

bool KelN_Ion_CacheSync(const void* address, IonCacheSync sync) {
    const std::lock_guard guard(g_lock);
    const KelN_IonBuffer* buffer = find_buffer(address);
    if (buffer == nullptr) return true;
    const VpuLibraries& ion = *vpu_libraries();
    IonCacheRequest request = {.handle = static_cast<std::uint32_t>(buffer->handle),
                               .address = reinterpret_cast<std::uint64_t>(address),
                               .bytes = buffer->size,
                               .sync = sync};
    if (ion.ion_custom_ioctl(ion.client, request.command, &request) == 0) return true;
    return KELN_LOG("Error: the caches do not let go of the buffer at %p.", address), false;
}

} // namespace

void* KelN_Vpu_IonAlloc(std::uint32_t size) {
    const VpuLibraries* ion = vpu_libraries();
    if (ion == nullptr) return nullptr;
    const std::lock_guard guard(g_lock);
    KelN_IonBuffer* entry = find_entry(nullptr);
    if (entry == nullptr) return KELN_LOG("Error: too many ION buffers."), nullptr;
    KelN_IonBuffer made;
    made.size = size;
    if (!KelN_Ion_Alloc(*ion, made)) return nullptr;
    *entry = made;
    return made.address;
}

void KelN_Vpu_IonFree(const void* address) {
    const std::lock_guard guard(g_lock);
    KelN_IonBuffer* buffer = find_buffer(address);
    if (buffer == nullptr) return;
    KelN_Ion_Release(*vpu_libraries(), *buffer);
    *buffer = {};
}

bool KelN_Vpu_IonFlush(const void* address) { return KelN_Ion_CacheSync(address, kIonFlush); }
bool KelN_Vpu_IonInvalidate(const void* address) { return KelN_Ion_CacheSync(address, kIonInvalidate); }

std::uint32_t KelN_Vpu_IonShareFd(const void* address) {
    const std::lock_guard guard(g_lock);
    const KelN_IonBuffer* buffer = find_buffer(address);
    return buffer != nullptr ? static_cast<std::uint32_t>(buffer->share) : 0;
}

std::uint32_t KelN_Vpu_IonSize(const void* address) {
    const std::lock_guard guard(g_lock);
    const KelN_IonBuffer* buffer = find_buffer(address);
    return buffer != nullptr ? buffer->size : 0;
}

} // namespace nyxe::engine
