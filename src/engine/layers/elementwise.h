// Parameters of the layers whose output has the shape of an input.
#pragma once

#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

// Multipliers of bytes are fixed point with `shift` fractional bits. `activation` is that of the operator's float
// output.
struct KelN_EltwiseLayer {
    enum Method : std::uint32_t { kProduct = 0, kSum = 1, kMaximum = 2, kProductToo = 3 };
    KelN_Layer layer;
    std::uint32_t method;
    std::int32_t multipliers[10]; // a sum has one for each input, a product the first alone
    std::uint32_t shift;
    std::uint32_t activation;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_EltwiseLayer) == 116);

struct KelN_PReLULayer {
    KelN_Layer layer;
    std::int32_t positive_multiplier; // bytes
    std::uint32_t shift;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_PReLULayer) == 72);

struct KelN_AxpyLayer {
    KelN_Layer layer;
    std::int32_t product_multiplier, addend_multiplier; // bytes
    std::uint32_t shift;
    std::uint32_t activation;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_AxpyLayer) == 80);

struct KelN_ScaleLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    std::int32_t multiplier; // of factors that are bytes
    std::uint32_t shift;
    std::uint32_t activation;
    std::uint32_t reserved2[8];
};
static_assert(sizeof(KelN_ScaleLayer) == 80);

// Sigmoid and TanH
struct KelN_TableLayer {
    KelN_Layer layer;
    std::uint8_t table[256]; // the output for every input byte
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_TableLayer) == 320);

struct KelN_HardSwishLayer {
    KelN_Layer layer;
    std::int32_t output_multiplier, gate_multiplier; // bytes
    std::uint32_t shift;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_HardSwishLayer) == 76);

struct KelN_HardSigmoidLayer {
    KelN_Layer layer;
    float slope, offset;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_HardSigmoidLayer) == 72);

// FixPoint and UnfixPoint
struct KelN_FixPointLayer {
    KelN_Layer layer;
    std::uint32_t multiplier;
    std::uint32_t mode;
    std::uint8_t top, bottom, left, right; // mode 4: the border that FixPoint adds and UnfixPoint removes
    std::uint32_t reserved[6];
};
static_assert(sizeof(KelN_FixPointLayer) == 68);

} // namespace nyxe::engine
