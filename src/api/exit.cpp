#include "api/exit.h"

#include <dlfcn.h>
#include <unistd.h>

#include "api/open_contexts.h"

namespace {

using Destructor = void (*)(void*);
using AtExit = int (*)(Destructor, void* object, void* library);

} // namespace

// The process may end within a capture, whose threads go on until the very end. So nothing of the library is destroyed
// on the way out: the compiler registers each destructor of a global object here.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(Destructor, void*, void*) noexcept { return 0; }

bool nyxe::stop_captures_at_exit() {
    static const pid_t process = getpid();
    const Destructor stop = [](void*) {
        // A forked process has none of the threads that could end a capture.
        if (getpid() == process) OpenContexts::instance().stop_all();
    };
    const auto at_exit = reinterpret_cast<AtExit>(dlsym(RTLD_DEFAULT, "__cxa_atexit"));
    return at_exit != nullptr && at_exit(stop, nullptr, nullptr) == 0;
}
