// Kernels on 8-bit images. The caller brings every buffer, and different buffers may be worked on at once. Those with a
// result return 0, -1 for a missing pointer or -2 for a size or format that they refuse, with nothing written then.
#pragma once

#include <cstdint>

#include "nyxe/nyxe.h"

namespace nyxe {

enum : std::int32_t { kImageMissing = -1, kImageRefused = -2 };

// Pixel formats by their layout in memory.
enum : std::uint32_t {
    kPixelsBgr = 0x201,
    kPixelsRgb = 0x204,
    kPixelsGray = 0x701,
    kPixelsNv12 = 0x801, // full-range luma, then one row of Cb Cr pairs for two rows of pixels
    kPixelsNv21 = 0x802  // the same with Cr Cb pairs
};

// The two planes may share one pitch, with none given for the chroma.
inline std::int32_t chroma_pitch(const OvlxImage& image) {
    return image.pitches[1] != 0 ? image.pitches[1] : image.pitches[0];
}

// Turn a plane clockwise by 90, 180 or 270 degrees; any other angle writes nothing. Widths and pitches are in bytes;
// RotatePlane16 moves pairs of bytes as one.
void kinetta_RotatePlane8(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                          std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                          std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height);
void kinetta_RotatePlane16(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                           std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                           std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height);

// Swaps the first and the third byte of tight 3-byte pixels. Both buffers may be the same.
std::int32_t kinetta_Reorder24(const std::uint8_t* source, std::uint8_t* target, std::int64_t width,
                               std::int64_t height);

// NV12 or NV21 to blue, green, red. The target's size counts; an odd last column or row stays as it was.
std::int32_t kinetta_SemiPlanar801To201(const OvlxImage* source, const OvlxImage* target);
std::int32_t kinetta_SemiPlanar802To201(const OvlxImage* source, const OvlxImage* target);

// The mean of `kernel` x `kernel` samples (odd, at least 3), edges repeated; one too low by its rounding. `work` holds
// 4 x width + 2 x kernel x width bytes; source and target may be the same.
std::int32_t kinetta_BoxFilterU8(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work,
                                 std::uint32_t kernel, std::uint32_t width, std::uint32_t height, std::uint32_t pitch);

// These take tight planes, and a tight plane as work buffer. All but the median may write over their source.
std::int32_t kinetta_GaussianBlur5x5(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work,
                                     std::int32_t width, std::int32_t height);
std::int32_t kinetta_Dilate3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                               std::int32_t height);
std::int32_t kinetta_Erode3x3(const std::uint8_t* source, std::uint8_t* target, std::uint8_t* work, std::int32_t width,
                              std::int32_t height);
std::int32_t kinetta_Median3x3(const std::uint8_t* source, std::uint8_t* target, std::int32_t width,
                               std::int32_t height);

// Bilinear resizes. A: one plane, by pixel centres, 10 x target width bytes of work. B and E: NV12 and NV21, with the
// nearest chroma pair, 18 x target width. D: 3-byte pixels, corner on corner, 22 x target width.
std::int32_t kinetta_Resize_A(std::uint8_t* work, std::int32_t work_size, const std::uint8_t* source,
                              std::int32_t source_width, std::int32_t source_height, std::int32_t source_pitch,
                              std::uint8_t* target, std::int32_t target_width, std::int32_t target_height,
                              std::int32_t target_pitch);
std::int32_t kinetta_Resize_B(std::uint8_t* work, std::int32_t work_size, const OvlxImage* source,
                              const OvlxImage* target);
std::int32_t kinetta_Resize_E(std::uint8_t* work, std::int32_t work_size, const OvlxImage* source,
                              const OvlxImage* target);
std::int32_t kinetta_Resize_D(std::uint8_t* work, std::int32_t work_size, const std::uint8_t* source,
                              std::int32_t source_width, std::int32_t source_height, std::int32_t source_pitch,
                              std::uint8_t* target, std::int32_t target_width, std::int32_t target_height,
                              std::int32_t target_pitch);

// Reductions to the mean of the pixels that each target pixel covers, for 3-byte pixels and for NV21. They also return
// KEL_NYXE_ERR_NO_MEMORY.
std::int32_t kinetta_Resize_C(const OvlxImage* source, const OvlxImage* target);
std::int32_t kinetta_ResizeYuv802(const OvlxImage* source, const OvlxImage* target);

} // namespace nyxe
