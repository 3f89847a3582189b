// Parameters of the layers that pad, repeat, rearrange blocks of or resample tensors.
#pragma once

#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

struct KelN_UpSampleLayer {
    KelN_Layer layer;
    float multiplier; // of float outputs
    std::uint32_t factor;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_UpSampleLayer) == 72);

#pragma pack(push, 1)
struct KelN_ResizeBilinearLayer {
    KelN_Layer layer;
    std::uint32_t aligns_corners;
    std::uint32_t half_pixels;
    std::uint32_t height, width; // both 0: the input's over the divisors
    std::uint8_t fraction_bits;  // of the weights for bytes
    float height_divisor, width_divisor;
    std::uint8_t reserved[24];
};
#pragma pack(pop)
static_assert(sizeof(KelN_ResizeBilinearLayer) == 81);

struct KelN_ResizeNearestNeighborLayer {
    KelN_Layer layer;
    std::uint32_t
        mode; // 0: the scale is in / out, rounded down; 1: corners are aligned; 2: as 0, rounded to the nearest
    std::uint32_t reserved;
    std::uint32_t height, width; // both 0: the input's over the divisors
    float scales[2];             // written by the shape rule; before its first run the model's divisors
    float divisors[2];           // height and width
    std::uint32_t reserved2[6];
};
static_assert(sizeof(KelN_ResizeNearestNeighborLayer) == 88);

struct KelN_Depth2SpaceLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    std::uint32_t block;
    std::uint32_t mode; // always 0
    std::uint32_t
        order; // 0: the place in the block is the outer part of the channel's number; 1: the output channel is
    std::uint32_t reserved2[7];
};
static_assert(sizeof(KelN_Depth2SpaceLayer) == 76);

struct KelN_UnpoolingLayer {
    KelN_Layer layer;
    std::int32_t factors[2], reductions[2]; // height and width
    std::int32_t size[2];                   // below 1: from the two above
    std::uint32_t size_computed;            // by the shape rule, which then renews it for every input size
    std::uint32_t reserved[7];
};
static_assert(sizeof(KelN_UnpoolingLayer) == 88);

struct KelN_TileLayer {
    KelN_Layer layer;
    std::int32_t shape[4];
    std::uint32_t reserved;
    std::int32_t repeats[4]; // all 0: the shape above
    std::int32_t depth_repeats;
    std::int32_t depth;
    std::uint32_t reserved2[2];
};
static_assert(sizeof(KelN_TileLayer) == 84);

} // namespace nyxe::engine
