// Adds a frame to the accumulator where it shows what the reference shows.
#include "import/stages.h"

namespace nyxe::plexo {

void warp_diff_kernel_ocl(OclMfState& state) {
    OclEnv& env = state.env;
    const OclMem& lum = state.lumCur;
    const OclMem& flow = state.flow;
    const int last_row = flow.rows - 1;
    const int last_column = flow.cols / 2 - 1;
    constexpr int kHalf = 0; // the flow is as large as the luminance
    env.launch("Knl_warp_diff", "warp_diff_kernel_ocl", {lum.cols, lum.rows}, {32, 16}, lum, lum.pitch, lum.cols,
               lum.rows, flow, flow.pitch, last_row, last_column, kHalf, 1.0f, state.lumRef, state.diff, lum.pitch,
               lum.cols, lum.rows);

    const WorkSize quarters = {(lum.cols + 3) / 4, lum.rows};
    env.launch("Knl_Box_7x7_step1", "Knl_Box_7x7_step1_ocl", quarters, {32, 1}, state.diff, lum.pitch, state.boxSum,
               lum.pitch, lum.cols, lum.rows);
    // From here on the luminance is gone: the weights take its place.
    env.launch("Knl_Box_7x7_step2", "Knl_Box_7x7_step2_ocl", quarters, {128, 4}, state.boxSum, state.noiseRef,
               lum.pitch, state.weight, lum.pitch, lum.cols, lum.rows);

    constexpr int kFull = 1; // a vector of the flow stands for two pixels each way, and is half as long
    const OclMem& luma = state.lumaY;
    const OclMem& accum = state.accum;
    const int cols = accum.cols / 3;
    env.launch("Knl_Fusion_25", "Fusion_25_kernel_ocl", {cols / 2, accum.rows / 2}, {64, 8}, luma, luma.pitch,
               state.chromaUV, state.chromaUV.pitch, luma.cols, luma.rows, flow, flow.pitch, last_row, last_column,
               kFull, 2.0f, state.yuvRef, accum.pitch, state.weight, lum.pitch, accum, accum.pitch, cols, accum.rows);
}

} // namespace nyxe::plexo
