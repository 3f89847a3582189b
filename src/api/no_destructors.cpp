using Destructor = void (*)(void*);

// The process may end within a capture, whose threads go on until the very end. So nothing of the library is destroyed
// on the way out: the compiler registers each destructor of a global object here. Part of the shared library alone,
// since a program would lose its own destructors.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(Destructor, void*, void*) noexcept { return 0; }
