// One colour at every pixel becomes three, then Y, U and V.
#include <string>

#include "plexo/demosaic.h"
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr int groups(int count, int size) { return (count + size - 1) / size; }

void Ocl_PPG_Merge(OclMfState& state) {
    const OclMem& input = state.input;
    // Eight columns of two rows a work item.
    state.env.launch("Knl_PPG_Merge", "Ocl_PPG_Merge", {groups(input.cols, 8), input.rows / 2}, {8, 16}, input,
                     state.planeB[0], state.planeG[0], state.planeR[0], input.cols, input.pitch, state.planeB[0].pitch,
                     static_cast<int>(state.param.pattern));
}

// `start` rows and columns are left out at every edge; a work item takes sixteen columns of one or two rows.
void interpolate(OclMfState& state, const std::string& kernel, const char* launcher, const OclMem& plane, int start,
                 int rows_each) {
    const OclMem& input = state.input;
    const WorkSize size = {groups(input.cols - 2 * start, 16), (input.rows - 2 * start) / rows_each};
    state.env.launch(kernel.c_str(), launcher, size, {32, 8}, input, state.planeG[0], plane, input.cols, input.pitch,
                     state.planeG[0].pitch, start, static_cast<int>(state.param.pattern));
}

} // namespace

std::string cell_variant(std::uint32_t pattern) {
    constexpr const char* kByPositionOfBlue[4] = {"2", "1", "3", "0"};
    for (int position = 0; position < 4; ++position)
        if (colour_at(pattern, position) == 0) return kByPositionOfBlue[position];
    return "";
}

void OclDemosaicPPG(OclMfState& state) {
    const std::string layout = cell_variant(state.param.pattern);
    Ocl_PPG_Merge(state);
    interpolate(state, "Knl_PPG_InterG", "Ocl_Inter_PPG_G", state.input, 3, 1);
    interpolate(state, "Knl_PPG_InterB" + layout, "Ocl_Inter_PPG_B", state.planeB[0], 1, 2);
    interpolate(state, "Knl_PPG_InterR" + layout, "Ocl_Inter_PPG_R", state.planeR[0], 1, 2);
}

void Ocl_BGR2YUV(OclMfState& state) {
    const OclMem& plane = state.planeB[0];
    state.env.launch(state.isRef ? "Knl_BGR2YUV2" : "Knl_BGR2YUV", "Ocl_BGR2YUV", {groups(plane.cols, 8), plane.rows},
                     {64, 1}, state.planeB[0], state.planeG[0], state.planeR[0], plane.pitch, state.lumaY,
                     state.chromaUV, state.yuvRef, state.lumaY.pitch, state.chromaUV.pitch, state.yuvRef.pitch,
                     static_cast<int>(state.isRef));
}

} // namespace nyxe::plexo
