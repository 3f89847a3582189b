#include "api/exit.h"

#include <dlfcn.h>
#include <unistd.h>

#include "api/open_contexts.h"

namespace {

using Destructor = void (*)(void*);
using AtExit = int (*)(Destructor, void* object, void* library);

} // namespace

bool nyxe::stop_captures_at_exit() {
    static const pid_t process = getpid();
    const Destructor stop = [](void*) {
        // A forked process has none of the threads that could end a capture.
        if (getpid() == process) OpenContexts::instance().stop_all();
    };
    // The library's own does nothing.
    const auto at_exit = reinterpret_cast<AtExit>(dlsym(RTLD_DEFAULT, "__cxa_atexit"));
    return at_exit != nullptr && at_exit(stop, nullptr, nullptr) == 0;
}
