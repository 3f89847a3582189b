#include "qnnhtp/qnnhtp.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <exception>
#include <memory>

#include "qnnhtp/network.h"
#include "qnnhtp/qnnhtp_test.h"

namespace {

constexpr int kInitFailed = 1001;
constexpr int kBadModel = 1002;
constexpr int kBadTensor = 1003;
constexpr int kExecuteFailed = 1004;

constexpr int kJobs = 3; // that may run at once on one model

std::atomic<long> g_processes{0};
std::atomic<long> g_models{0};
std::atomic<bool> g_idle{false};
std::atomic<bool> g_hangs{false};
std::atomic<int> g_restarts{0};

struct Model {
    std::unique_ptr<platform::Network> network; // null for a model that hands back what it gets
    int restarts = g_restarts;                  // of the processor, before the model was made
};

bool fits(const HtpTensor* tensor, const Model& model) {
    if (tensor == nullptr || tensor->data == nullptr) return false;
    if (!model.network) return true;
    const auto side = static_cast<std::uint32_t>(model.network->size());
    const auto channels = static_cast<std::uint32_t>(model.network->channels());
    return tensor->height == side && tensor->width == side && tensor->channels == channels &&
           tensor->bytesPerValue == 2 && tensor->bytes == side * side * channels * 2;
}

} // namespace

int KelHtpInit(std::int64_t, std::int64_t, std::int64_t, std::int64_t) {
    g_hangs.wait(true);
    if (platform::htp_init_fault().strikes()) return kInitFailed;
    ++g_processes;
    return 0;
}

int KelHtpUninit(std::int64_t) {
    --g_processes;
    return 0;
}

int KelHtpModelCreate(void** model, std::int32_t, const void* blob, std::int64_t bytes, std::int32_t) {
    if (model == nullptr) return kBadModel;
    *model = nullptr;
    g_hangs.wait(true);
    if (platform::htp_create_fault().strikes()) return kBadModel;
    try {
        auto made = std::make_unique<Model>();
        if (!g_idle) made->network = std::make_unique<platform::Network>(blob, bytes);
        *model = made.release();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "qnnhtp: %s\n", error.what());
        return kBadModel;
    }
    ++g_models;
    return 0;
}

int KelHtpModelExecute(void* model, const HtpTensor* inputs, std::int32_t inputCount, HtpTensor* outputs,
                       std::int32_t outputCount, std::int32_t job, std::int32_t) {
    if (model == nullptr) return kBadModel;
    const Model& own = *static_cast<Model*>(model);
    if (inputCount != 1 || outputCount != 1 || !fits(inputs, own) || !fits(outputs, own) || job < 0 || job >= kJobs)
        return kBadTensor;
    g_hangs.wait(true);
    if (platform::htp_execute_fault().strikes()) ++g_restarts;
    if (own.restarts != g_restarts) return kExecuteFailed;
    if (!own.network) {
        std::memcpy(outputs->data, inputs->data, inputs->bytes);
        return 0;
    }
    try {
        own.network->run(static_cast<const std::uint16_t*>(inputs->data), static_cast<std::uint16_t*>(outputs->data));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "qnnhtp: %s\n", error.what());
        return kExecuteFailed;
    }
    return 0;
}

int KelHtpModelDestroy(void** model, std::int32_t) {
    if (model == nullptr || *model == nullptr) return kBadModel;
    delete static_cast<Model*>(*model);
    *model = nullptr;
    --g_models;
    return 0;
}

namespace platform {

Fault& htp_init_fault() {
    static Fault fault;
    return fault;
}

Fault& htp_create_fault() {
    static Fault fault;
    return fault;
}

Fault& htp_execute_fault() {
    static Fault fault;
    return fault;
}

void set_htp_idle(bool idle) { g_idle = idle; }

void set_htp_hangs(bool hangs) {
    g_hangs = hangs;
    g_hangs.notify_all();
}

long live_htp_processes() { return g_processes; }
long live_htp_models() { return g_models; }

} // namespace platform
