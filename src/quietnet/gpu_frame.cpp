/*
 * Denoises a whole frame tile by tile without bringing the data back in between.
 * GpuFrame::create() builds the kernels and reserves the memory once; each run() then copies the
 * frame in, and for each tile one kernel fills the network's input, the network runs, and a second
 * kernel writes to the shared result, which is copied out at the end. Errors gather in the OpenCL
 * environment: clear_status() comes first, and env.failed() is asked at the points where work must
 * stop.
 */
#include "quietnet/gpu_frame.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "android/android_system.h"
#include "base/parallel.h"
#include "base/result.h"
#include "engine/core/net.h"
#include "engine/engine.h"
#include "engine/opencl/gpu_net.h"
#include "quietnet/covered.h"
#include "quietnet/gpu_key.h"
#include "quietnet/transfer.h"

namespace nyxe::quietnet {

using namespace engine;

namespace {

template <class... Values> void log(const char* format, Values... values) {
    __android_log_print(kAndroidLogInfo, "QUIETNET", format, values...);
}

KelN_Tensor& input_of(KelN_Net& net) { return *KelN_Net_GetInputTensor(net, KelN_Net_FindInput(net, 0)); }
KelN_Tensor& output_of(KelN_Net& net) { return *KelN_Net_GetOutputTensor(net, KelN_Net_FindOutput(net, 0)); }

// One row of 16-bit values. A failure is not returned here; run() finds it through env.failed()
// before its first tile.
ocl::OclMem upload(ocl::OclEnv& env, std::span<const std::uint16_t> values) {
    const ocl::OclMem memory = ocl::OclMem::OclMemCreate(env, 1, static_cast<int>(values.size()), ocl::Elem::kU16);
    memory.OclMemWrite(env, values.data(), values.size_bytes());
    return memory;
}

// An operation may carry a kernel's name after a space: "clEnqueueNDRangeKernel enter_frame" is
// cut at the space, and without one find() gives npos and size() wins.
void log_failure(const char* operation, cl_int status) {
    const std::string_view call = operation;
    if (call == "clSVMAlloc") return; // is told with its size
    if (call.starts_with("clEnqueueSVM"))
        log("OpenCL Error: func %s failed! error code = %d.\n", operation, status);
    else if (call.starts_with("ERR:")) // what memory it was
        log("%s failed! error_code = %d.\n", "clCreateBuffer", status);
    else // without the kernel's name
        log("%.*s failed! error_code = %d.\n", static_cast<int>(std::min(call.find(' '), call.size())), operation,
            status);
}

// Who logs what fails until the end of the scope: the frame's own steps stand under another name than the engine's.
class FailuresTo {
public:
    // log_failures() hands back the log it replaces, which makes scopes nest: run_tile() switches
    // to the engine's log inside run()'s own and falls back to it.
    FailuresTo(ocl::OclEnv& env, ocl::OclEnv::FailureLog log) : env_(env), before_(env.log_failures(log)) {}
    FailuresTo(const FailuresTo&) = delete;
    FailuresTo& operator=(const FailuresTo&) = delete;
    ~FailuresTo() { env_.log_failures(before_); }

private:
    ocl::OclEnv& env_;
    ocl::OclEnv::FailureLog before_;
};

gpu::TileCells cells(const TileAxis::Span& span) { return {span.start, span.end, span.fade_in, span.fade_out}; }

} // namespace

// The tables of red, green and blue, to the network's curve and back.
struct GpuFrame::Curves {
    ocl::OclMem to[3], from[3];
    int white; // the largest sample

