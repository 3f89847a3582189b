#include "engine/engine.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "engine/core/check.h"
#include "engine/core/log.h"
#include "engine/core/net.h"
#include "engine/core/runner.h"

namespace nyxe {

using namespace engine;

namespace {

std::uint32_t change_mask(KelN_Options* block, std::uint32_t bit, bool on) {
    if (block == nullptr || bit > 255) return kNetInvalid;
    std::uint8_t& byte = block->mask[bit / 8];
    const auto flag = static_cast<std::uint8_t>(1 << bit % 8);
    byte = static_cast<std::uint8_t>(on ? byte | flag : byte & ~flag);
    return kNetOk;
}

std::uint32_t change_flag(KelN_Options* block, std::uint32_t value) {
    if (block == nullptr) return kNetInvalid;
    block->flag = value;
    return kNetOk;
}

} // namespace

KelN_Options* qubo_init_options(KelN_Options* block, std::uint32_t size) {
    if (block == nullptr || size < sizeof(KelN_Options)) return nullptr;
    std::memset(static_cast<void*>(block), 0, size);
    block->size = size;
    block->mode = 2;
    return block;
}

std::uint32_t qubo_set_mode(KelN_Options* block, std::uint32_t mode) {
    if (block == nullptr) return kNetInvalid;
    block->mode = mode;
    return kNetOk;
}

std::uint32_t qubo_options_set_flag(KelN_Options* block) { return change_flag(block, 1); }
std::uint32_t qubo_options_clear_flag(KelN_Options* block) { return change_flag(block, 0); }
std::uint32_t qubo_options_set_mask_bit(KelN_Options* block, std::uint32_t bit) {
    return change_mask(block, bit, true);
}
std::uint32_t qubo_options_clear_mask_bit(KelN_Options* block, std::uint32_t bit) {
    return change_mask(block, bit, false);
}

std::uint32_t qubo_get_context_size() { return sizeof(KelN_Net); }

std::uint32_t qubo_query_model(const void* header, std::uint32_t key) {
    if (header == nullptr) return 0;
    const auto& net = *static_cast<const KelN_Net*>(header);
    switch (key) {
    case kImageSize: return net.image_size;
    case kWeightsSize: return net.weights_size;
    case kWorkspaceSize: return net.workspace_size;
    case kRunnerType: return net.runner_type;
    case kCapability1:
    case kCapability2:
    case kCapability4:
    case kRunnerWorkspace: {
        const KelN_RunnerOps* runner = qubo_find_runner(net.runner_type);
        return runner != nullptr ? runner->query_capability(net, key) : 0;
    }
    default: return 0;
    }
}

std::uint32_t qubo_check_model_weights(const void* image, const void* weights, std::uint8_t (&versions)[16]) {
    if (image == nullptr || weights == nullptr) return kNetInvalid;
    const auto& net = *static_cast<const KelN_Net*>(image);
    const auto& blob = *static_cast<const KelN_WeightsHeader*>(weights);
    std::memcpy(versions, &net.format_version, sizeof versions);
    const bool match = net.format_version == blob.format_version && net.weights_tag == blob.weights_tag &&
                       net.build_number == blob.build_number && net.model_id == blob.model_id;
    return match ? kNetOk : kNetMismatch;
}

namespace {

struct Blobs {
    void* image;
    std::uint32_t image_size;
    void* weights;
    std::uint32_t weights_size;
};

// The checks that come before anything in the image is believed.
std::uint32_t check_blobs(KelN_Net** out, const Blobs& blobs) {
    if (out == nullptr) return kNetInvalid;
    *out = nullptr;
    if (blobs.image == nullptr || blobs.weights == nullptr) return kNetInvalid;
    // Not even the headers are there.
    if (blobs.image_size < sizeof(KelN_Net) || blobs.weights_size < sizeof(KelN_WeightsHeader)) return kNetTooSmall;
    const auto& net = *static_cast<const KelN_Net*>(blobs.image);
    const auto& header = *static_cast<const KelN_WeightsHeader*>(blobs.weights);
    if (net.format_version != kFormatVersion || header.format_version != kFormatVersion ||
        net.model_id != header.model_id)
        return KELN_FAIL(kNetMismatch, "Error: image, weights and engine %s of %s do not belong together.",
                         kEngineVersion.text, kEngineVersion.date);
    if (net.image_size > blobs.image_size || net.weights_size > blobs.weights_size) return kNetTooSmall;
    return kNetOk;
}

bool aligned(const void* address, std::uintptr_t step) { return reinterpret_cast<std::uintptr_t>(address) % step == 0; }

// Memory that runs out inside is a code like any other.
template <class Work> std::uint32_t within_memory(Work&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return kNetTooSmall;
    }
}

// The runner's part. `create` is one of its two ways to create a net.
template <class Create>
std::uint32_t create(KelN_Net** out, const Blobs& blobs, std::uint8_t* workspace, Create create) {
    auto& net = *static_cast<KelN_Net*>(blobs.image);
    const KelN_RunnerOps* runner = qubo_find_runner(net.runner_type);
    if (runner == nullptr) return kNetNoRunner;
    if (!aligned(blobs.image, 8) || !aligned(blobs.weights, 8)) return kNetInvalid;
    if (const std::uint32_t result = check_image(net); result != kNetOk) return result;
    KelN_Net_ClearIOPointers(net); // a file has no addresses
    // Offsets count from 8 bytes before the blobs.
    net.weights = static_cast<std::uint8_t*>(blobs.weights) - 8;
    net.workspace = workspace != nullptr ? workspace - 8 : nullptr;
    net.flags &= ~std::uint32_t{kOwnsWorkspace};
    *out = &net;
    const std::uint32_t result = within_memory([&] { return create(*runner, net); });
    if (result != kNetOk) {
        *out = nullptr;
        net.runner = nullptr;
        net.weights = net.workspace = nullptr;
    }
    return result;
}

} // namespace

