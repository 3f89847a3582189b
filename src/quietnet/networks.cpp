#include "quietnet/networks.h"

#include <algorithm>

namespace nyxe::quietnet {
namespace {

struct Part {
    const std::uint8_t *begin, *end;
    std::span<const std::uint8_t> bytes() const { return {begin, end}; }
};

struct Network {
    std::uint64_t index;
    Part blob, gpu_model, gpu_weights, cpu_model, cpu_weights;
};

} // namespace

// Laid into the library by network_data.S.
extern "C" const Network quietnet_networks[3];

namespace {

const Network& find(std::uint32_t index) {
    static constexpr Network kNone = {};
    const auto* const end = std::end(quietnet_networks);
    const auto* const found = std::find_if(std::begin(quietnet_networks), end,
                                           [&](const Network& network) { return network.index == index; });
    return found != end ? *found : kNone;
}

} // namespace

std::span<const std::uint8_t> network(std::uint32_t model_index) { return find(model_index).blob.bytes(); }

EngineModel gpu_model(std::uint32_t model_index) {
    const Network& network = find(model_index);
    return {network.gpu_model.bytes(), network.gpu_weights.bytes()};
}

EngineModel cpu_model(std::uint32_t model_index) {
    const Network& network = find(model_index);
    return {network.cpu_model.bytes(), network.cpu_weights.bytes()};
}

} // namespace nyxe::quietnet
