/*
 * Reads what the long form of a net stores differently: numbers of memory blocks, the layout of
 * constants, and the fields of environments. Each question first asks has_long_form and falls back
 * to the plain answer of the short form, so callers need not tell the forms apart. Environment
 * fields are found through a table of byte places by class id. constant_places describes weights
 * twice, as they are stored and as kernels take them, and is_turned decides where the two orders
 * differ.
 */
#include "engine/opencl/long_form.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/core/catalogue.h"
#include "engine/core/runner.h"
#include "engine/layers/convolution.h"
#include "engine/opencl/planner.h"

namespace nyxe::engine {
namespace {

// clang-format off
constexpr LongEnvironment kEnvironments[] = {
    {123, 404, 268, 3, 264}, {124, 324}, {125, 324}, {126, 428, 0, 0, 264}, {127, 212, 80, 3}, {128, 204}, {129, 204},
    {194, 1340, 1204, 1}, {265, 1364, 1232, 1}, {275, 4}, {276, 612, 476, 3}, {277, 204}, {278, 4}, {279, 204},
    {280, 876, 748, 3}, {281, 204}, {282, 204}, {283, 204}, {284, 204}, {285, 204}, {286, 212}, {287, 204, 76, 3}, {288, 204},
    {289, 204}, {290, 1332}, {291, 204}, {292, 204}, {293, 204}, {296, 204}, {301, 204}, {302, 4}, {303, 212},
    {310, 204}, {311, 876, 748, 3}, {312, 964, 828, 3, 480}, {315, 204}, {316, 204}, {390, 204}, {393, 204}, {413, 388},
    {447, 204}, {448, 404, 268, 3, 264}, {450, 204}, {453, 964, 828, 3, 480}, {462, 204}, {469, 204}, {609, 204},
    {610, 204}, {617, 204}, {640, 596, 460, 2, 336}, {643, 1340, 1204, 1}, {678, 684}, {698, 204}, {699, 204},
    {701, 212, 76, 3}, {732, 204}, {733, 204}, {734, 404, 272, 1}, {794, 204}, {795, 204}, {823, 212, 76, 3}, {829, 444}, {832, 204},
    {835, 204}, {840, 516}, {872, 204}, {873, 204}, {876, 204}, {887, 316}, {888, 204}, {889, 204}, {908, 508},
    {953, 204},
};
// clang-format on

// Kernels take the weights of each output together. Those of single points stand the other way round: an input's for
// all outputs.
bool is_turned(const LayerCall& call, std::uint32_t index) {
    // Only the weights themselves, constant 0 of a plain convolution, can be turned; biases and
    // slopes can't.
    if (index != 0 || find_layer_class(call)->type != KelN_OpType::Conv) return false;
    const auto& conv = call.layer<KelN_ConvLayer>();
    if (conv.kernel_h != 1 || conv.kernel_w != 1) return false;
    if (conv.groups < 2 || call.inputs() == 0) return conv.groups == 1;
    // Some writers turn only those without groups. Where both shapes are the same, they are turned.
    const std::uint32_t* shape = call.constant(index).shape;
    // With 32 input channels, 64 output channels and 4 groups, the weights count as turned when
    // their shape says 8 by 64.
    return shape[kN] == call.input().shape[kC] / conv.groups && shape[kC] == conv.channels;
}

} // namespace

bool has_long_form(KelN_Net& net) {
    // The planner's record is read only after its offset is known not to be 0.
    return net.runner_type == kRunnerOpenCl && net.planner != 0 &&
           net.at<KelN_CL_MemPlanner>(net.planner).map.count != 0;
}

std::uint32_t block_number(KelN_Net& net, const KelN_Tensor& tensor) {
    if (!has_long_form(net) || tensor.block == 0) return tensor.block;
    const KelN_U32Array& map = net.at<KelN_CL_MemPlanner>(net.planner).map;
    // The map is read from 0 and its values count from 0, while blocks count from 1 on both sides:
    // block 3 reads entry 2, and a 5 there means block 6. A number beyond the map has no block.
    return tensor.block <= map.count ? net.at<std::uint32_t>(net.element(map, tensor.block - 1)) + 1 : 0;
}

ConstantPlaces constant_places(const LayerCall& call, std::uint32_t index) {
    const KelN_Tensor& tensor = call.constant(index);
    const std::uint32_t* shape = tensor.shape;
    ConstantPlaces places{tight_placement(shape), tight_placement(shape), 0, 0};
    places.count = places.end = size_product(places.taken.n, shape[kN]);
    // Empty constants have to leave here: further down, an extent of 0 less 1 would wrap to a huge
    // number.
    if (!has_long_form(call.net) || places.count == 0) return places;

    Placement& stored = places.stored;
    const std::uint64_t width = tensor.alignment[kStorageWidth], height = tensor.alignment[kStorageHeight];
    if (tensor.layout == kPlanar || tensor.layout == kInterleaved || tensor.layout == kPlanar5D ||
        tensor.layout == kInterleaved5D) {
        // The storage extent counts where it exceeds the shape, so rows may have a gap behind
        // them: 3 elements in a storage width of 4 put the next row 4 further on.
        stored.h = std::max<std::uint64_t>(shape[kW], width);
        stored.d = size_product(stored.h, std::max<std::uint64_t>(shape[kH], height));
        stored.c = size_product(stored.d, shape[kD]);
        stored.n = size_product(stored.c, shape[kC]);
    } else { // a row for each channel
        stored.c = size_multiple(stored.c, width);
        stored.n = size_multiple(size_product(stored.c, shape[kC]), height);
    }
    // Swaps the two outer steps, so that weights of one input lie together for all outputs. If c
    // was 1 and there are 8 along kN, n becomes 1 and c becomes 8.
    if (is_turned(call, index)) {
        places.taken.n = places.taken.c;
        places.taken.c = size_product(places.taken.n, shape[kN]);
    }
    // One past the last element, without the gap behind it: rows of 3 at a distance of 4, two of
    // them, end at 1 + 2 * 1 + 1 * 4 = 7, not 8. The steps have to stand in the order of the axes'
    // numbers.
    places.end = 1;
    const std::uint64_t steps[] = {stored.n, stored.c, stored.h, stored.w, stored.d};
    for (int axis = kN; axis <= kD; ++axis) places.end += size_product(shape[axis] - 1, steps[axis]);
    // Each product is bounded by itself, but their sum may pass the limit again.
    places.end = std::min(places.end, kTooLarge);
    return places;
}

bool weights_agree(const LayerCall& call, std::uint32_t inputs, std::uint32_t outputs) {
    const KelN_OpType type = find_layer_class(call)->type;
    if (!has_long_form(call.net) || (type != KelN_OpType::Conv && type != KelN_OpType::Conv3D)) return true;
    // Turned weights have their inputs along kN, so the expected numbers change places before the
    // comparison.
    if (is_turned(call, 0)) std::swap(inputs, outputs);
    return call.constant(0).shape[kN] == outputs && call.constant(0).shape[kC] == inputs;
}

const LongEnvironment* find_long_environment(std::uint32_t id) {
    // A binary search, so the table has to stay sorted by id. A missing id such as 130 lands on
    // the row of 194 and gives null.
    const auto found =
        std::lower_bound(std::begin(kEnvironments), std::end(kEnvironments), id,
                         [](const LongEnvironment& row, std::uint32_t wanted) { return row.id < wanted; });
    return found != std::end(kEnvironments) && found->id == id ? found : nullptr;
}

const LongEnvironment* find_long_environment(const LayerCall& call) {
    return has_long_form(call.net) ? find_long_environment(find_environment_class(call)->id) : nullptr;
}

// Without a record or a flag in it, the layer's own border stands. Class 123, for one, has its
// flag 264 bytes into the environment.
bool border_counts(const LayerCall& call) {
    const LongEnvironment* record = find_long_environment(call);
    return record == nullptr || record->padding == 0 ||
           call.net.at<std::uint32_t>(call.layer().environment + record->padding) != 0;
}

} // namespace nyxe::engine
