#include "api/exit.h"

#include <dlfcn.h>
#include <unistd.h>

#include "api/open_contexts.h"

namespace {

using Destructor = void (*)(void*);
using AtExit = int (*)(Destructor, void* object, void* library);

struct EndOfThread {
    ~EndOfThread() { nyxe::OpenContexts::instance().stop_all(); }
    bool watched = false;
};
thread_local EndOfThread t_end;

// A thread that ends the process first destroys what is its own, even before what a driver has set up a moment ago. So
// the main thread, which ends the process as a rule, ends the captures with it.
[[gnu::constructor]] void watch_main_thread() {
    if (gettid() == getpid()) t_end.watched = true;
}

} // namespace

bool nyxe::stop_captures_at_exit() {
    const Destructor stop = [](void*) { OpenContexts::instance().stop_all(); };
    // The library's own does nothing.
    const auto at_exit = reinterpret_cast<AtExit>(dlsym(RTLD_DEFAULT, "__cxa_atexit"));
    return at_exit != nullptr && at_exit(stop, nullptr, nullptr) == 0;
}
