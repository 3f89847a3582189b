/*
 * Reorders convolution weights so that four output channels stand side by side. pack() decides for
 * an order how the outputs split into blocks and leaves the copying to pack_blocks().
 * transform_all() instead takes kernels of 3 taps per axis into the Winograd domain, four points
 * per axis, and stores the results by position first. The functions at the end choose between
 * these two paths and supply the filler or the zero point.
 */
#include "engine/writer/weight_packing.h"

#include <array>
#include <cstddef>

namespace nyxe::engine {
namespace {

// Blocks of four output channels; those past `blocked` follow in one piece each. Every channel has room for `inputs`.
template <class T>
std::vector<T> pack_blocks(const WeightShape& shape, const T* weights, int blocked, int inputs, T filler) {
    const int kernel = shape.inputs * shape.taps, outputs = shape.groups * shape.outputs;
    const int blocks = (blocked + 3) / 4;
    // `inputs` may exceed shape.inputs; the extra places keep `filler`, as do lanes without a
    // channel. The single channels behind the blocks are not widened and take `kernel` values
    // each.
    std::vector<T> packed(static_cast<std::size_t>(blocks) * 4 * inputs * shape.taps + (outputs - blocked) * kernel,
                          filler);
    for (int o = 0; o < outputs; ++o) {
        const T* from = weights + std::ptrdiff_t{o} * kernel;
        // A blocked output o is lane o % 4 of block o / 4, so its values lie four apart. With 6
        // outputs of which 4 are blocked, output 5 starts one kernel behind the only block and its
        // values are adjacent.
        T* to = o < blocked
                    ? &packed[static_cast<std::size_t>(o / 4) * 4 * inputs * shape.taps + o % 4]
                    : &packed[static_cast<std::size_t>(blocks) * 4 * inputs * shape.taps + (o - blocked) * kernel];
        for (int i = 0; i < kernel; ++i) to[i * (o < blocked ? 4 : 1)] = from[i];
    }
    return packed;
}

template <class T> std::vector<T> pack(KelN_WeightOrder order, const WeightShape& shape, const T* weights, T filler) {
    const int outputs = shape.groups * shape.outputs, rest = outputs % 4;
    const std::size_t kernel = static_cast<std::size_t>(shape.inputs) * shape.taps;
    switch (order) {
    case kPointBlocks: {
        // Inputs are rounded up to an even number: 5 become 6, and the sixth holds filler in all
        // four lanes.
        std::vector<T> packed = pack_blocks(shape, weights, outputs - rest, (shape.inputs + 1) / 2 * 2, filler);
        return packed;
    }
    case kBlocks:
    case kStrideTwoBlocks:
        // Three left-over outputs are worth a block with one spare lane, one or two follow singly:
        // 7 outputs give two blocks, 6 give one block and two single kernels.
        return pack_blocks(shape, weights, rest == 3 ? outputs : outputs - rest, shape.inputs, filler);
    case kMatrixBlocks3D: return pack_blocks(shape, weights, outputs, shape.inputs, filler);
    case kBlocks3D: {
        // With one input and one output per group, a block spans four groups. Otherwise each group
        // is packed by itself and no block mixes groups: two groups of 6 outputs take 8 lanes
        // each.
        if (shape.inputs == 1 && shape.outputs == 1) return pack_blocks(shape, weights, outputs, 1, filler);
        std::vector<T> packed;
        const WeightShape group{1, shape.outputs, shape.inputs, shape.taps};
        for (int g = 0; g < shape.groups; ++g) {
            const auto part =
                pack_blocks(group, weights + g * kernel * shape.outputs, shape.outputs, shape.inputs, filler);
            packed.insert(packed.end(), part.begin(), part.end());
        }
        return packed;
    }
    default: return {weights, weights + outputs * kernel};
    }
}

// g0, (g0 + g1 + g2) / 2, (g0 - g1 + g2) / 2 and g2, or all of it twice.
template <class Sum> std::array<Sum, 4> transform(Sum g0, Sum g1, Sum g2) {
    // The integer form leaves out the halving to stay exact, so each axis doubles the result: 4
    // times after two axes, 8 times after three. (1, 2, 4) becomes 1, 3.5, 1.5, 4 in floats and 2,
    // 7, 3, 8 in integers.
    if constexpr (std::is_same_v<Sum, float>) return {g0, (g0 + g1 + g2) / 2, (g0 - g1 + g2) / 2, g2};
    return {2 * g0, g0 + g1 + g2, g0 - g1 + g2, 2 * g2};
}

// `shape.groups` is not read, so the weights have to be those of one group. As `zero` is
// subtracted before the transform, the spare lanes and inputs, which stay 0, stand for weights of
// no effect.
template <class Stored, class Sum, class T>
std::vector<Stored> transform_all(const WeightShape& shape, const T* weights, Sum zero) {
    const int depth = shape.taps == 27 ? 3 : 1, positions = depth == 3 ? 64 : 16;
    const int inputs = depth == 3 ? shape.inputs : (shape.inputs + 3) / 4 * 4, blocks = (shape.outputs + 3) / 4;
    const std::size_t position = static_cast<std::size_t>(blocks) * inputs * 4;
    std::vector<Stored> packed(position * positions);
    for (int o = 0; o < shape.outputs; ++o) {
        for (int c = 0; c < shape.inputs; ++c) {
            const T* kernel = weights + (std::ptrdiff_t{o} * shape.inputs + c) * shape.taps;
            std::array<Sum, 64> values{}; // [z][y][x], four along each axis that is done
            const auto at = [&](int z, int y, int x) -> Sum& { return values[(z * 4 + y) * 4 + x]; };
            for (int z = 0; z < depth; ++z) {
                for (int y = 0; y < 3; ++y) {
                    const T* row = kernel + (z * 3 + y) * 3;
                    const auto line = transform<Sum>(row[0] - zero, row[1] - zero, row[2] - zero);
                    for (int x = 0; x < 4; ++x) at(z, y, x) = line[x];
                }
                // Writing in place is possible because transform() returns a new array: the three
                // inputs are read before the four results replace them.
                for (int x = 0; x < 4; ++x) {
                    const auto line = transform<Sum>(at(z, 0, x), at(z, 1, x), at(z, 2, x));
                    for (int y = 0; y < 4; ++y) at(z, y, x) = line[y];
                }
            }
            for (int i = 0; i < 16 && depth == 3; ++i) {
                const auto line = transform<Sum>(values[i], values[16 + i], values[32 + i]);
                for (int z = 0; z < 4; ++z) values[z * 16 + i] = line[z];
            }
            for (int p = 0; p < positions; ++p) {
                // The layout is [position][block][input][lane]. For 3 x 3 taps, 6 outputs and 5
                // inputs, rounded up to 8, a position has 2 x 8 x 4 = 64 values; output 5, input 2
                // at position 3 goes to 192 + (8 + 2) x 4 + 1 = 233.
                packed[p * position + (static_cast<std::size_t>(o / 4) * inputs + c) * 4 + o % 4] =
                    static_cast<Stored>(values[p]);
            }
        }
    }
    return packed;
}

} // namespace

std::vector<float> pack_weights(KelN_WeightOrder order, const WeightShape& shape, const float* weights) {
    if (order == kTransformedBlocks || order == kTransformedBlocks3D)
        return transform_all<float, float>(shape, weights, 0.0F);
    return pack(order, shape, weights, 0.0F);
}

std::vector<std::uint8_t> pack_weights(KelN_WeightOrder order, const WeightShape& shape, const std::uint8_t* weights,
                                       std::uint8_t zero) {
    return pack(order, shape, weights, zero);
}

std::vector<std::int16_t> transform_weights(const WeightShape& shape, const std::uint8_t* weights, std::uint8_t zero) {
    // The results fit 16 bits: a weight less its zero point is at most 255 in size and an axis at
    // most triples that, so three axes reach 27 x 255 = 6885.
    return transform_all<std::int16_t, int>(shape, weights, int{zero});
}

} // namespace nyxe::engine
