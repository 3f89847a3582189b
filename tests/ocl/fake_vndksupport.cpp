// The support library through which a phone's platform opens its vendor's drivers. A test says what it does.
#include <dlfcn.h>

extern "C" {

int sphal_loads = 0;
bool sphal_finds_driver = true;

void* android_load_sphal_library(const char* name, int flags) {
    ++sphal_loads;
    if (!sphal_finds_driver) return nullptr;
    void* library = dlopen(name, flags | RTLD_NODELETE); // unloading it would leak
    return library != nullptr ? library : dlopen("libOpenCL.so.1", flags | RTLD_NODELETE);
}

int android_unload_sphal_library(void* library) {
    --sphal_loads;
    return dlclose(library);
}
}
