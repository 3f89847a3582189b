#include "engine/opencl/dump.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <memory>
#include <string>

#include <sys/stat.h>

#include "engine/opencl/gpu_net.h"

namespace nyxe::engine {
namespace {

constexpr const char* kFolder = "qubo_ocl_dump";

std::string next_file(std::string name) {
    static std::atomic<int> count = 0;
    std::replace(name.begin(), name.end(), '/', '_');
    return std::string(kFolder) + "/" + std::to_string(count++) + "_" + name + ".data";
}

struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

} // namespace

void qubo_ocl_dump(KelN_Net& net, const KelN_Tensor& tensor, const char* name) {
    if (tensor.bound == 0) return;
    const TensorMemory& memory = memory_of(tensor);
    const ocl::Mapped mapped(gpu_of(net).env(), memory.memory);
    if (!mapped) return;
    mkdir(kFolder, 0700);
    const std::unique_ptr<std::FILE, Close> file(std::fopen(next_file(name).c_str(), "wb"));
    if (file == nullptr) return;

    const bool constant = memory.planes == 0; // tight floats, whatever their type was
    const bool images = gpu_of(net).images() && !constant;
    const std::uint32_t type = constant ? std::uint32_t{kF32} : tensor.type;
    const gpu::Shape shape = shape_of(tensor);
    const auto row = static_cast<std::size_t>(constant ? shape.width : shape.row);
    const auto plane = constant ? row * tensor.shape[kH] : static_cast<std::size_t>(shape.plane);
    for (std::uint32_t p = 0; p < planes(tensor); ++p)
        for (std::uint32_t y = 0; y < tensor.shape[kH]; ++y) {
            const std::byte* from =
                images ? mapped.row(y, p) : mapped.row(0) + (p * plane + y * row) * element_size(type);
            for (std::uint32_t x = 0; x < tensor.shape[kW]; ++x)
                std::fprintf(file.get(), "%f\n",
                             static_cast<double>(value_at(reinterpret_cast<const std::uint8_t*>(from), type, x)));
        }
}

} // namespace nyxe::engine
