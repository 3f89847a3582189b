/*
 * Makes and destroys a net together with the buffers that it works in. The create that takes spans
 * copies them, has the engine tell the size of the workspace, and passes all three buffers to the
 * other create. Each way to a new net, and the destructor, leads through release, which ends the
 * net before its memory goes.
 */
#include "engine/owned_net.h"

#include <algorithm>
#include <utility>

namespace nyxe {

using namespace engine;

std::uint32_t OwnedNet::create(Memory model, Memory weights, Memory workspace) {
    release();
    model_ = std::move(model);
    weights_ = std::move(weights);
    workspace_ = std::move(workspace);
    const auto size = [](const Memory& memory) { return static_cast<std::uint32_t>(memory.size()); };
    // The addresses are taken from the members, after the moves, since the net goes on using this
    // memory.
    return qubo_create_net(&net_, model_.data(), size(model_), weights_.data(), size(weights_), workspace_.data(),
                           size(workspace_));
}

std::uint32_t OwnedNet::create(std::span<const std::uint8_t> model, std::span<const std::uint8_t> weights) {
    // qubo_query_model gets no length, so an image too short for its context must be turned away
    // before.
    if (model.size() < qubo_get_context_size()) return kNetInvalid;
    Memory model_copy(model.size()), weights_copy(weights.size());
    Memory workspace(qubo_query_model(model.data(), kWorkspaceSize));
    if (!model_copy || !weights_copy || !workspace) return kNetTooSmall;
    std::copy(model.begin(), model.end(), model_copy.begin());
    std::copy(weights.begin(), weights.end(), weights_copy.begin());
    return create(std::move(model_copy), std::move(weights_copy), std::move(workspace));
}

std::uint32_t OwnedNet::release() {
    // The pointer is cleared as the net is destroyed, so a second release finds none and returns
    // kNetOk.
    const std::uint32_t result = net_ != nullptr ? qubo_net_destroy(std::exchange(net_, nullptr)) : kNetOk;
    model_ = {};
    weights_ = {};
    workspace_ = {};
    return result;
}

} // namespace nyxe
