// Transposed convolutions, also grouped ones. A work item makes DECONV_OUTPUTS channels of a piece of a row that LANES
// neighbours of the input give: STRIDE elements each.
#include "tensor.clh"

#include "activation.clh"

#define NAME deconv_stride1
#define STRIDE 1
#include "deconv.clh"

#define NAME deconv_stride2
#define STRIDE 2
#include "deconv.clh"

#define NAME deconv_stride3
#define STRIDE 3
#include "deconv.clh"

#define NAME deconv_stride4
#define STRIDE 4
#include "deconv.clh"

#define NAME deconv_stride8
#define STRIDE 8
#include "deconv.clh"
