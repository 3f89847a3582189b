// The process may end within a capture, whose threads go on until the very end. So nothing of the library is destroyed
// on the way out: the compiler registers each destructor of a global object here.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
