#include "vpu/vpu.h"

#include <atomic>

#include "vpu/algorithms.h"
#include "vpu/vpu_test.h"

namespace {

std::atomic<long> g_objects{0};

struct Counted {
    Counted() { ++g_objects; }
    ~Counted() { --g_objects; }
    Counted(const Counted&) = delete;
};

class Request final : public VpuRequest, Counted {
public:
    explicit Request(const VpuAlgorithm& algorithm) : algorithm_(algorithm) {}

    bool ready() const { return has_properties_ && has_options_; }
    bool run() const { return algorithm_.run(ports_); }

    void attach(const KelN_VpuPortBuffer& buffer) override { ports_.emplace(buffer.port, buffer); }
    bool set_properties(const void* block, std::size_t bytes) override {
        return has_properties_ = block != nullptr && bytes == algorithm_.properties && !platform::vpu_fault().strikes();
    }
    bool set_options(const KelN_VpuRequestOptions&) override { return has_options_ = !platform::vpu_fault().strikes(); }

    void reserved0() override {}
    void reserved1() override {}
    void reserved2() override {}

private:
    const VpuAlgorithm& algorithm_;
    platform::VpuPorts ports_;
    bool has_properties_ = false;
    bool has_options_ = false;
};

class Stream final : public VpuStream, Counted {
public:
    VpuAlgorithm* find_algorithm(const char* name) override {
        return platform::vpu_fault().strikes() ? nullptr : platform::find_vpu_algorithm(name);
    }
    VpuRequest* obtain_request(VpuAlgorithm* algorithm, int) override {
        return platform::vpu_fault().strikes() ? nullptr : new Request(*algorithm);
    }
    void return_request(VpuRequest* request) override { delete static_cast<Request*>(request); }
    bool submit(VpuRequest* request, int) override {
        return static_cast<Request*>(request)->ready() && !platform::vpu_fault().strikes();
    }
    bool wait(VpuRequest* request) override {
        return static_cast<Request*>(request)->run() && !platform::vpu_fault().strikes();
    }
    void end() override { delete this; }

    void reserved3() override {}
    void reserved4() override {}
    void reserved5() override {}
    void reserved6() override {}
    void reserved7() override {}
    void reserved8() override {}
    void reserved9() override {}
    void reserved10() override {}
    void reserved13() override {}
    void reserved14() override {}
    void reserved15() override {}
    void reserved16() override {}
    void reserved17() override {}
};

} // namespace

int getVPUVersion() { return 1; }

VpuStream* VpuStream::createInstance() { return platform::vpu_fault().strikes() ? nullptr : new Stream; }

namespace platform {

Fault& vpu_fault() {
    static Fault fault;
    return fault;
}

long live_vpu_objects() { return g_objects; }

} // namespace platform
