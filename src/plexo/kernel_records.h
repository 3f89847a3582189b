// The records that kernels take as arguments, as their sources declare them.
#pragma once

#include "ocl/ocl_mem.h"

namespace nyxe::plexo {

namespace gpu {
#include "kernels/plexo/launch.h"
} // namespace gpu

// Of an image that has so many elements a pixel.
inline gpu::Shape shape_of(const ocl::OclMem& image, int elements = 1) {
    return {image.cols / elements, image.rows, image.pitch};
}

} // namespace nyxe::plexo
