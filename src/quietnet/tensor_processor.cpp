#include "quietnet/tensor_processor.h"

#include <atomic>
#include <chrono>
#include <exception>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include <dlfcn.h>
#include <pthread.h>
#include <time.h>

#include "android/android_system.h"
#include "base/guard.h"
#include "base/log.h"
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

struct Call {
    std::function<int()> call;
    std::promise<int> result = {};

    void run() {
        const int code = call();
        call = nullptr;
        result.set_value(code);
    }
};

std::chrono::nanoseconds processor_time(std::thread& thread) {
    clockid_t clock = 0;
    timespec time = {};
    if (pthread_getcpuclockid(thread.native_handle(), &clock) == 0) clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Whether the thread's call returns before all calls have stood still for 5 s; a tile takes a few hundredths of one.
// Where a runtime computes on the processor, others may leave it little of that: what moves does not hang. Short waits
// add up, so that a process that was frozen has more patience.
bool returns(std::thread& thread, const std::future<int>& result) {
    constexpr std::chrono::milliseconds kWait(100), kMoves(1);
    constexpr int kStill = 50, kMost = 1200; // waits; even a call that keeps the processor busy ends at some time
    static std::atomic<unsigned> moves = 0;  // of all calls, since one may wait for another
    unsigned seen = moves;
    std::chrono::nanoseconds before{};
    for (int still = 0, all = 0; still < kStill && all < kMost; ++still, ++all) {
        if (result.wait_for(kWait) == std::future_status::ready) return true;
        const std::chrono::nanoseconds now = processor_time(thread);
        if (now - before >= kMoves) ++moves;
        before = now;
        if (moves != seen) still = 0;
        seen = moves;
    }
    return false;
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

bool tensor_processor_hangs() { return late_calls().any(); }

int call_in_time(std::function<int()> work) {
    if (tensor_processor_hangs()) return kUnavailable;
    return guarded([&] {
        std::shared_ptr<Call> call(new Call{std::move(work)});
        std::future<int> result = call->result.get_future();
        std::thread thread;
        try {
            thread = std::thread([call] { call->run(); });
        } catch (const std::exception&) { // no thread, or no memory for it
            call->run();
            return result.get();
        }
        call = nullptr;
        if (returns(thread, result)) {
            thread.join();
            return result.get();
        }
        thread.detach();
        PRAX_qv::notice("the tensor processor hangs: this process does without it until the call returns");
        late_calls().add(std::move(result));
        return int{kUnavailable};
    });
}

} // namespace nyxe::quietnet
