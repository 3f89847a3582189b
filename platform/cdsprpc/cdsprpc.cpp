/*
 * Plays FastRPC inside one process. Shared blocks are memory files mapped into the address space,
 * and a remote library is an ordinary shared object whose answer_remote_call runs on the caller's
 * thread. Opening a library yields the number by which invoke and close find it again. The tables
 * of blocks, registrations and libraries share one mutex; the functions in `platform` count what
 * is left in them, arm failures and set the watcher.
 */
#include "cdsprpc/cdsprpc.h"

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include <dlfcn.h>
#include <sys/mman.h>
#include <unistd.h>

#include "cdsprpc/cdsprpc_test.h"
#include "cdsprpc/remote_library.h"

namespace {

constexpr int kNoLibrary = 1101;
constexpr int kNoHandle = 1102;
constexpr int kCallFailed = 1103;

// Both are needed to release a block: munmap wants the size, and the descriptor is closed
// separately.
struct Block {
    std::size_t bytes;
    int fd;
};

std::mutex g_lock;

std::map<void*, Block>& blocks() {
    static std::map<void*, Block> known;
    return known;
}

// Keyed by address and independent of blocks(): freeing a block leaves its registration counted
// until it is withdrawn with -1.
std::map<void*, int>& registrations() {
    static std::map<void*, int> known;
    return known;
}

struct Library {
    void* file;
    decltype(&answer_remote_call) answer;
};

std::map<std::uint32_t, Library>& libraries() {
    static std::map<std::uint32_t, Library> open;
    return open;
}

std::function<void(std::uint32_t, RemoteBuffer*)>& watcher() {
    static std::function<void(std::uint32_t, RemoteBuffer*)> current;
    return current;
}

} // namespace

void* rpcmem_alloc(int, std::uint32_t, int bytes) {
    // A size that is refused anyway does not use up an armed failure, because the test stops
    // before strikes().
    if (bytes <= 0 || platform::rpc_fault().strikes()) return nullptr;
    const auto size = static_cast<std::size_t>(bytes);
    const int fd = memfd_create("rpcmem", MFD_CLOEXEC);
    if (fd < 0) return nullptr;
    // A new memory file is empty, so it must get its size before its pages can be used. A failed
    // ftruncate takes the value of a failed mmap, and one branch cleans up after both.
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
    // Null and memory from elsewhere are ignored.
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
    // Registering a buffer again replaces its descriptor, so it still counts once.
    if (fd == -1)
        registrations().erase(buffer);
    else
        registrations()[buffer] = fd;
}

int remote_handle_open(const char* name, std::uint32_t* handle) {
    if (platform::remote_fault().strikes()) return kNoLibrary;
    // The name "abc" opens libabc.so. RTLD_LOCAL keeps the libraries apart, since each exports a
    // function of the same name.
    void* file = dlopen(("lib" + std::string(name) + ".so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (file == nullptr) return kNoLibrary;
    void* answer = dlsym(file, "answer_remote_call");
    if (answer == nullptr) {
        dlclose(file);
        return kNoLibrary;
    }
    static std::uint32_t last = 0;
    const std::lock_guard guard(g_lock);
    // Handles count up from 1, under the lock. Opening one library twice gives two handles, and
    // each needs its own close.
    libraries()[*handle = ++last] = {file, reinterpret_cast<decltype(&answer_remote_call)>(answer)};
    return 0;
}

int remote_handle_close(std::uint32_t handle) {
    const std::lock_guard guard(g_lock);
    const auto found = libraries().find(handle);
    if (found == libraries().end()) return kNoHandle;
    dlclose(found->second.file);
    libraries().erase(found);
    return 0;
}

int remote_handle_invoke(std::uint32_t handle, std::uint32_t call, RemoteBuffer* buffers) {
    if (platform::remote_fault().strikes()) return kCallFailed;
    decltype(&answer_remote_call) answer;
    std::function<void(std::uint32_t, RemoteBuffer*)> watch;
    {
        const std::lock_guard guard(g_lock);
        const auto found = libraries().find(handle);
        if (found == libraries().end()) return kNoHandle;
        answer = found->second.answer;
        // Both functions are copied so that the call runs without the lock: the mutex is not
        // recursive, and a library or watcher that calls back in here would otherwise block
        // forever. The handle must stay open until the call returns.
        watch = watcher();
    }
    const int result = answer(call, buffers);
    // The watcher runs before the caller sees the buffers, so what it changes there reaches the
    // caller as the reply. Failed calls are not shown to it.
    if (result == 0 && watch) watch(call, buffers);
    return result;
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

Fault& remote_fault() {
    static Fault fault;
    return fault;
}

long live_remote_handles() {
    const std::lock_guard guard(g_lock);
    return static_cast<long>(libraries().size());
}

void watch_remote_calls(std::function<void(std::uint32_t, RemoteBuffer*)> next) {
    const std::lock_guard guard(g_lock);
    watcher() = std::move(next);
}

} // namespace platform