std::uint32_t qubo_create_net(KelN_Net** out, void* image, std::uint32_t image_size, void* weights,
                              std::uint32_t weights_size, void* workspace, std::uint32_t workspace_size,
                              const KelN_Options* options) {
    const Blobs blobs{image, image_size, weights, weights_size};
    if (const std::uint32_t result = check_blobs(out, blobs); result != kNetOk) return result;
    const auto& net = *static_cast<const KelN_Net*>(image);
    auto* start = static_cast<std::uint8_t*>(workspace);
    std::uint32_t usable = workspace_size;
    if (net.runner_type == kRunnerCpu && workspace != nullptr) {
        const auto skip = static_cast<std::uint32_t>(-reinterpret_cast<std::uintptr_t>(workspace) % 16);
        start += skip;
        usable -= std::min(usable, skip);
    }
    if (net.runner_type != kRunnerDsp) { // which works in memory of its own
        if (net.workspace_size != 0 && workspace == nullptr) return kNetInvalid;
        if (net.workspace_size > usable) return kNetMismatch;
    }
    if (net.runner_type == kRunnerOpenCl && workspace != nullptr) std::memset(workspace, 0, workspace_size);
    return create(out, blobs, start, [&](const KelN_RunnerOps& runner, KelN_Net& ready) {
        return runner.create(out, ready, {workspace, workspace_size, options});
    });
}

std::uint32_t qubo_create_net_alloc(KelN_Net** out, void* image, std::uint32_t image_size, void* weights,
                                    std::uint32_t weights_size, void*) {
    const Blobs blobs{image, image_size, weights, weights_size};
    if (const std::uint32_t result = check_blobs(out, blobs); result != kNetOk) return result;
    return create(out, blobs, nullptr,
                  [&](const KelN_RunnerOps& runner, KelN_Net& net) { return runner.create_alloc_workspace(out, net); });
}

std::uint32_t qubo_net_run(KelN_Net* net, std::uint64_t argument) {
    return within_memory([&] { return net->runner->forward(net, argument); });
}
std::uint32_t qubo_net_destroy(KelN_Net* net) { return net->runner->release(*net); }

void qubo_set_input_data(KelN_Net* net, std::uint32_t index, const void* data) {
    net->runner->set_input_data(*net, index, const_cast<void*>(data));
}
void qubo_get_input_tensor(KelN_Net* net, std::uint32_t index, KelN_Tensor** out) {
    if (net->runner->get_input_tensor != nullptr) net->runner->get_input_tensor(*net, index, out);
}
void qubo_set_input_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape) {
    net->runner->set_input_shape5d(*net, index, shape);
}
void qubo_set_input_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment) {
    net->runner->set_input_shape4d(*net, index, alignment);
}
void qubo_set_input_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type) {
    net->runner->set_input_data_type(*net, index, type);
}
void qubo_set_input_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout) {
    net->runner->set_input_layout(*net, index, layout);
}
void qubo_set_output_data(KelN_Net* net, std::uint32_t index, void* data) {
    net->runner->set_output_data(*net, index, data);
}
void qubo_get_output_tensor(KelN_Net* net, std::uint32_t index, KelN_Tensor** out) {
    if (net->runner->get_output_tensor != nullptr) net->runner->get_output_tensor(*net, index, out);
}
void qubo_set_output_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape) {
    net->runner->set_output_shape5d(*net, index, shape);
}
void qubo_set_output_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment) {
    net->runner->set_output_shape4d(*net, index, alignment);
}
void qubo_set_output_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type) {
    net->runner->set_output_data_type(*net, index, type);
}
void qubo_set_output_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout) {
    net->runner->set_output_layout(*net, index, layout);
}

} // namespace nyxe
