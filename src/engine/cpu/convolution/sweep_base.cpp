/*
 * Gathers the float, byte, transformed and product routines of the NYXE_VECTORS namespace into one
 * constant table, together with that namespace's three constants, so that callers can reach them
 * all through kBaseSweepCode.
 */
#include "engine/cpu/convolution/byte_sweep.h"
#include "engine/cpu/convolution/float_sweep.h"
#include "engine/cpu/convolution/product_code.h"
#include "engine/cpu/convolution/transformed_sweep.h"

namespace nyxe::engine {

const SweepCode kBaseSweepCode = {NYXE_VECTORS::sweep_floats,  NYXE_VECTORS::sweep_transformed_floats,
                                  NYXE_VECTORS::sweep_bytes,   NYXE_VECTORS::sweep_transformed_bytes,
                                  NYXE_VECTORS::multiply,      NYXE_VECTORS::multiply,
                                  NYXE_VECTORS::kUnitBytes,    NYXE_VECTORS::kTransformFlat,
                                  NYXE_VECTORS::kTransformDeep};

} // namespace nyxe::engine
