// Blocks of pixels that become channels or batches, and back.
#include "engine/layers/resampling.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {

std::uint32_t run_depth_to_space(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_Depth2SpaceLayer>();
    return launch(call, "depth2space", items(call, call.output()), 0, call.input(), call.output(), number(layer.block),
                  int{layer.order != 0});
}

std::uint32_t run_space_to_depth(const OperatorCall& call) {
    // Larger blocks are refused before the launch.
    if (word(call, 9) > kMostStep) return kNetUnsupported;
    return launch(call, "space2depth", items(call, call.output()), 0, call.input(), call.output(), number(call, 9),
                  int{word(call, 11) != 0});
}

// The batches of a block count as channels.
std::uint32_t run_batch_to_space(const OperatorCall& call) {
    // A copy of the record, so that the same memory can be viewed with another shape while the
    // call's tensor keeps its own.
    KelN_Tensor in = call.input();
    const std::uint32_t parts = word(call, 8) * word(call, 8);
    // With a block of 2, an input of 8 batches and 3 channels is read as 2 batches of 12 channels.
    in.shape[kN] /= parts;
    in.shape[kC] *= parts;
    return launch(call, "depth2space", items(call, call.output()), 0, in, call.output(), number(call, 8), 0);
}

std::uint32_t run_space_to_batch(const OperatorCall& call) {
    if (word(call, 8) > kMostStep) return kNetUnsupported;
    // Here the output is the one seen differently: 8 batches of 3 channels are written as 2 of 12,
    // and the work size follows that view.
    KelN_Tensor out = call.output();
    const std::uint32_t parts = word(call, 8) * word(call, 8);
    out.shape[kN] /= parts;
    out.shape[kC] *= parts;
    return launch(call, "space2depth", items(call, out), 0, call.input(), out, number(call, 8), 0);
}

} // namespace nyxe::engine::gpu
