// Small pictures of camera pictures, from a few samples of every block.
#pragma once

#include "nyxe/nyxe.h"

namespace nyxe::vanto {

// Makes a picture (formats 0x501, 0x601, 0x603 and 0x801 to 0x803) 1 to 8 times smaller: three 8-bit planes of one
// size, luma and the two chroma components. What does not fill a pair of blocks at the right and the bottom is left
// out; the caller makes `target` large enough. Returns 0, KEL_NYXE_ERR_INVALID_PARAM for another factor or
// kUnsupportedFormat, with nothing written then.
int DownscaleImageByFactor(const OvlxImage& source, const OvlxImage& target, int factor);

} // namespace nyxe::vanto
