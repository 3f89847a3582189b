#include "quietnet/tensor_processor.h"

#include <chrono>
#include <mutex>
#include <utility>
#include <vector>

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

// Calls that have not returned in time.
class LateCalls {
public:
    void add(std::future<int> call) {
        const std::lock_guard guard(lock_);
        calls_.push_back(std::move(call));
    }

    bool any() {
        const std::lock_guard guard(lock_);
        std::erase_if(calls_, [](const std::future<int>& call) {
            return call.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        });
        return !calls_.empty();
    }

private:
    std::mutex lock_;
    std::vector<std::future<int>> calls_;
};

LateCalls& late_calls() {
    static auto& calls = *new LateCalls; // never destroyed: threads may ask for it until the very end
    return calls;
}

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
    return tensor_processor_hangs() ? kNone : entries;
}

void give_up_tensor_processor(std::future<int> call) { late_calls().add(std::move(call)); }
bool tensor_processor_hangs() { return late_calls().any(); }

} // namespace nyxe::quietnet
