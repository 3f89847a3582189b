// The denoiser on the GPU alone: the frame goes there once, and only the finished one comes back.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/buffer.h"
#include "ocl/ocl_mem.h"
#include "quietnet/progress.h"
#include "quietnet/quietnet.h"
#include "quietnet/tile_plan.h"

namespace nyxe::engine {
class GpuNet;
struct KelN_Net;
} // namespace nyxe::engine

namespace nyxe::quietnet {

class GpuFrame {
public:
    // For frames of this size and a net on the GPU, which must live longer. Null when the GPU cannot take them.
    static std::unique_ptr<GpuFrame> create(engine::KelN_Net& net, int width, int height,
                                            const Buffer<std::int16_t>& noise);
    ~GpuFrame();

    int run(const TilePlan& plan, const QuietnetParam& param, View<const std::uint16_t> noisy,
            View<std::uint16_t> denoised, const Progress& progress);

private:
    struct Curves;

    explicit GpuFrame(engine::KelN_Net& net);
    bool take(View<const std::uint16_t> noisy);
    bool give(View<const std::uint16_t> noisy, std::uint32_t black, Shift shift, int tiles,
              View<std::uint16_t> denoised) const;
    int run_tile(const Piece& piece, Shift shift, const Curves& curves, View<const std::uint8_t> shown);

    engine::KelN_Net& net_;
    engine::GpuNet& gpu_;
    std::string suffix_; // of the kernels for the net's tensors
    ocl::OclMem frame_, result_, noise_;
};

} // namespace nyxe::quietnet
