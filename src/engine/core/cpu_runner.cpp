// Runs a net on the caller's thread, layer by layer.
#include <cstdlib>
#include <memory>

#include "engine/core/log.h"
#include "engine/core/net.h"
#include "engine/core/runner_common.h"

namespace nyxe::engine {
namespace {

// Scratch memory is planned for the shapes that the image was written for. An operator that needs more of it for
// others, or whose image is older than such plans, gets a block of the heap while it runs.
constexpr std::uint64_t kLargestBlock = 1 << 30;

struct Free {
    void operator()(void* block) const { std::free(block); }
};

} // namespace

std::uint32_t run_on_cpu(const LayerCall& call) {
    const KelN_OpEnvClass* environment = find_environment_class(call);
    if (environment == nullptr || environment->run == nullptr) return kNetInvalid;
    std::byte* scratch = nullptr; // the net keeps its offset in the planner's region, so that it can be created again
    std::unique_ptr<void, Free> block;
    if (environment->scratch_bytes != nullptr) {
        const std::uint64_t needed = environment->scratch_bytes(call);
        const std::uint32_t* words = &call.net.at<std::uint32_t>(call.layer().environment);
        if (needed <= words[environment->scratch_size_word]) {
            const std::uint32_t region = call.net.at<KelN_MemPlanner>(call.net.planner).region;
            scratch = reinterpret_cast<std::byte*>(call.net.workspace) + region + words[1];
        } else if (needed <= kLargestBlock) {
            block.reset(std::aligned_alloc(16, (needed + 15) & ~std::uint64_t{15}));
            scratch = static_cast<std::byte*>(block.get());
        }
        if (scratch == nullptr && needed > 0)
            return KELN_FAIL(kNetTooSmall, "Error: no %llu bytes of scratch memory for the layer at %u.",
                             static_cast<unsigned long long>(needed), call.offset);
    }
    return environment->run(OperatorCall{call, 0, scratch});
}

namespace {

std::uint32_t forward(KelN_Net* net, std::uint64_t argument) {
    if (net == nullptr || net->workspace == nullptr || net->weights == nullptr) {
        KELN_LOG("Error: KelN_Net:%p.", static_cast<void*>(net));
        if (net != nullptr)
            KELN_LOG("Error: Noload:%p, Param:%p .", static_cast<void*>(net->workspace),
                     static_cast<void*>(net->weights));
        return kNetNotLoaded;
    }
    if (const std::uint32_t result = store_argument(*net, argument); result != kNetOk) return result;
    if (const std::uint32_t result = KelN_Net_ReshapeIfDirty(*net); result != kNetOk) return result;
    return for_all_layers(*net, run_on_cpu);
}

std::uint32_t create(KelN_Net**, KelN_Net& net, const CreateArguments&) {
    return connect(net, cpu_runner(), kCpuDevice);
}

std::uint32_t create_alloc_workspace(KelN_Net**, KelN_Net& net) {
    return allocate_workspace(net) ? connect(net, cpu_runner(), kCpuDevice) : std::uint32_t{kNetTooSmall};
}

} // namespace

const KelN_RunnerOps& cpu_runner() {
    static const KelN_RunnerOps table = [] {
        KelN_RunnerOps all = common_operations();
        all.create = create;
        all.forward = forward;
        all.release = disconnect;
        all.create_alloc_workspace = create_alloc_workspace;
        return all;
    }();
    return table;
}

} // namespace nyxe::engine
