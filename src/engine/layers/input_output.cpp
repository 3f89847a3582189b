#include <algorithm>
#include <iterator>

#include "engine/core/operators.h"

namespace nyxe::engine {
namespace {

void defaults(KelN_Layer& layer) {
    auto& io = reinterpret_cast<KelN_IOLayer&>(layer);
    io.type = kF32;
    std::fill(std::begin(io.alignment), std::end(io.alignment), 1);
    io.reserved = 1;
    std::fill(std::begin(io.shape), std::end(io.shape), 1);
}

std::uint32_t infer_input(const LayerCall& call) {
    if (call.outputs() > 0) std::copy_n(call.layer<KelN_IOLayer>().shape, 5, call.output().shape);
    return kNetOk;
}

std::uint32_t infer_output(const LayerCall& call) {
    if (call.inputs() > 0) std::copy_n(call.input().shape, 5, call.layer<KelN_IOLayer>().shape);
    return kNetOk;
}

constexpr LayerRules kLayers[] = {
    {KelN_OpType::Input, defaults, infer_input},
    {KelN_OpType::Output, defaults, infer_output},
};

} // namespace

constinit const LayerFamily kInputOutputLayers{kLayers};

} // namespace nyxe::engine
