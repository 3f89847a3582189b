/*
 * Turns the raw samples of a frame into normalised ones and a half-size luminance, and that into
 * gray. Lens shading is interpolated in two steps: between grid rows once, at construction, and
 * between grid columns for each frame. Luminary_kernel_ocl changes its input, so it may run only
 * once on a frame, and before OclCalGrayImg, which reads the luminance.
 */
#include "plexo/luminance.h"

#include <algorithm>
#include <vector>

namespace nyxe::plexo {
namespace {

constexpr float kLuminanceWhite = 2047;

// Cells between two columns or two rows of the lens-shading grid, and so what a cell moves on it.
float step_on_grid(int points, int cells) { return static_cast<float>(points - 1) / static_cast<float>(cells); }

// lscRows x 4 lscCols f32: four gains a grid point, by position in the filter cell.
OclMem OclMfUploadLscTable(OclEnv& env, const plexo_tuning& param) {
    const int points = param.lscRows * param.lscCols;
    std::vector<float> gains(4 * static_cast<std::size_t>(points));
    // From one plane for each position to four neighbouring gains a point: position 2 of point 5
    // goes to 22.
    for (int point = 0; point < points; ++point)
        for (int position = 0; position < 4; ++position) gains[4 * point + position] = param.lscPlane[position][point];
    OclMem table = OclMem::OclMemCreate(env, param.lscRows, 4 * param.lscCols, Elem::kF32);
    table.OclMemWrite(env, gains.data(), 4 * sizeof(float) * param.lscCols);
    return table;
}

} // namespace

Luminance::Luminance(OclEnv& env, const plexo_tuning& param) : env_(env), param_(param) {
    // The map is made only here, so lscEnable and the gains in `param` have to be set before.
    if (param.lscEnable) lens_shade_kernel_ocl();
}

void Luminance::lens_shade_kernel_ocl() {
    const OclMem table = OclMfUploadLscTable(env_, param_);
    lscMap_ = OclMem::OclMemCreate(env_, param_.halfRows, 4 * param_.lscCols, Elem::kF32);
    // With 13 grid rows and 1500 rows of cells the step is 12 / 1500 = 0.008, so row 750 lies on
    // grid row 6.
    env_.launch("Knl_lenshade", "lens_shade_kernel_ocl", {param_.lscCols, param_.halfRows}, {256, 1}, table,
                shape_of(table, 4), lscMap_, shape_of(lscMap_, 4), step_on_grid(param_.lscRows, param_.halfRows));
}

void Luminance::Luminary_kernel_ocl(const OclMem& input, const OclMem& lum) const {
    constexpr const char* kName = "Luminary_kernel_ocl";
    constexpr WorkSize kLocal = {256, 1};
    gpu::Levels levels = {};
    std::ranges::copy(param_.blackLevel, levels.black);
    std::ranges::copy(param_.posGain, levels.gain);
    levels.to_luminance = kLuminanceWhite / FULL_RANGE;
    // One work item takes four cells of a row, and with lens shading four rows of them as well.
    const WorkSize cells = {(lum.cols + 3) / 4, lum.rows};
    if (param_.lscEnable) {
        levels.cells_to_grid = step_on_grid(param_.lscCols, lum.cols);
        env_.launch("Knl_Luminary", kName, {cells.x, (lum.rows + 3) / 4}, kLocal, input, shape_of(input), lscMap_,
                    shape_of(lscMap_, 4), lum, shape_of(lum), levels);
    } else {
        env_.launch("Knl_Luminary0", kName, cells, kLocal, input, shape_of(input), lum, shape_of(lum), levels);
    }
}

// The slope makes both parts of the curve meet at the toe: 1.099 * 0.018 ^ 0.45 - 0.099 is
// 0.08125, as is 4.5137744 * 0.018. White gives 1.099 - 0.099 = 1.
void Luminance::OclCalGrayImg(const OclMem& lum, const OclMem& gray) const {
    // The curve of BT.709.
    constexpr gpu::GrayCurve kCurve = {.from_luminance = 1 / kLuminanceWhite,
                                       .toe = 0.018f,
                                       .slope = 4.5137744f,
                                       .gain = 1.099f,
                                       .exponent = 0.45f,
                                       .offset = -0.099f};
    env_.launch("Knl_CalGrayImg", "OclCalGrayImg", {gray.cols, gray.rows}, {32, 8}, lum, gray, shape_of(lum), kCurve);
}

} // namespace nyxe::plexo
