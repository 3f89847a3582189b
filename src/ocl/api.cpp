#include "ocl/api.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <type_traits>

#include <dlfcn.h>
#include <unistd.h>

#include "android/android_system.h"

namespace nyxe::ocl {
namespace {

constexpr int kLoadFlags = RTLD_NOW | RTLD_GLOBAL;

// What stands in the table for an entry that the driver lacks.
template <class Name, class Function> struct Missing;
template <class Name, class Result, class... Arguments> struct Missing<Name, Result (*)(Arguments...)> {
    static Result call(Arguments...) {
        log_line("Error: %s = %p.\n", Name::text, static_cast<void*>(nullptr));
        if constexpr (std::is_same_v<Result, cl_int>) return CL_INVALID_VALUE;
        if constexpr (std::is_pointer_v<Result>) return nullptr;
    }
};

template <class Name, class Function> void resolve(void* library, Function& entry) {
    entry = reinterpret_cast<Function>(dlsym(library, Name::text));
    if (entry == nullptr) entry = &Missing<Name, Function>::call;
}

namespace names {
#define NYXE_OCL_NAME(name)                                                                                            \
    struct name {                                                                                                      \
        static constexpr const char* text = #name;                                                                     \
    };
NYXE_OCL_ENTRIES(NYXE_OCL_NAME)
#undef NYXE_OCL_NAME
} // namespace names

void resolve_all(void* library, Api& api) {
#define NYXE_OCL_RESOLVE(name) resolve<names::name>(library, api.name);
    NYXE_OCL_ENTRIES(NYXE_OCL_RESOLVE)
#undef NYXE_OCL_RESOLVE
}

// On a phone the driver belongs to the vendor's partition, which an ordinary dlopen may not reach: the platform's
// support library opens it. Where that library exists there is no other way in.
class Library {
public:
    Library() {
        support_ = dlopen("libvndksupport.so", kLoadFlags);
        if (support_ != nullptr) {
            open_with_support();
            return;
        }
        log_line("Info: dlopen libvndksupport.so failed.\n");
#ifdef __ANDROID__
        opencl_ = dlopen("libOpenCL.so", kLoadFlags);
#else
        // The library that chooses among installed drivers forgets its memory when it is unloaded, so it stays. Its
        // name without a version comes with development packages only.
        for (const char* name : {"libOpenCL.so", "libOpenCL.so.1"})
            if (opencl_ == nullptr) opencl_ = dlopen(name, kLoadFlags | RTLD_NODELETE);
#endif
        if (opencl_ == nullptr)
            log_line("Error: dlopen libOpenCL.so failed.\n");
        else
            resolve_all(opencl_, api);
    }

    ~Library() {
        if (opencl_ != nullptr && (support_ != nullptr ? unload_(opencl_) : dlclose(opencl_)) != 0)
            log_line("Error: unload libOpenCL.so failed.\n");
        if (support_ != nullptr && dlclose(support_) != 0) log_line("Error: dlclose libvndksupport.so failed.\n");
    }

    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    bool loaded() const { return opencl_ != nullptr; }

    Api api = {};

private:
    void open_with_support() {
        using Load = void* (*)(const char* name, int flags);
        const auto load = support_entry<Load>("android_load_sphal_library");
        if (load == nullptr) return;
        unload_ = support_entry<Unload>("android_unload_sphal_library");
        if (unload_ == nullptr) return;
        opencl_ = load("libOpenCL.so", kLoadFlags);
        if (opencl_ == nullptr)
            log_line("Error: load libOpenCL.so via vndksupport failed.\n");
        else
            resolve_all(opencl_, api);
    }

    template <class Function> Function support_entry(const char* name) {
        const auto entry = reinterpret_cast<Function>(dlsym(support_, name));
        if (entry == nullptr) log_line("Error: dlsym %s not found.\n", name);
        return entry;
    }

    using Unload = int (*)(void* library);

    void* support_ = nullptr;
    void* opencl_ = nullptr;
    Unload unload_ = nullptr;
};

} // namespace

std::shared_ptr<const Api> load_library() {
    // A forked process lacks the driver's threads, and its calls would wait for them.
    static const pid_t owner = getpid();
    if (getpid() != owner) {
        log_line("Info: the GPU is left to the process that this one was forked from.\n");
        return nullptr;
    }
#ifndef __ANDROID__
    // PoCL would compile every kernel anew for each frame size, in the middle of a capture and for no gain in speed.
    [[maybe_unused]] static const int set = setenv("POCL_WORK_GROUP_SPECIALIZATION", "0", 0);
#endif
    auto library = std::make_shared<Library>();
    if (!library->loaded()) return nullptr;
    const Api* api = &library->api;
    return {std::move(library), api};
}

void log_line(const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    __android_log_print(kAndroidLogInfo, "OPT_CL:", "%s", text);
}

void log_error(const char* operation, cl_int status) {
    log_line("OpenCL Error: func %s failed! error code = %d.\n", operation, status);
}

} // namespace nyxe::ocl
