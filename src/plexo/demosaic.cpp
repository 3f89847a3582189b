/*
 * Starts the kernels that turn a picture with one colour at each pixel into Y, U and V, and some
 * smaller conversions of planes. The functions hold no state: they work out how many items a
 * kernel needs and pass buffers with their shapes. The grouping method needs its three launches in
 * order, as they hand on results through `green`.
 */
#include "plexo/demosaic.h"

namespace nyxe::plexo {
namespace {

// Rounds up, so a rest gets an item too: 17 columns in groups of 8 make 3.
constexpr int groups(int count, int size) { return (count + size - 1) / size; }

} // namespace

std::string cell_variant(std::uint32_t pattern) {
    // Indexed by where blue sits in the cell: for RGGB it is at position 3, which gives "0".
    constexpr const char* kByPositionOfBlue[4] = {"2", "1", "3", "0"};
    for (int position = 0; position < 4; ++position)
        if (colour_at(pattern, position) == 0) return kByPositionOfBlue[position];
    return "";
}

void OclDemosaicPPG(OclEnv& env, const plexo_tuning& param, const OclMem& input, const OclMem& green,
                    const OclMem& yuv) {
    const int cols = input.cols, rows = input.rows;
    // A picture of 64 x 48 gives 4 * 8 + 3 * 20 = 92 items.
    const int along_edges = 4 * groups(cols, 8) + 3 * (rows / 2 - 4);
    const auto pattern = static_cast<int>(param.pattern);
    env.launch("Knl_PPG_Merge", "Ocl_PPG_Merge", {along_edges}, {64, 1}, input, shape_of(input), green, shape_of(green),
               pattern);
    env.launch("Knl_PPG_InterG", "Ocl_Inter_PPG_G", {groups(cols - 2 * PPG_EDGE, 16), rows - 2 * PPG_EDGE}, {32, 8},
               input, shape_of(input), green, shape_of(green), pattern);

    env.launch("Knl_PPG_InterBR" + cell_variant(param.pattern), "Ocl_Inter_PPG_BR", {groups(cols - 4, 16), rows / 2},
               {32, 8}, input, shape_of(input), green, shape_of(green), yuv, shape_of(yuv, 3));
}

void Ocl_BGR2YUV(OclEnv& env, const ColourPlanes& planes, const OclMem& yuv) {
    const OclMem& blue = planes.blue;
    env.launch("Knl_BGR2YUV", "Ocl_BGR2YUV", {groups(blue.cols, 16), blue.rows}, {64, 1}, blue, planes.green,
               planes.red, shape_of(blue), yuv, shape_of(yuv, 3));
}

void OclPickCells(OclEnv& env, const OclMem& yuv, const OclMem& cells) {
    const gpu::Shape shape = shape_of(cells, 3);
    env.launch("Knl_pick_cells", "OclPickCells", {shape.cols, shape.rows}, {64, 4}, yuv, shape_of(yuv, 3), cells,
               shape);
}

void OclNormalize(OclEnv& env, const OclMem& yuv, const OclMem& output, int white, int black) {
    const gpu::Shape shape = shape_of(output, 3);
    env.launch("Knl_Normalize", "OclNormalize", {groups(shape.cols, 8), shape.rows}, {64, 16}, yuv, shape_of(yuv, 3),
               output, shape, white, black);
}

} // namespace nyxe::plexo
