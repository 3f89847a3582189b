#include "cdsprpc/cdsprpc.h"

#include <map>
#include <mutex>

#include <sys/mman.h>
#include <unistd.h>

#include "cdsprpc/cdsprpc_test.h"

namespace {

struct Block {
    std::size_t bytes;
    int fd;
};

std::mutex g_lock;

std::map<void*, Block>& blocks() {
    static std::map<void*, Block> known;
    return known;
}

std::map<void*, int>& registrations() {
    static std::map<void*, int> known;
    return known;
}

} // namespace

void* rpcmem_alloc(int, std::uint32_t, int bytes) {
    if (bytes <= 0 || platform::rpc_fault().strikes()) return nullptr;
    const auto size = static_cast<std::size_t>(bytes);
    const int fd = memfd_create("rpcmem", MFD_CLOEXEC);
    if (fd < 0) return nullptr;
    void* block =
        ftruncate(fd, bytes) == 0 ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0) : MAP_FAILED;
    if (block == MAP_FAILED) {
        close(fd);
        return nullptr;
    }
    const std::lock_guard guard(g_lock);
    blocks()[block] = {size, fd};
    return block;
}

void rpcmem_free(void* block) {
    const std::lock_guard guard(g_lock);
    const auto found = blocks().find(block);
    if (found == blocks().end()) return;
    munmap(block, found->second.bytes);
    close(found->second.fd);
    blocks().erase(found);
}

int rpcmem_to_fd(void* block) {
    const std::lock_guard guard(g_lock);
    const auto found = blocks().find(block);
    return found == blocks().end() ? -1 : found->second.fd;
}

void remote_register_buf(void* buffer, int, int fd) {
    const std::lock_guard guard(g_lock);
    if (fd == -1)
        registrations().erase(buffer);
    else
        registrations()[buffer] = fd;
}

namespace platform {

Fault& rpc_fault() {
    static Fault fault;
    return fault;
}

long live_rpc_blocks() {
    const std::lock_guard guard(g_lock);
    return static_cast<long>(blocks().size());
}

long live_rpc_registrations() {
    const std::lock_guard guard(g_lock);
    return static_cast<long>(registrations().size());
}

} // namespace platform
