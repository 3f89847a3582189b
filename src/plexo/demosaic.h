// What the two ways to demosaic share, and the variants of the second one.
#pragma once

#include <string>

#include "plexo/ocl_state.h"

namespace nyxe::plexo {

// Kernels that depend on the layout of the filter cell come in four variants, whose names end in 0 for RGGB, 1 for
// GBRG, 2 for BGGR and 3 for GRBG.
std::string cell_variant(std::uint32_t pattern);

struct AhdOptions {
    bool yuv = false;    // compare colours as Y, U, V instead of CIELab
    bool median = false; // take coloured specks out afterwards
};
void OclDemosaicAHD(OclMfState& state, const AhdOptions& options);

} // namespace nyxe::plexo
