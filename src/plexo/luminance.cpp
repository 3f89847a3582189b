// The small pictures of a frame that the alignment and the motion test look at.
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr float kLuminanceWhite = 2047;

// Anew for each frame: later stages need the memory.
void lens_shade_kernel_ocl(OclMfState& state) {
    const plexo_tuning& param = state.param;
    const float xmul = static_cast<float>(param.lscCols - 1) / static_cast<float>(param.halfCols);
    const float ymul = static_cast<float>(param.lscRows - 1) / static_cast<float>(param.halfRows);
    constexpr int kNoBorder = 0;
    state.env.launch("Knl_lenshade", "lens_shade_kernel_ocl", {(param.halfCols + 7) / 8, param.halfRows}, {256, 1},
                     state.lscTable, state.lscTable.pitch, state.lscMap, state.lscMap.pitch, param.halfCols,
                     param.halfRows, xmul, ymul, kNoBorder, kNoBorder);
}

} // namespace

void Luminary_kernel_ocl(OclMfState& state, const OclMem& lum) {
    constexpr const char* kName = "Luminary_kernel_ocl";
    constexpr WorkSize kLocal = {256, 1};
    constexpr float kScale = kLuminanceWhite / kFullRange;
    const WorkSize cells = {(lum.cols + 3) / 4, lum.rows};
    const std::array<float, 4>& gain = state.param.posGain;
    const auto black = static_cast<float>(state.param.blackLevel);
    if (state.param.lscEnable) {
        lens_shade_kernel_ocl(state);
        state.env.launch("Knl_Luminary", kName, cells, kLocal, state.input, state.input.pitch, state.lscMap,
                         state.lscMap.pitch, lum, lum.pitch, gain[0], gain[1], gain[2], gain[3], kScale, black,
                         lum.cols);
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
