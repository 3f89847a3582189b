/*
 * Takes kernels out of their transformed form, which has 4 values along each axis, back to 3 taps,
 * and prepares the 16-bit ones for sums that stay in that form. Both forms of restore_kernels run
 * through one template, which hands over four outputs at a time, and they differ in what they do
 * with each four. pair_inputs and start_sums read the transformed layout directly. Nothing is kept
 * between calls, and results go to buffers that the caller provides.
 */
#include "engine/cpu/convolution/weight_orders.h"

#include <algorithm>

namespace nyxe::engine {
namespace {

template <class Sum> using Four [[gnu::vector_size(16)]] = Sum; // the outputs of a block

// Gives the weights of each block, input and tap to `take`, in this order.
template <class Sum, class Stored, class Take>
void restore(const TransformedKernels& shape, const Stored* transformed, const Take& take) {
    const int depth = shape.dimensions == 3 ? 3 : 1;
    const std::ptrdiff_t blocks = (shape.outputs + 3) / 4, position = blocks * shape.inputs * 4;
    // Along an axis: g0 is the first value, g1 the second less the third, g2 the last.
    const auto axis = [](int tap, auto&& value) { return tap == 1 ? value(1) - value(2) : value(tap == 0 ? 0 : 3); };
    for (std::ptrdiff_t block = 0; block < blocks; ++block) {
        Four<Sum> present; // the last block may hold anything behind the outputs
        // With 6 outputs the second block gets 1, 1, 0, 0, so whatever fills its last two lanes is
        // multiplied away.
        for (int i = 0; i < 4; ++i) present[i] = block * 4 + i < shape.outputs;
        for (int c = 0; c < shape.channels; ++c) {
            const Stored* const from = transformed + (block * shape.inputs + c) * 4;
            const auto at = [&](int z, int y, int x) {
                const Stored* const four = from + ((z * 4 + y) * 4 + x) * position;
                return Four<Sum>{four[0], four[1], four[2], four[3]};
            };
            for (int tap = 0; tap < 9 * depth; ++tap) {
                const auto plane = [&](int z) {
                    // The inner call undoes x for a fixed y, the outer one undoes y; a third
                    // dimension wraps the same steps around whole planes.
                    return axis(tap / 3 % 3, [&](int y) { return axis(tap % 3, [&](int x) { return at(z, y, x); }); });
                };
                take(present * (depth == 3 ? axis(tap / 9, plane) : plane(0)));
            }
        }
    }
}

} // namespace

void restore_kernels(const TransformedKernels& shape, const float* transformed, float* kernels) {
    const std::ptrdiff_t kernel = std::ptrdiff_t{shape.channels} * (shape.dimensions == 3 ? 27 : 9);
    std::ptrdiff_t next = 0;
    restore<float>(shape, transformed, [&](Four<float> weights) {
        // The count of calls gives the place. With 2 channels of 9 taps a kernel has 18 weights,
        // so call 20 is tap 2 of the block that starts at output 4.
        const std::ptrdiff_t block = next / kernel * 4, at = next++ % kernel;
        for (int i = 0; i < 4 && block + i < shape.outputs; ++i) kernels[(block + i) * kernel + at] = weights[i];
    });
}

bool restore_kernels(const TransformedKernels& shape, const std::int16_t* transformed, std::uint8_t* kernels,
                     std::int32_t& zero) {
    constexpr int kFastest = 128;
    const int shift = shape.dimensions;
    Four<std::int32_t> least{}, most{}; // a zero point is a byte too
    std::uint8_t* next = kernels;
    restore<std::int32_t>(shape, transformed, [&](Four<std::int32_t> weights) {
        // Each axis doubled the numbers, so two dimensions leave a factor of 4 and three a factor
        // of 8.
        weights >>= shift;
        least = weights < least ? weights : least;
        most = weights > most ? weights : most;
        for (int i = 0; i < 4; ++i) *next++ = static_cast<std::uint8_t>(weights[i] + kFastest);
    });
    const int low = std::min({least[0], least[1], least[2], least[3]});
    const int high = std::max({most[0], most[1], most[2], most[3]});
    if (high - low > 255) return false;
    // The range check above keeps the lower bound from passing the upper one. For weights from
    // -100 to 150 the bounds are 100 and 105, so zero becomes 105. The byte for 150 had wrapped to
    // 22, and adding 105 - 128 wraps it back to 255.
    zero = std::clamp(kFastest, -low, 255 - high);
    if (zero != kFastest)
        std::transform(kernels, next, kernels,
                       [&](std::uint8_t weight) { return static_cast<std::uint8_t>(weight + zero - kFastest); });
    return true;
}

void pair_inputs(const TransformedKernels& shape, const std::int16_t* transformed, std::int32_t* pairs) {
    const int positions = shape.dimensions == 3 ? 64 : 16, blocks = positions * ((shape.outputs + 3) / 4);
    for (int i = 0; i < blocks; ++i, transformed += 4 * std::ptrdiff_t{shape.inputs}) {
        for (int c = 0; c < shape.channels; c += 2) {
            const std::int16_t* const first = transformed + 4 * c;
            for (int lane = 0; lane < 4; ++lane) {
                // An odd last input is paired with zeros. The first weight loses its sign bits
                // before the two are joined, or a negative one would overwrite the second: -1 and
                // 2 give 0x0002ffff.
                const int second = c + 1 < shape.channels ? first[4 + lane] : 0;
                *pairs++ = static_cast<std::int32_t>(static_cast<std::uint16_t>(first[lane]) |
                                                     static_cast<std::uint32_t>(second) << 16);
            }
        }
    }
}

void start_sums(const TransformedKernels& shape, const std::int16_t* transformed, const std::int32_t* bias, int in_zero,
                std::int32_t* starts) {
    // The second value along every axis is the sum of the kernel.
    const std::ptrdiff_t block = 4 * std::ptrdiff_t{shape.inputs}, position = (shape.outputs + 3) / 4 * block;
    // Position 1 on each axis is 1 * 4 + 1 = 5, or 5 * 4 + 1 = 21 with depth.
    const std::int16_t* const sums = transformed + (shape.dimensions == 3 ? 21 : 5) * position;
    for (int o = 0; o < shape.outputs; ++o) {
        std::uint32_t start = bias != nullptr ? static_cast<std::uint32_t>(bias[o]) : 0;
        for (int c = 0; c < shape.channels; ++c) {
            // Unsigned, so that overflow wraps. A bias of 100, an input zero of 3 and kernel sums
            // of 10 and -4 start at 100 - 30 + 12 = 82.
            start -= static_cast<std::uint32_t>(in_zero * sums[o / 4 * block + 4 * c + o % 4]);
        }
        starts[o] = static_cast<std::int32_t>(start);
    }
}

} // namespace nyxe::engine
