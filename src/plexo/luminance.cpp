// The small pictures of a frame that the alignment and the motion test look at.
#include <algorithm>

#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr float kLuminanceWhite = 2047;

// Cells between two columns or two rows of the lens-shading grid, and so what a cell moves on it.
float step_on_grid(int points, int cells) { return static_cast<float>(points - 1) / static_cast<float>(cells); }

} // namespace

void lens_shade_kernel_ocl(OclMfState& state) {
    const plexo_tuning& param = state.param;
    ensure_size(state.env, state.lscMap, param.halfRows, 4 * param.lscCols, Elem::kF32);
    state.env.launch("Knl_lenshade", "lens_shade_kernel_ocl", {param.lscCols, param.halfRows}, {256, 1}, state.lscTable,
                     state.lscTable.pitch, state.lscMap, state.lscMap.pitch, param.lscCols, param.halfRows,
                     step_on_grid(param.lscRows, param.halfRows));
}

void Luminary_kernel_ocl(OclMfState& state, const OclMem& lum) {
    constexpr const char* kName = "Luminary_kernel_ocl";
    constexpr WorkSize kLocal = {256, 1};
    constexpr float kScale = kLuminanceWhite / kFullRange;
    const WorkSize cells = {(lum.cols + 3) / 4, lum.rows};
    const std::array<float, 4>& gain = state.param.posGain;
    cl_float4 black;
    std::copy(state.param.blackLevel.begin(), state.param.blackLevel.end(), black.s);
    if (state.param.lscEnable) {
        state.env.launch("Knl_Luminary", kName, {cells.x, (lum.rows + 3) / 4}, kLocal, state.input, state.input.pitch,
                         state.lscMap, state.lscMap.pitch, lum, lum.pitch, gain[0], gain[1], gain[2], gain[3], kScale,
                         black, lum.cols, lum.rows, step_on_grid(state.param.lscCols, lum.cols));
    } else {
        state.env.launch("Knl_Luminary0", kName, cells, kLocal, state.input, state.input.pitch, lum, lum.pitch,
                         lum.cols, lum.rows, gain[0], gain[1], gain[2], gain[3], kScale, black);
    }
}

void OclCalGrayImg(OclMfState& state, const OclMem& lum) {
    // The BT.709 curve: a straight toe up to `kToe`, then kGain * light^kExponent + kOffset.
    constexpr float kGain = 1.099f;
    constexpr float kOffset = -0.099f;
    constexpr float kSlope = 4.5137744f;
    constexpr float kToe = 0.018f;
    constexpr float kExponent = 0.45f;
    const OclMem& gray = state.gray;
    state.env.launch("Knl_CalGrayImg", "OclCalGrayImg", {gray.cols, gray.rows}, {32, 8}, lum, lum.cols, lum.rows,
                     lum.pitch, gray, gray.cols, gray.rows, gray.pitch, 1 / kLuminanceWhite, kGain, kOffset, kSlope,
                     kToe, kExponent);
}

} // namespace nyxe::plexo
