// Parameters of the layers that take pictures in camera formats into a net, and back out of it.
#pragma once

#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

// Which planes of a colour picture come first.
enum KelN_ChannelOrder : std::uint32_t { kRgb = 0, kBgr = 1 };

enum KelN_ResizeMode : std::uint32_t { kBilinear = 0, kNearest = 1 };

struct KelN_ColorConvertLayer {
    KelN_Layer layer;
    std::uint32_t chlorder;
    std::uint32_t reserved[8];
};

// In pixels of the first input.
struct KelN_CropRectangle {
    std::int32_t left, top, height, width;
};

struct KelN_CropLayer {
    KelN_Layer layer;
    KelN_CropRectangle crop;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_CropLayer) == 80);

// Crop_Resize and the conversions to I444
struct KelN_CropResizeLayer {
    KelN_Layer layer;
    KelN_CropRectangle crop;
    std::uint32_t mode;
    std::int32_t width, height;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_CropResizeLayer) == 92);

struct KelN_CropToRgbResizeLayer {
    KelN_Layer layer;
    KelN_CropRectangle crop;
    std::uint32_t chlorder;
    std::uint32_t mode;
    std::int32_t width, height;
    std::uint32_t reserved[8];
};
static_assert(sizeof(KelN_CropToRgbResizeLayer) == 96);

struct KelN_CropRotateResizeLayer {
    KelN_Layer layer;
    std::uint32_t reserved[2];
    std::int32_t crop_height, crop_width;
    std::int32_t angle;              // in degrees
    std::int32_t source_x, source_y; // the pixel that comes to lie at output_x, output_y
    std::int32_t output_x, output_y;
    std::uint32_t reserved2;
    float zoom;
    std::int32_t height, width;
    std::uint32_t chlorder;
    std::uint32_t reserved3[7]; // and one more in the classes that convert colours
};
static_assert(sizeof(KelN_CropRotateResizeLayer) == 116);

} // namespace nyxe::engine
