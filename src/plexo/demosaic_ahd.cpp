// Adaptive homogeneity-directed demosaicing, direction 0 along the rows and 1 along the columns.
#include "plexo/demosaic.h"
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr int kMargin = 2; // rows and columns that the interpolation leaves out at each edge
constexpr int kLow = -kFullRange;
constexpr int kHigh = kFullRange;

void Ocl_Merge(OclMfState& state) {
    const OclMem& input = state.input;
    state.env.launch("Knl_Merge2", "Ocl_Merge", {input.cols / 2, input.rows}, {8, 16}, input, state.planeB[0],
                     state.planeG[0], state.planeR[0], state.planeB[1], state.planeG[1], state.planeR[1], input.pitch,
                     input.rows, state.planeB[0].pitch, static_cast<int>(state.param.pattern));
}

void Ocl_InterGG(OclMfState& state) {
    const OclMem& plane = state.planeB[0];
    state.env.launch("Knl_InterGG2", "Ocl_InterGG", {(plane.cols - 2 * kMargin) / 2, plane.rows - 2 * kMargin}, {32, 8},
                     state.planeB[0], state.planeG[0], state.planeR[0], state.planeG[1], plane.cols, plane.pitch,
                     kMargin, kMargin, static_cast<int>(state.param.pattern));
}

// Ocl_InterR and Ocl_InterB.
void fill_colour(OclMfState& state, const std::string& kernel, const char* launcher, int direction) {
    const OclMem& plane = state.planeB[direction];
    const WorkSize cells = {(plane.cols - 2 * kMargin) / 2, (plane.rows - 2 * kMargin) / 2};
    state.env.launch(kernel.c_str(), launcher, cells, {32, 1}, state.planeB[direction], state.planeG[direction],
                     state.planeR[direction], plane.cols, plane.rows, plane.pitch, plane.cols * plane.rows, kMargin,
                     kMargin, static_cast<int>(state.param.pattern), kLow, kHigh);
}

void Ocl_CIElab(OclMfState& state, int direction) {
    // From the camera's R, G, B to X, Y, Z; every row adds up to 1, so that gray stays gray.
    constexpr cl_float4 kX = {{0.6806099f, 0.0351538f, 0.2842362f, 0}};
    constexpr cl_float4 kY = {{0.2483343f, 0.7166106f, 0.0350551f, 0}};
    constexpr cl_float4 kZ = {{0.1077901f, -0.5059596f, 1.3984483f, 0}};
    const OclMem& lab = state.lab[direction];
    const OclMem& plane = state.planeR[direction];
    state.env.launch("Knl_CIELab2", "Ocl_CIElab", {plane.cols, plane.rows}, {256, 1}, state.planeB[direction],
                     state.planeG[direction], plane, plane.cols, plane.pitch, lab, lab.cols, lab.rows, lab.pitch, kX,
                     kY, kZ);
}

void Ocl_CIEYuv(OclMfState& state, int direction) {
    // BT.601 weights with 14 fractional bits; see the kernel for their order.
    constexpr cl_int kMiddle = ((kHigh * 16384 + 16384) >> 1) + 8192;
    constexpr cl_int8 kFirst = {{kHigh, kLow, kMiddle, 4898, 9617, 1867, -2763, -5428}};
    constexpr cl_int4 kSecond = {{8192, 8192, -6859, -1332}};
    const OclMem& lab = state.lab[direction];
    const OclMem& plane = state.planeB[direction];
    state.env.launch("Knl_CIEYuv", "Ocl_CIEYuv", {plane.cols, plane.rows}, {4, 4}, plane, state.planeG[direction],
                     state.planeR[direction], plane.cols, plane.pitch, lab, lab.cols, lab.pitch, kFirst, kSecond);
}

void Ocl_HomoMap(OclMfState& state) {
    constexpr int kEdge = 1;
    const OclMem& homo = state.homo[0];
    for (const OclMem& lab : state.lab) lab.update_image(state.env);
    state.env.launch("Knl_HomoMap", "Ocl_HomoMap", {homo.cols - 2 * kEdge, homo.rows - 2 * kEdge}, {32, 2},
                     state.lab[0].image(), state.lab[1].image(), state.homo[0], state.homo[1], homo.cols * homo.rows,
                     homo.cols, homo.rows, homo.pitch, kEdge, kEdge);
}

void Ocl_Box(OclMfState& state, int direction) {
    constexpr int kSum = 0;
    const OclMem& from = state.homo[direction];
    const OclMem& to = state.homoBox[direction];
    state.env.launch("Knl_Box", "Ocl_Box", {(to.cols + 3) / 4, to.rows}, {16, 32}, from, from.cols, from.rows,
                     from.pitch, to, to.cols, to.rows, to.pitch, kSum);
}

void Ocl_HO2BGR(OclMfState& state) {
    constexpr int kEdge = 1;
    const OclMem& box = state.homoBox[0];
    state.env.launch("Knl_HO2BGR", "Ocl_HO2BGR", {(box.cols - 1) / 2, box.rows - 2 * kEdge}, {64, 2}, state.homoBox[0],
                     state.homoBox[1], state.planeB[0], state.planeG[0], state.planeR[0], state.planeB[1],
                     state.planeG[1], state.planeR[1], state.planeR[1].pitch, box.cols, box.rows, box.pitch, kEdge,
                     kEdge);
}

// Ocl_MedianFilter0 to Ocl_MedianFilter2. The planes of direction 1 are free by then.
void take_specks_out(OclMfState& state) {
    constexpr int kEdge = 1;
    OclEnv& env = state.env;
    const OclMem& plane = state.planeB[0];
    const WorkSize quarters = {(plane.cols + 3) / 4, plane.rows};
    env.launch("Knl_MedianFilter0_1", "Ocl_MedianFilter0", quarters, {2, 32}, state.planeB[0], state.planeG[0],
               state.planeR[0], plane.pitch);
    env.launch("Knl_MedianFilter1_1", "Ocl_MedianFilter1", {plane.cols, plane.rows}, {2, 32}, state.planeB[0],
               state.planeR[0], state.planeB[1], state.planeR[1], plane.cols, plane.rows, plane.pitch, kEdge, kEdge);
    env.launch("Knl_MedianFilter2_1", "Ocl_MedianFilter2", quarters, {2, 32}, state.planeB[1], state.planeG[0],
               state.planeR[1], state.planeB[0], state.planeR[0], plane.pitch, kLow, kHigh);
}

} // namespace

void OclDemosaicAHD(OclMfState& state, const AhdOptions& options) {
    const std::string layout = cell_variant(state.param.pattern);
    Ocl_Merge(state);
    Ocl_InterGG(state);
    for (int direction = 0; direction < 2; ++direction) {
        fill_colour(state, "Knl_AHD_InterR" + layout, "Ocl_InterR", direction);
        fill_colour(state, "Knl_AHD_InterB" + layout, "Ocl_InterB", direction);
        if (options.yuv)
            Ocl_CIEYuv(state, direction);
        else
            Ocl_CIElab(state, direction);
    }
    Ocl_HomoMap(state);
    for (int direction = 0; direction < 2; ++direction) Ocl_Box(state, direction);
    Ocl_HO2BGR(state);
    if (options.median) take_specks_out(state);
}

void OclDemosaicAHD(OclMfState& state) { OclDemosaicAHD(state, {}); }

} // namespace nyxe::plexo
