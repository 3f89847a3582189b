// One colour at every pixel becomes three, then Y, U and V: by patterned pixel grouping, or adaptive and directed by
// homogeneity.
#pragma once

#include <array>
#include <string>

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"

namespace nyxe::plexo {

// `input` and `green` are H x W i16. What `green` holds afterwards is of no use.
void OclDemosaicPPG(OclEnv& env, const plexo_tuning& param, const OclMem& input, const OclMem& green,
                    const OclMem& yuv);

// H x W i16 each.
struct ColourPlanes {
    OclMem blue, green, red;
};

// What the second way needs, for each direction of interpolation: 0 along the rows, 1 along the columns.
struct AhdImages {
    // `green` becomes the plane of direction 0.
    AhdImages(OclEnv& env, const OclMem& green);

    std::array<ColourPlanes, 2> planes;
    std::array<OclMem, 2> lab;     // H x W pixels of 4 x i16, with an image
    std::array<OclMem, 2> homo;    // H x W u8
    std::array<OclMem, 2> homoBox; // H x W u8
};

struct AhdOptions {
    bool yuv = false;    // compare colours as Y, U, V instead of CIELab
    bool median = false; // take coloured specks out afterwards
};

// To the planes of direction 0.
void OclDemosaicAHD(OclEnv& env, const plexo_tuning& param, const OclMem& input, const AhdImages& images,
                    const AhdOptions& options = {});
void Ocl_BGR2YUV(OclEnv& env, const ColourPlanes& planes, const OclMem& yuv);

// Leaves the first pixel of each cell: `cells` is half as wide and as high.
void OclPickCells(OclEnv& env, const OclMem& yuv, const OclMem& cells);

// B, G and R up to `white`, all `black` higher, u16. `output` may lie in the same memory.
void OclNormalize(OclEnv& env, const OclMem& yuv, const OclMem& output, int white, int black);

// Kernels that depend on the layout of the filter cell come in four variants, whose names end in 0 for RGGB, 1 for
// GBRG, 2 for BGGR and 3 for GRBG.
std::string cell_variant(std::uint32_t pattern);

} // namespace nyxe::plexo
