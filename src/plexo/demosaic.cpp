// One colour at every pixel becomes three, then Y, U and V.
#include <string>

#include "plexo/demosaic.h"
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr int groups(int count, int size) { return (count + size - 1) / size; }

const OclMem& yuv_of_frame(const OclMfState& state) { return state.isRef ? state.yuvRef : state.yuvCur; }

void Ocl_PPG_Merge(OclMfState& state) {
    const OclMem& input = state.input;
    const int items = 4 * groups(input.cols, 8) + 3 * (input.rows / 2 - 4); // along the four edges
    state.env.launch("Knl_PPG_Merge", "Ocl_PPG_Merge", {items}, {64, 1}, input, state.planeG[0], input.cols, input.rows,
                     input.pitch, state.planeG[0].pitch, static_cast<int>(state.param.pattern));
}

void Ocl_Inter_PPG_G(OclMfState& state) {
    constexpr int kEdge = 3;
    const OclMem& input = state.input;
    state.env.launch("Knl_PPG_InterG", "Ocl_Inter_PPG_G", {groups(input.cols - 2 * kEdge, 16), input.rows - 2 * kEdge},
                     {32, 8}, input, state.planeG[0], input, input.cols, input.pitch, state.planeG[0].pitch, kEdge,
                     static_cast<int>(state.param.pattern));
}

// Every other row.
void finish_rows(OclMfState& state, const std::string& kernel, const char* launcher) {
    const OclMem& input = state.input;
    const OclMem& yuv = yuv_of_frame(state);
    state.env.launch(kernel.c_str(), launcher, {groups(input.cols - 4, 16), input.rows / 2}, {32, 8}, input,
                     state.planeG[0], yuv, input.cols, input.rows, input.pitch, state.planeG[0].pitch, yuv.pitch);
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
    Ocl_Inter_PPG_G(state);
    finish_rows(state, "Knl_PPG_InterB" + layout, "Ocl_Inter_PPG_B");
    finish_rows(state, "Knl_PPG_InterR" + layout, "Ocl_Inter_PPG_R");
}

void Ocl_BGR2YUV(OclMfState& state) {
    const OclMem& plane = state.planeB[0];
    const OclMem& yuv = yuv_of_frame(state);
    state.env.launch(state.isRef ? "Knl_BGR2YUV2" : "Knl_BGR2YUV", "Ocl_BGR2YUV", {groups(plane.cols, 16), plane.rows},
                     {64, 1}, state.planeB[0], state.planeG[0], state.planeR[0], plane.pitch, yuv, yuv.pitch);
}

} // namespace nyxe::plexo
