#include "qnnhtp/qnnhtp.h"

#include <atomic>

#include "qnnhtp/qnnhtp_test.h"

namespace {

constexpr int kInitFailed = 1001;

std::atomic<long> g_processes{0};

} // namespace

int KelHtpInit(std::int64_t, std::int64_t, std::int64_t, std::int64_t) {
    if (platform::htp_init_fault().strikes()) return kInitFailed;
    ++g_processes;
    return 0;
}

int KelHtpUninit(std::int64_t) {
    --g_processes;
    return 0;
}

namespace platform {

Fault& htp_init_fault() {
    static Fault fault;
    return fault;
}

long live_htp_processes() { return g_processes; }

} // namespace platform
