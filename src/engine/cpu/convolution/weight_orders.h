// How weights can stand in a model image, by the layout of their tensor. Output channels mostly come in blocks of four,
// side by side for each input channel and tap.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxe::engine {

enum KelN_WeightOrder : std::uint32_t {
    // Convolutions of three dimensions:
    kPlainOrder3D = 20,        // [output][input][taps]
    kBlocks3D = 32,            // blocks in each group
    kTransformedBlocks3D = 44, // see below
    kMatrixBlocks3D = 45,      // blocks
    // Cached convolutions. The last one to three channels of points, and the last one or two of others, stand alone.
    kPointBlocks = 35,       // 1 x 1; an odd number of inputs is filled up within blocks
    kBlocks = 36,            // 3 x 3
    kStrideTwoBlocks = 37,   // 3 x 3, stride 2
    kTransformedBlocks = 38, // 3 x 3; inputs and outputs are filled up to four
};

// Transformed kernels have 4 values along each axis instead of 3: g0, (g0 + g1 + g2) / 2, (g0 - g1 + g2) / 2, g2. For
// bytes they are 16-bit numbers without zero point and twice as large along each axis, so that they stay whole. They
// stand by position, block, input and channel of the block.
struct TransformedKernels {
    int dimensions; // 2 or 3
    int inputs;     // that they have room for
    int channels, outputs;
};

// The kernels as they were, [output][input][taps].
void restore_kernels(const TransformedKernels& shape, const float* transformed, float* kernels);
// The same as bytes in blocks, with a zero point that serves them all, which may be another one than they had. False:
// these numbers never were bytes.
bool restore_kernels(const TransformedKernels& shape, const std::int16_t* transformed, std::uint8_t* kernels,
                     std::int32_t& zero);

// Transformed kernels with each two inputs of an output side by side, by position, block, pair and channel of the
// block.
void pair_inputs(const TransformedKernels& shape, const std::int16_t* transformed, std::int32_t* pairs);
// What the sums of each output begin with: its bias, or none, less what the input's zero point adds to them.
void start_sums(const TransformedKernels& shape, const std::int16_t* transformed, const std::int32_t* bias, int in_zero,
                std::int32_t* starts);

} // namespace nyxe::engine
