// Operations on images in GPU memory that the pyramids and the flow are built from. A field holds two floats, x and y,
// for every pixel: its record counts 2 columns a pixel.
#pragma once

#include "plexo/frame.h"

namespace nyxe::plexo {

// For images of bytes and of floats.
void OclCopyDataBuffer2buffer(OclEnv& env, const OclMem& from, const OclMem& to);

void OclSetZero(OclEnv& env, const OclMem& floats);

// Frames the source with copies of its outermost pixels; `to` is `border` larger on every side.
void OclCopyMakerBorder(OclEnv& env, const OclMem& from, const OclMem& to, int border);

// 3 x 3 Sobel.
void OclSpatialGradient(OclEnv& env, const OclMem& gray, const OclMem& dx, const OclMem& dy);

// Which source pixels each destination pixel covers, and how much of them.
struct AreaTables {
    const OclMem& offsets;
    const OclMem& indices;
    const OclMem& shares;
};
void OclAreaResizeTables(OclEnv& env, const OclMem& from, const OclMem& to, OclMem& offsets, OclMem& indices,
                         OclMem& shares);
void OclResizeAREA(OclEnv& env, const OclMem& from, const OclMem& to, const AreaTables& tables);

// Some points of a field of this size.
struct FieldPoints {
    int cols, rows;
    gpu::Points points = {.first = 0, .stride = 1};
};

// Bilinear, and the vectors multiplied by `scale`. Only the points wanted are found, and lie side by side in `to`.
void OclResizeRescale_32fc2(OclEnv& env, const OclMem& from, const OclMem& to, FieldPoints wanted, float scale);

// Twice as large, bilinear, then the mean of 5 x 5 vectors, and the vectors multiplied by `scale`.
void OclBoxC2(OclEnv& env, const OclMem& to, const OclMem& from, float scale);

} // namespace nyxe::plexo
