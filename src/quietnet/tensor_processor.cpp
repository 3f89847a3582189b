#include "quietnet/tensor_processor.h"

#include <atomic>

#include <dlfcn.h>

#include "android/android_system.h"
#include "base/result.h"

namespace nyxe::quietnet {
namespace {

template <class... Arguments> int missing(Arguments...) { return kUnavailable; }

template <class... Arguments> void resolve(void* library, const char* name, int (*&entry)(Arguments...)) {
    const auto found = reinterpret_cast<int (*)(Arguments...)>(dlsym(library, name));
    entry = found != nullptr ? found : missing<Arguments...>;
}

constexpr TensorProcessor kNone = {missing, missing, missing, missing, missing};
std::atomic<bool> g_given_up = false;

} // namespace

const TensorProcessor& tensor_processor() {
    static const TensorProcessor entries = [] {
        constexpr const char* kLibrary = "libtelvane_qnnhtp.so";
        TensorProcessor all = kNone;
        void* library = dlopen(kLibrary, RTLD_NOW | RTLD_NODELETE);
        if (library == nullptr) {
            __android_log_print(kAndroidLogInfo, "Quietnet", "%s is missing\n", kLibrary);
            return all;
        }
#define NYXE_RESOLVE(name) resolve(library, #name, all.name)
        NYXE_RESOLVE(KelHtpInit);
        NYXE_RESOLVE(KelHtpUninit);
        NYXE_RESOLVE(KelHtpModelCreate);
        NYXE_RESOLVE(KelHtpModelExecute);
        NYXE_RESOLVE(KelHtpModelDestroy);
#undef NYXE_RESOLVE
        return all;
    }();
    return g_given_up ? kNone : entries;
}

void give_up_tensor_processor() { g_given_up = true; }

} // namespace nyxe::quietnet
