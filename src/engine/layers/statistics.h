// Parameters of the layers that normalise, reduce, select and detect.
#pragma once

#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

struct KelN_SoftmaxLayer {
    KelN_Layer layer;
    std::uint32_t axis;         // a KelN_Axis
    std::uint32_t inner, outer; // written by the shape rule
    std::uint32_t reserved;
    std::uint16_t weights[256]; // bytes: the exponential of a value this many steps below the largest one
    std::uint32_t reserved2[8];
};
static_assert(sizeof(KelN_SoftmaxLayer) == 592);

struct KelN_InstanceNormLayer {
    static constexpr std::uint32_t kAffine = 4; // a factor and a bias for each channel
    KelN_Layer layer;
    float epsilon;
    std::uint32_t mode;
    std::uint32_t activation;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_InstanceNormLayer) == 76);

struct KelN_ReductionLayer {
    enum Operation : std::uint32_t { kMean = 0, kSum = 1, kMaximum = 5 };
    KelN_Layer layer;
    std::uint32_t operation;
    std::uint32_t reduces[5]; // N, C, H, W; of 5-D data N, C, D, H, W
    std::uint32_t reserved[9];
};
static_assert(sizeof(KelN_ReductionLayer) == 92);

struct KelN_NormalizeLayer {
    KelN_Layer layer;
    float means[4], factors[4]; // of the first channels
    std::uint32_t reserved[9];
};
static_assert(sizeof(KelN_NormalizeLayer) == 100);

struct KelN_NormalizeNNLayer {
    KelN_Layer layer;
    float order;
    std::uint32_t across_channels;
    float epsilon;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_NormalizeNNLayer) == 76);

struct KelN_MaxSelectNormLayer {
    KelN_Layer layer;
    std::uint32_t reserved;
    float epsilon;
    float threshold;
    std::uint32_t reserved2[8];
};
static_assert(sizeof(KelN_MaxSelectNormLayer) == 76);

// ArgMax and ArgMin
struct KelN_ArgMaxLayer {
    enum Axis : std::uint32_t { kChannels = 1, kWidth = 3, kVolume = 7 };
    KelN_Layer layer;
    std::uint32_t axis;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_ArgMaxLayer) == 68);

struct KelN_PriorBoxLayer {
    static constexpr std::uint32_t kSizes = 30;
    KelN_Layer layer;
    std::uint32_t image_height, image_width; // 0: those of the second input
    float step_height, step_width;           // 0: the image's extent over the feature map's
    float variances[4];
    std::uint32_t variance_count; // 1: the first serves for all
    float minimum_sizes[kSizes];
    std::uint32_t minimum_count;
    float maximum_sizes[kSizes]; // each belongs to a minimum
    std::uint32_t maximum_count;
    float aspect_ratios[kSizes];
    std::uint32_t aspect_count;
    float offset;
    std::uint32_t boxes_per_cell;
    std::uint32_t reserved;
    std::uint32_t clips;
    std::uint32_t reserved2[8];
};
static_assert(sizeof(KelN_PriorBoxLayer) == 488);

struct KelN_DetectionOutputLayer {
    KelN_Layer layer;
    std::uint32_t classes; // the background included
    std::uint32_t reserved[2];
    std::uint32_t background;
    float overlap_threshold;
    std::int32_t candidates; // of a class, at most
    std::uint32_t reserved2[3];
    std::int32_t kept; // records of the output
    float confidence_threshold;
    std::uint32_t reserved3[10];
};
static_assert(sizeof(KelN_DetectionOutputLayer) == 116);

struct KelN_BilateralSliceApplyLayer {
    KelN_Layer layer;
    std::uint32_t has_offset;
    std::uint32_t batches;
    std::uint32_t reserved[3];
    std::int32_t grid_channels;
    std::uint32_t reserved2[8];
};
static_assert(sizeof(KelN_BilateralSliceApplyLayer) == 88);

struct KelN_CostVolumeLayer {
    KelN_Layer layer;
    std::uint32_t reserved[2];
    std::uint32_t channels;
    std::uint32_t reserved2[12];
};
static_assert(sizeof(KelN_CostVolumeLayer) == 92);

} // namespace nyxe::engine