    Curves(ocl::OclEnv& env, const TransferTables& tables) : white(static_cast<int>(tables[0].forward().size()) - 1) {
        constexpr int kPlaneOf[3] = {0, 1, 3};
        for (int colour = 0; colour < 3; ++colour) {
            to[colour] = upload(env, tables[kPlaneOf[colour]].forward());
            from[colour] = upload(env, tables[kPlaneOf[colour]].inverse());
        }
    }
};

// suffix_ is worked out through gpu_, so it must stay declared after it.
GpuFrame::GpuFrame(KelN_Net& net) : net_(net), gpu_(gpu_of(net)), suffix_(gpu_.form(input_of(net).type).suffix()) {}

// Any failure gives null, and the destructor then still waits for the queue.
std::unique_ptr<GpuFrame> GpuFrame::create(KelN_Net& net, int width, int height, const Buffer<std::int16_t>& noise) {
    std::unique_ptr<GpuFrame> made(new GpuFrame(net));
    ocl::OclEnv& env = made->gpu_.env();
    env.clear_status();
    const FailuresTo own_log(env, log_failure);
    if (!env.build_program("engine/frame" + made->suffix_, made->suffix_)) {
        if (!env.failed()) log_missing_programs(env.device());
        return nullptr;
    }
    made->frame_ = ocl::OclMem::create_shared(env, height, width, ocl::Elem::kU16);
    made->result_ = ocl::OclMem::create_shared(env, height, width, ocl::Elem::kU16);
    // log_failure() leaves clSVMAlloc out, so it is told here with the bytes of one frame; 2L
    // keeps the product in long: 4000 by 3000 gives 24000000.
    if (env.failed() && env.device().shared_memory)
        log("OpenCL Error: func clSVMAlloc failed! size = %ld.\n", 2L * width * height);
    made->noise_ = ocl::OclMem::OclMemCreate(env, kTileSide, kTileSide, ocl::Elem::kI16);
    made->noise_.OclMemWrite(env, noise.data(), kTileSide * sizeof(std::int16_t));
    return env.failed() ? nullptr : std::move(made);
}

// The body runs before the members go, so the memory outlasts the kernels that use it.
GpuFrame::~GpuFrame() {
    const FailuresTo own_log(gpu_.env(), log_failure);
    gpu_.env().finish(); // kernels may still be writing
}

// Copies row by row, since a row in GPU memory may be longer than the frame is wide. False when
// the memory cannot be mapped, and nothing is copied then.
bool GpuFrame::take(View<const std::uint16_t> noisy) {
    const ocl::Mapped frame(gpu_.env(), frame_);
    if (frame)
        parallel_rows(frame_.rows, frame_.cols, [&](int y) {
            std::memcpy(frame.row(static_cast<std::size_t>(y)), noisy.row(y),
                        static_cast<std::size_t>(frame_.cols) * sizeof(std::uint16_t));
        });
    return static_cast<bool>(frame);
}

// False when nothing came.
bool GpuFrame::give(View<const std::uint16_t> noisy, std::uint32_t black, Shift shift, int tiles,
                    View<std::uint16_t> denoised) const {
    const ocl::Mapped result(gpu_.env(), result_);
    if (!result) return false;
    fill_covered(noisy, black, denoised, shift, tiles, [&](int y, int begin, int end) {
        // result.row() is counted in bytes and denoised.row() in samples, so only the offset into
        // the result is multiplied: begin 16 means 32 bytes.
        std::memcpy(denoised.row(y) + begin,
                    result.row(static_cast<std::size_t>(y)) + static_cast<std::size_t>(begin) * sizeof(std::uint16_t),
                    static_cast<std::size_t>(end - begin) * sizeof(std::uint16_t));
    });
    return true;
}

int GpuFrame::run(const TilePlan& plan, const QuietnetParam& param, View<const std::uint16_t> noisy,
                  View<std::uint16_t> denoised, const Progress& progress) {
    const TransferTables tables(param);
    if (!tables) return KEL_NYXE_ERR_NO_MEMORY;
    ocl::OclEnv& env = gpu_.env();
    env.clear_status();
    const FailuresTo own_log(env, log_failure);
    if (!take(noisy)) return kGpuFailed;
    const Shift shift = first_red(param.iBayerPhase);
    const Curves curves(env, tables);
    for (int row = 0; row < plan.rows(); ++row)
        for (int column = 0; column < plan.columns(); ++column) {
            env.finish(); // the caller is asked as the work goes on, not as it is planned
            // In the first round this also catches curves that could not be uploaded.
            if (env.failed()) return kGpuFailed;
            if (progress.cancelled()) return KEL_NYXE_ERR_CANCELLED;
            const int result = run_tile(plan.alone(row, column), shift, curves, param.shown);
            if (result != 0) return result;
        }
    // result_ may be mapped only once the last tile's kernels have written it.
    env.finish();
    return give(noisy, param.iBlack, shift, plan.count(), denoised) ? static_cast<int>(KEL_NYXE_OK) : kGpuFailed;
}

int GpuFrame::run_tile(const Piece& piece, Shift shift, const Curves& curves, View<const std::uint8_t> shown) {
    ocl::OclEnv& env = gpu_.env();
    const Piece::Side &high = piece.rows, &wide = piece.columns;
    // Planes, then rows, then columns: the four samples of a 2 by 2 cell lie in four planes of the
    // tensor.
    const std::uint32_t shape[] = {1, 4, static_cast<std::uint32_t>(high.length),
                                   static_cast<std::uint32_t>(wide.length), 1};
    qubo_set_input_shape5d(&net_, 0, shape);
    const auto ask_engine = [&](auto call) {
        const FailuresTo its_log(env, ocl::log_error);
        return call();
    };
    // Must come before the tensors' memory and shape are read below, which belong to this tile's
    // size.
    if (const std::uint32_t result = ask_engine([&] { return KelN_Net_ReshapeIfDirty(net_); }); result != kNetOk)
        return static_cast<int>(result);

    const gpu::FrameTile tile = {frame_.cols, frame_.rows, shift.x, shift.y, wide.first, high.first};
    // One item handles lanes() columns, rounded up: 130 columns at 4 lanes take 33 items. The last
    // 4 counts the planes.
    const ocl::WorkSize items = {(wide.length + gpu_.lanes() - 1) / gpu_.lanes(), high.length, 4};
    const auto memory = [&](const KelN_Tensor& tensor) { return gpu_.seen(memory_of(tensor).memory); };
    const KelN_Tensor &input = input_of(net_), &output = output_of(net_);
    env.launch("kernel_enter_frame" + suffix_, "enter_frame", items, ocl::kAnyLocalSize, frame_, frame_.pitch, tile,
               curves.to[0], curves.to[1], curves.to[2], curves.white, memory(input), shape_of(input));
    if (env.failed()) return kGpuFailed;
    // Where nothing of the tile is shown the network is skipped: leave_frame then reads the input
    // tensor, and the values go through the curve and back undenoised.
    const bool shows = piece.shows(shown);
    if (const std::uint32_t result = shows ? ask_engine([&] { return qubo_net_run(&net_, 0); }) : kNetOk;
        result != kNetOk)
        return static_cast<int>(result);
    const KelN_Tensor& done = shows ? output : input;
    // The noise offset is row times pitch plus column: 3 and 5 at a pitch of 256 start at value
    // 773.
    env.launch("kernel_leave_frame" + suffix_, "leave_frame", items, ocl::kAnyLocalSize, memory(done), shape_of(done),
               tile, cells(high.span), cells(wide.span), noise_, high.after_seen() * noise_.pitch + wide.after_seen(),
               noise_.pitch, curves.from[0], curves.from[1], curves.from[2], result_, result_.pitch);
    return env.failed() ? kGpuFailed : static_cast<int>(KEL_NYXE_OK);
}

} // namespace nyxe::quietnet
