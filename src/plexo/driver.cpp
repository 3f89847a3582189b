#include "plexo/driver.h"

#include <utility>
#include <vector>

#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

void OclMfUploadLscTable(OclMfState& state) {
    const plexo_tuning& param = state.param;
    const int points = param.lscRows * param.lscCols;
    std::vector<float> table(4 * static_cast<std::size_t>(points));
    for (int point = 0; point < points; ++point)
        for (int position = 0; position < 4; ++position) table[4 * point + position] = param.lscPlane[position][point];
    ensure_size(state.env, state.lscTable, param.lscRows, 4 * param.lscCols, Elem::kF32);
    state.lscTable.OclMemWrite(state.env, table.data(), 4 * sizeof(float) * param.lscCols);
}

// Until the picture is written its memory holds the reference.
void make_output(OclMfState& state, void* output, int fd) {
    const int rows = state.param.rows;
    const int cols = 3 * state.param.cols;
    state.output = OclMem::over_host(state.env, output, fd, rows, cols, Elem::kU16);
    state.yuvRef = state.output.pitch == OclMem::row_pitch(cols)
                       ? state.output.viewed_as(state.env, rows, cols, Elem::kI16)
                       : OclMem::OclMemCreate(state.env, rows, cols, Elem::kI16);
}

// For a reference that stays alone.
void start_accumulator(OclMfState& state) {
    const gpu::Shape shape = shape_of(state.yuvRef, 3);
    state.env.launch("Knl_Fusion_1", "Fusion_1_kernel_ocl", {shape.cols, shape.rows}, {64, 8}, state.yuvRef,
                     state.accum, shape);
}

void demosaic(OclMfState& state) {
    if (state.param.demosaic == 0) {
        OclDemosaicPPG(state);
        return;
    }
    OclDemosaicAHD(state);
    Ocl_BGR2YUV(state);
}

// What the search and the motion test see of a frame.
void look_at(OclMfState& state, const HostFrame& frame, const OclMem& lum, OclMem& small) {
    const plexo_tuning& param = state.param;
    if (frame.fd > 0) {
        state.input = OclMem::over_host(state.env, frame.samples, frame.fd, param.rows, param.cols, Elem::kI16);
    } else {
        ensure_size(state.env, state.input, param.rows, param.cols, Elem::kI16);
        state.input.OclMemWrite(state.env, frame.samples, sizeof(std::uint16_t) * param.cols);
    }
    Luminary_kernel_ocl(state, lum);
    OclCalGrayImg(state, lum);
    OclSmallGray(state, small);
}

// The processor waits for it.
void fetch_small_gray(OclMfState& state, const OclMem& small) {
    state.small_gray.release();
    if (!small) return;
    state.small_gray = cv::Mat(small.rows, small.cols, CV_8UC1, cv::Scalar(0));
    small.OclMemRead(state.env, state.small_gray.data, state.small_gray.step);
}

// While it lives, work goes to a queue of its own: the search has many small kernels, which leave most of the GPU idle.
class BesideMerge {
public:
    explicit BesideMerge(OclEnv& env) : env_(env) { env_.choose_queue(1); }
    BesideMerge(const BesideMerge&) = delete;
    BesideMerge& operator=(const BesideMerge&) = delete;
    ~BesideMerge() { env_.choose_queue(0); }

private:
    OclEnv& env_;
};

} // namespace

void OclMfInit(OclMfState& state, void* output, int fd) {
    OclMfAllocBuffers(state);
    make_output(state, output, fd);
    if (!state.param.lscEnable) return;
    OclMfUploadLscTable(state);
    lens_shade_kernel_ocl(state);
}

void OclMfStart(OclMfState& state, const HostFrame& reference, const std::function<void()>& pause) {
    const auto rest = [&] {
        if (!pause) return;
        state.env.finish();
        pause();
    };
    state.isRef = true;
    state.merged = 1;
    state.noise_scale = 0;
    OclMem& small = state.pyrRef[plexo_tuning::finestLevel];
    look_at(state, reference, state.lumRef, small);
    fetch_small_gray(state, small);
    OclChoosePieces(state);
    OclFlowPrepare(state);
    expect_noise(state, 1);
    if (!state.small_gray.empty()) state.camera.emplace(state.small_gray); // while the GPU is busy
    rest();
    demosaic(state);
    rest();
}

void OclMfMergeFrame(OclMfState& state, const HostFrame* next) {
    if (next != nullptr) look_at(state, *next, state.lumNext, state.smallNext);
    if (!state.isRef) {
        if (!state.small_gray.empty())
            state.motion = state.camera->find({state.small_gray})[0]; // while the GPU is busy
        const BesideMerge beside(state.env);
        OclSettleMotion(state);
    }
    if (next != nullptr) fetch_small_gray(state, state.smallNext);
    if (!state.isRef) {
        state.env.wait_for_other_queue();
        OclDenseFlow(state);
        warp_diff_kernel_ocl(state);
    }
    if (next != nullptr) {
        std::swap(state.pyrCur[plexo_tuning::finestLevel], state.smallNext);
        const BesideMerge beside(state.env);
        state.env.wait_for_other_queue();
        OclSearchMotion(state);
    }
    if (!state.isRef) Fusion_25_kernel_ocl(state);
    if (next == nullptr) return;

    state.isRef = false;
    std::swap(state.lumCur, state.lumNext);
    demosaic(state);
}

void OclNormalize(OclMfState& state, void* output) {
    const plexo_tuning& param = state.param;
    if (state.merged == 1) start_accumulator(state);
    state.env.launch("Knl_Normalize", "OclNormalize", {(param.cols + 7) / 8, param.rows}, {64, 16}, state.accum,
                     shape_of(state.accum, 3), state.output, shape_of(state.output, 3), param.whiteLevel, kFullRange);
    state.env.finish();
    if (state.output.over_host_memory())
        state.output.publish_to_host(state.env);
    else
        state.output.OclMemRead(state.env, output, 3 * sizeof(std::uint16_t) * param.cols);
}

} // namespace nyxe::plexo
