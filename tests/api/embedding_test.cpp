// The camera process is not ours: it loads and unloads the library, forks, ends when it likes, and has other libraries
// that use OpenCV. Each case runs in a process of its own.
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>
#include <opencv2/core.hpp>

#include "nyxe/nyxe.h"
#include "qnnhtp/qnnhtp_test.h"

namespace {

using Run = std::int32_t (*)(std::int32_t width, std::int32_t height, std::int32_t count);

// The test's client, which brings the library with it.
class Client {
public:
    Client() : library_(dlopen(NYXE_CLIENT, RTLD_NOW | RTLD_LOCAL)) {
        if (library_ == nullptr) std::abort();
        run_ = reinterpret_cast<Run>(dlsym(library_, "client_run_drawn"));
    }
    void unload() { dlclose(library_); }

    bool takes_picture() const {
        const int result = run_(528, 528, 4);
        return result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED;
    }

    // A function of the library.
    template <class Function> Function* call(const char* name) const {
        return reinterpret_cast<Function*>(dlsym(library_, name));
    }

private:
    void* library_;
    Run run_;
};

constexpr unsigned kPatience = 600; // seconds, where much else runs

void lose_patience() {
    alarm(kPatience);
    platform::set_htp_idle(true);             // the stand-in's networks stand on a library that does not survive this
    setenv("OCL_ICD_VENDORS", "/nowhere", 1); // drivers of GPUs may not like to be left in the middle of their work
}

// What another library does all the time. Each thread has a number of its own in a loop, for sums of its own.
bool loop_of_others() {
    std::array<std::atomic<bool>, 256> at_work{};
    std::atomic<bool> good = true;
    cv::parallel_for_({0, 64}, [&](const cv::Range&) {
        const auto thread = static_cast<std::size_t>(cv::getThreadNum());
        if (thread >= at_work.size() || at_work[thread].exchange(true)) good = false;
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        if (thread < at_work.size()) at_work[thread] = false;
    });
    return good;
}

[[noreturn]] void come_and_go_beside_loops() {
    lose_patience();
    std::atomic<bool> done = false;
    std::atomic<bool> good = true;
    std::atomic<int> opened = 0;
    std::thread other([&] {
        // OpenCV's threads change their numbers once, when the first capture starts.
        while (!done) {
            const bool settled = opened > 0;
            good = (loop_of_others() || !settled) && good;
        }
    });
    for (; opened < 5; ++opened) {
        Client client;
        good = client.takes_picture() && good;
        client.unload();
    }
    done = true;
    other.join();
    _exit(good ? 0 : 1);
}

std::atomic<int> threads_with_captures = 0;

// What OpenCV's loops stand on is destroyed like this.
struct NeededByCaptures {
    ~NeededByCaptures() {
        while (threads_with_captures > 0) // the captures are over, their threads nearly
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
};

[[noreturn]] void exit_within_captures(int milliseconds) {
    lose_patience();
    static const NeededByCaptures needed;
    const Client client;
    if (!client.takes_picture()) _exit(2);
    for (int i = 0; i < 2; ++i)
        std::thread([=] {
            ++threads_with_captures;
            while (client.takes_picture()) {
            }
            --threads_with_captures;
        }).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    std::exit(0);
}

// Drivers set themselves up while the camera opens, and destroy that when the process ends.
[[noreturn]] void exit_while_opening(int milliseconds, bool gpu) {
    alarm(kPatience);
    if (!gpu) setenv("OCL_ICD_VENDORS", "/nowhere", 1);
    const Client client;
    std::thread([=] {
        while (client.takes_picture()) {
        }
    }).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    std::exit(0);
}

// The GPU's driver and open contexts have threads, which the child lacks: it must not wait for them.
[[noreturn]] void fork_after_a_capture_on_the_gpu() {
    alarm(kPatience);
    platform::set_htp_idle(true);
    const Client client;
    if (!client.takes_picture()) _exit(2);
    void* handle = nullptr;
    if (client.call<decltype(KEL_NYXE_Init)>("KEL_NYXE_Init")(&handle, 544, 3, 528, 528) != KEL_NYXE_OK) _exit(3);
    const auto start = client.call<decltype(KEL_NYXE_PreProcess)>("KEL_NYXE_PreProcess");
    if (start(handle) != KEL_NYXE_OK) _exit(4);
    const pid_t child = fork();
    if (child == 0) {
        alarm(kPatience);
        if (start(handle) != KEL_NYXE_ERR_INVALID_PARAM) _exit(5);
        std::exit(client.takes_picture() ? 0 : 6);
    }
    int status = 1;
    _exit(waitpid(child, &status, 0) == child && status == 0 && client.takes_picture() ? 0 : 1);
}

// The child has one thread, whatever the others held when it was made.
[[noreturn]] void fork_beside_captures() {
    lose_patience();
    const Client client;
    if (!client.takes_picture()) _exit(2);
    std::atomic<bool> done = false;
    std::thread loops([&] {
        while (!done) loop_of_others();
    });
    bool good = true;
    for (int i = 0; i < 10; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(i));
        const pid_t child = fork();
        if (child == 0) {
            lose_patience();
            std::exit(0);
        }
        int status = 1;
        good = waitpid(child, &status, 0) == child && status == 0 && good;
    }
    done = true;
    loops.join();
    const pid_t child = fork();
    if (child == 0) {
        lose_patience();
        std::exit(client.takes_picture() ? 0 : 1);
    }
    int status = 1;
    good = waitpid(child, &status, 0) == child && status == 0 && good;
    _exit(good ? 0 : 1);
}

} // namespace

TEST(Embedding, LoopsOfOthersGoOnWhileItComesAndGoes) {
    EXPECT_EXIT(come_and_go_beside_loops(), testing::ExitedWithCode(0), "");
}

TEST(Embedding, TheProcessMayEndWithinACapture) {
    for (const int milliseconds : {0, 3, 10, 25, 60, 110})
        EXPECT_EXIT(exit_within_captures(milliseconds), testing::ExitedWithCode(0), "") << milliseconds << " ms";
}

TEST(Embedding, TheProcessMayEndWhileTheCameraOpens) {
    for (const bool gpu : {true, false})
        for (int milliseconds = 5; milliseconds < 1000; milliseconds += milliseconds / 3 + 5)
            EXPECT_EXIT(exit_while_opening(milliseconds, gpu), testing::ExitedWithCode(0), "")
                << milliseconds << " ms, GPU: " << gpu;
}

TEST(Embedding, TheProcessMayFork) {
    EXPECT_EXIT(fork_beside_captures(), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(fork_after_a_capture_on_the_gpu(), testing::ExitedWithCode(0), "");
}
