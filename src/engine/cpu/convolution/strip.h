// The strip of input rows that a sweep works on, laid out for its stride: columns, and rows, that one tap visits in
// turn stand side by side. So a tap is one offset, whatever the stride.
//
// A strip holds units of 32 bits: a float, or the bytes that one lane multiplies at once. These are of neighbouring
// input channels, or, where a window has only one, of neighbouring taps.
#pragma once

#include "engine/cpu/convolution/product.h"
#include "engine/cpu/convolution/sweep.h"

namespace nyxe::engine {

struct StripPlan {
    int unit;                      // input values in a unit
    bool units_of_taps;            // rather than of channels
    int planes, taps, tap_columns; // counted in units
    int rows;                      // output rows of a full strip
    int phases_y, phases_x;        // rows and columns beside each other that different taps begin at
    int plane_rows, pitch;         // of one phase
    std::ptrdiff_t plane_size;     // all phases
    int line;                      // input columns that a row of the strip takes

    // What scratch memory holds, as offsets in bytes.
    std::ptrdiff_t offsets, lines, strip, weights, starts, sums, end;
};

StripPlan plan_strip(const Sweep& sweep, int unit);

// Transformed kernels make four outputs of sixteen products instead of 36, and in three dimensions eight of 64 instead
// of 216. The strip is that of the four values along each axis that lie under a tile of outputs, slice by slice.
struct TransformPlan {
    static constexpr int kTiles = 48; // that go through together
    Sweep tiles;
    StripPlan strip;       // of one slice
    int slices, positions; // under a tile, and its products
    int inputs, outputs;   // that the weights have room for, inputs in units
    std::ptrdiff_t values, products, rows, end;
};

TransformPlan plan_transform(const Sweep& sweep, int unit);

// The work itself, built for every processor (base) and for newer ones.
struct SweepCode {
    void (*floats)(const FloatSweep& sweep, const StripPlan& plan, std::byte* scratch);
    void (*transformed_floats)(const FloatSweep& sweep, const TransformPlan& plan, std::byte* scratch);
    void (*bytes)(const ByteSweep& sweep, const StripPlan& plan, std::byte* scratch);
    void (*transformed_bytes)(const ByteSweep& sweep, const TransformPlan& plan, std::byte* scratch);
    void (*float_product)(const FloatProduct& product);
    void (*byte_product)(const ByteProduct& product);
    int byte_unit;
    int transform_flat, transform_deep; // from how many channels on it is faster for bytes
};
extern const SweepCode kBaseSweepCode, kNewerSweepCode;

} // namespace nyxe::engine
