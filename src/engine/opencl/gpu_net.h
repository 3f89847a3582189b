// The GPU side of a net: device, queue and kernels of its own, and the memory of its constants and tensors.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/core/operators.h"
#include "engine/core/runner.h"
#include "engine/opencl/kernel_records.h"
#include "ocl/kernel_pack.h"
#include "ocl/ocl_mem.h"

namespace nyxe::engine {

// The memory of a tensor, and the largest one that it holds.
struct TensorMemory {
    ocl::OclMem memory;
    std::uint32_t width = 0, height = 0, planes = 0; // rows in steps of four elements
    std::uint64_t elements = 0;                      // of buffers, whatever their tensors' extents
};

// Elements of a row that lanes of a vector may lie apart. Kernels read all lanes, also those behind the row's end.
inline constexpr int kMostStep = 64;

class GpuNet;

// That of a created net, which finds its GpuNet there.
struct GpuDevice : KelN_Device {
    GpuNet* gpu;
};

class GpuNet {
    std::unique_ptr<ocl::OclEnv> env_; // outlives the memory below

public:
    // Null when no GPU can serve.
    static std::unique_ptr<GpuNet> create();

    ocl::OclEnv& env() { return *env_; }
    bool images() const { return images_; }
    ocl::TensorForm form(std::uint32_t type) const { return {images_, !images_ && type == kF16, lanes_}; }
    int lanes() const { return lanes_; }
    // What kernels read and write of a tensor's memory, or of weights'.
    cl_mem seen(const ocl::OclMem& memory) const { return images_ ? memory.image() : memory.buffer(); }

    // Uploads the constants of all layers into one buffer, as 32-bit floats whatever their type was.
    bool upload_constants(KelN_Net& net);
    // Where tensors are images, weights are too: of whole rows.
    std::uint64_t with_whole_rows(std::uint64_t elements) const;
    bool show_weights(const ocl::OclMem& memory, std::uint64_t elements);

    // Empty when memory ran out. The extents may be those of several tensors; `most` is what the largest of them takes.
    TensorMemory tensor_memory(std::uint32_t type, std::uint32_t width, std::uint32_t height, std::uint32_t planes,
                               std::uint64_t most = kTooLarge);
    // Elements in a row. Kernels may read a little past the end.
    ocl::OclMem buffer(std::uint64_t elements, ocl::Elem element = ocl::Elem::kF32);

    bool holds(const KelN_Tensor& tensor) const;

    GpuDevice device{kOpenClDevice, this};
    std::vector<TensorMemory> blocks;           // of the memory plan
    std::map<std::uint64_t, TensorMemory> kept; // by operators, while the net lives

private:
    GpuNet() = default;

    std::vector<TensorMemory> constants_;
    bool images_ = false;
    int lanes_ = 4;
};

inline GpuNet& gpu_of(KelN_Net& net) { return *static_cast<GpuDevice&>(*net.device).gpu; }

inline const TensorMemory& memory_of(const KelN_Tensor& tensor) {
    return *reinterpret_cast<const TensorMemory*>(tensor.bound);
}

// The elements of a constant as floats, in the order in which kernels take them.
std::vector<float> constant_values(const LayerCall& call, std::uint32_t index);

// Planes of a tensor: one for each depth, channel and batch.
inline std::uint32_t planes(const KelN_Tensor& tensor) {
    return tensor.shape[kN] * tensor.shape[kC] * tensor.shape[kD];
}
inline std::uint32_t row_elements(std::uint32_t width) { return (width + 3) / 4 * 4; }
// From one plane to the next in buffers. Planes at distances of powers of two would drive each other out of the caches.
inline std::uint64_t plane_elements(std::uint32_t width, std::uint32_t height) {
    const std::uint64_t rows = std::uint64_t{row_elements(width)} * height;
    return rows < 1024 ? rows : (rows + 63) / 64 * 64 + 16;
}

gpu::Shape shape_of(const KelN_Tensor& tensor);

// An element as a float. What halves a file as 16 bits need not be converted each time on the GPU.
float value_at(const std::uint8_t* data, std::uint32_t type, std::uint64_t i);

} // namespace nyxe::engine
