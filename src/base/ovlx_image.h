// Images whose planes lie in one block of memory. Results: 0, KEL_NYXE_ERR_INVALID_PARAM, KEL_NYXE_ERR_NO_MEMORY, or
// kUnsupportedFormat.
#pragma once

#include <cstdint>

#include "nyxe/nyxe.h"

namespace nyxe {

constexpr int kUnsupportedFormat = 3;

// Fills `image` for a pixel format, without planes, and the number of rows of its planes 0 to 2.
int calcOvlxPlaneLayout(OvlxImage* image, std::int32_t width, std::int32_t height, std::uint32_t format,
                        std::uint32_t rows[3]);

// A null manager means the heap.
int createOvlxImage(OvlxImage** image, std::int32_t width, std::int32_t height, std::uint32_t format, void* manager);
void releaseOvlxImage(OvlxImage** image, void* manager);

int copyOvlxImage(OvlxImage* to, const OvlxImage* from);

// Both images have one format and both rectangles one size. A null rectangle means the whole image.
int copyOvlxImageRect(OvlxImage* to, const __tag_rect* to_rect, const OvlxImage* from, const __tag_rect* from_rect);

} // namespace nyxe
