#include "engine/opencl/gpu_net.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "engine/core/net.h"
#include "engine/opencl/long_form.h"

namespace nyxe::engine {
namespace {

constexpr std::uint64_t kSlack = 16 * kMostStep;           // elements that kernels may read past the end of a buffer
constexpr const char* kImageSwitch = "NYXE_TENSOR_IMAGES"; // for PoCL, which has buffers first but images too

void take_values(const KelN_Net& net, const KelN_Tensor& tensor, const ConstantPlaces& places, float* values) {
    const Placement &stored = places.stored, &taken = places.taken;
    const std::uint8_t* data = net.weights + tensor.block;
    for (std::uint64_t n = 0; n < tensor.shape[kN]; ++n)
        for (std::uint64_t c = 0; c < tensor.shape[kC]; ++c)
            for (std::uint64_t d = 0; d < tensor.shape[kD]; ++d)
                for (std::uint64_t h = 0; h < tensor.shape[kH]; ++h) {
                    const std::uint64_t from = n * stored.n + c * stored.c + d * stored.d + h * stored.h;
                    float* to = values + n * taken.n + c * taken.c + d * taken.d + h * taken.h;
                    for (std::uint64_t w = 0; w < tensor.shape[kW]; ++w) to[w] = value_at(data, tensor.type, from + w);
                }
}

bool has_weights(const LayerCall& call) {
    switch (find_layer_class(call)->type) {
    case KelN_OpType::Conv:
    case KelN_OpType::Conv3D:
    case KelN_OpType::DeConv:
    case KelN_OpType::InnerProduct: return true;
    default: return false;
    }
}

} // namespace

float value_at(const std::uint8_t* data, std::uint32_t type, std::uint64_t i) {
    switch (type) {
    case kF32: return reinterpret_cast<const float*>(data)[i];
    case kF16: return static_cast<float>(reinterpret_cast<const Half*>(data)[i]);
    case kI32: return static_cast<float>(reinterpret_cast<const std::int32_t*>(data)[i]);
    case kU16: return reinterpret_cast<const std::uint16_t*>(data)[i];
    default: return data[i];
    }
}

std::unique_ptr<GpuNet> GpuNet::create() {
    std::unique_ptr<GpuNet> gpu(new GpuNet);
    gpu->env_ = ocl::OclEnv::OclEnvCreate("", ocl::Priority::kLow);
    if (gpu->env_ == nullptr) return nullptr;
    const std::vector<ocl::TensorForm> forms = ocl::tensor_forms(gpu->env_->device());
    gpu->images_ = forms.front().images || (forms.back().images && std::getenv(kImageSwitch) != nullptr);
    gpu->lanes_ = (gpu->images_ ? forms.back() : forms.front()).lanes;
    return gpu;
}

ocl::OclMem GpuNet::buffer(std::uint64_t elements, ocl::Elem element) {
    if (elements + kSlack > INT32_MAX) return {};
    return ocl::OclMem::OclMemCreate(*env_, 1, static_cast<int>(elements + kSlack), element);
}

TensorMemory GpuNet::tensor_memory(std::uint32_t type, std::uint32_t width, std::uint32_t height, std::uint32_t planes,
                                   std::uint64_t most) {
    std::uint64_t elements = size_product(plane_elements(width, height), planes);
    if (!images_) elements = std::min(elements, most);
    if (elements == 0 || elements > INT32_MAX) return {};
    TensorMemory result{{}, row_elements(width), height, planes, elements};
    if (images_)
        result.memory = ocl::OclMem::create_image_array(*env_, static_cast<int>(planes), static_cast<int>(height),
                                                        static_cast<int>(result.width / 4), type == kF16);
    else
        result.memory = buffer(elements, type == kF16 ? ocl::Elem::kU16 : ocl::Elem::kF32);
    return result;
}

bool GpuNet::holds(const KelN_Tensor& tensor) const {
    // More than kernels, and the numbers below, can count.
    if (size_product(tight_placement(tensor.shape).n, tensor.shape[kN]) > INT32_MAX) return false;
    const TensorMemory& memory = memory_of(tensor);
    const std::uint32_t width = tensor.shape[kW], height = tensor.shape[kH], count = planes(tensor);
    if (images_) return width <= memory.width && height <= memory.height && count <= memory.planes;
    return plane_elements(width, height) * count <= memory.elements;
}

std::uint64_t GpuNet::with_whole_rows(std::uint64_t elements) const {
    constexpr std::uint64_t kRow = 4 * WEIGHT_TEXELS;
    return images_ ? (elements + kRow - 1) / kRow * kRow : elements;
}

bool GpuNet::show_weights(const ocl::OclMem& memory, std::uint64_t elements) {
    if (!images_) return true;
    const auto rows = static_cast<int>(with_whole_rows(elements) / (4 * WEIGHT_TEXELS));
    if (!memory.show_as_float_image(*env_, WEIGHT_TEXELS, rows)) return false;
    memory.update_image(*env_);
    return true;
}

bool GpuNet::upload_constants(KelN_Net& net) {
    struct Place {
        KelN_Tensor* tensor;
        std::size_t start, elements, room;
        bool weights;
    };
    const std::uint64_t step = env_->device().buffer_alignment / sizeof(float);
    std::vector<float> values;
    std::vector<Place> places;
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        for (std::uint32_t i = 0; i < call.constants(); ++i) {
            KelN_Tensor& tensor = call.constant(i);
            const ConstantPlaces own = constant_places(call, i);
            const std::size_t start = (values.size() + step - 1) / step * step;
            const bool weights = i == 0 && has_weights(call);
            // Even an empty list has memory, which nobody reads.
            const std::uint64_t room = weights ? with_whole_rows(own.count) : std::max<std::uint64_t>(own.count, 1);
            places.push_back({&tensor, start, own.count, room, weights});
            values.resize(start + places.back().room);
            take_values(net, tensor, own, values.data() + start);
        }
        return kNetOk;
    });
    if (places.empty()) return true;
    const ocl::OclMem all = buffer(values.size());
    if (!all) return false;
    const ocl::OclMem target = all.viewed_as(*env_, 1, static_cast<int>(values.size()), ocl::Elem::kF32);
    target.OclMemWrite(*env_, values.data(), values.size() * sizeof(float));
    constants_.reserve(places.size());
    for (const Place& place : places) {
        constants_.push_back(
            {all.viewed_as(*env_, 1, static_cast<int>(place.room), ocl::Elem::kF32, place.start * sizeof(float)),
             static_cast<std::uint32_t>(place.elements)});
        place.tensor->bound = reinterpret_cast<std::uint64_t>(&constants_.back());
        if (place.weights && !show_weights(constants_.back().memory, place.room)) return false;
    }
    return !env_->failed();
}

std::vector<float> constant_values(const LayerCall& call, std::uint32_t index) {
    const ConstantPlaces places = constant_places(call, index);
    std::vector<float> values(places.count);
    take_values(call.net, call.constant(index), places, values.data());
    return values;
}

gpu::Shape shape_of(const KelN_Tensor& tensor) {
    const auto side = [&](KelN_Axis axis) { return static_cast<int>(tensor.shape[axis]); };
    const int row = static_cast<int>(row_elements(tensor.shape[kW]));
    return {side(kW),
            side(kH),
            side(kD),
            side(kC),
            side(kN),
            row,
            static_cast<int>(plane_elements(tensor.shape[kW], tensor.shape[kH]))};
}

} // namespace nyxe::engine
