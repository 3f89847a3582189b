// Parameters of the layers that move, join or cut tensors.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

struct KelN_PermuteLayer {
    KelN_Layer layer;
    std::uint32_t order[4];                                             // the input axis of each output axis
    std::uint32_t input_strides[4], output_strides[4], output_elements; // written by the shape rule
    std::uint32_t order_count;
    std::uint32_t reserved[9];
};
static_assert(sizeof(KelN_PermuteLayer) == 124);

struct KelN_ReshapeLayer {
    static constexpr std::uint32_t kInferred = 0xffffffff;
    KelN_Layer layer;
    std::uint32_t shape[4]; // 0 keeps the input's extent
    std::uint32_t order; // KelN_Layout: interleaved takes the elements channels first; 5-D ones give the output a depth
    std::uint32_t depth;
    std::uint32_t reserved[7];
};
static_assert(sizeof(KelN_ReshapeLayer) == 84);

// Concat and ShuffleChannelConcat
struct KelN_ConcatLayer {
    KelN_Layer layer;
    std::uint32_t axis;
    std::int32_t multipliers[10]; // bytes: from the scale of each input to that of the output
    std::uint32_t shift;
    std::uint32_t activation;
    std::uint32_t joins_constant; // 1: the first constant follows the inputs
    std::uint32_t reserved[7];
};
static_assert(sizeof(KelN_ConcatLayer) == 116);

// A single input is joined with a constant whatever the layer says; there is nothing else to join.
inline bool KelN_Concat_JoinsConstant(const LayerCall& call) {
    return call.inputs() == 1 || call.layer<KelN_ConcatLayer>().joins_constant == 1;
}

struct KelN_SliceLayer {
    KelN_Layer layer;
    std::uint32_t axis;
    std::int32_t points[10]; // where all slices but the first start; all 0: slices of equal size
    std::int32_t sizes[10];  // written by the shape rule, as are the next two
    std::uint32_t outer, inner;
    std::uint32_t count;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_SliceLayer) == 160);

struct KelN_ChannelShuffleLayer {
    KelN_Layer layer;
    std::int32_t groups;
    std::uint32_t reserved[3];
    std::int32_t gpu_groups; // where other writers put them in images for the GPU
    std::uint32_t reserved2[6];
};
static_assert(sizeof(KelN_ChannelShuffleLayer) == 76);

struct KelN_TransposeLayer {
    KelN_Layer layer;
    std::uint32_t reserved[2];
    std::uint32_t order[5]; // the last is 0 when there are four
    std::uint32_t reserved2;
    std::int32_t view[4]; // the last four extents of the 5-D view that an order of five refers to in a 4-D tensor
    std::uint32_t reserved3[8];
};
static_assert(sizeof(KelN_TransposeLayer) == 112);

struct KelN_StridedSliceLayer {
    KelN_Layer layer;
    std::int32_t axes[5]; // -1: none
    std::int32_t begins[5], ends[5], strides[5];
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_StridedSliceLayer) == 144);

struct KelN_MatMulLayer {
    enum Order : std::uint32_t { kTwoInputs = 0, kConstantFirst = 1, kConstantSecond = 2 };
    KelN_Layer layer;
    std::uint32_t activation;
    std::uint32_t order;
    std::uint32_t output_extent; // constant first: rows; constant second: columns
    std::uint32_t reserved[5];
};
static_assert(sizeof(KelN_MatMulLayer) == 64);

// Gather and TopK
struct KelN_PickLayer {
    KelN_Layer layer;
    std::uint32_t axis;
    std::uint32_t value; // Gather: 4 rotates the output's axes; TopK: how many
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_PickLayer) == 72);

} // namespace nyxe::engine
