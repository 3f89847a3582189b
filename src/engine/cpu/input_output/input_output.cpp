// The first and last operators of a run: they bring the caller's buffers into tensors and back. Where both lie alike in
// memory the tensor uses the caller's buffer itself.
#include "engine/core/catalogue.h"
#include "engine/core/log.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/cpu/input_output/camera_planes.h"
#include "engine/cpu/input_output/host_buffer.h"

namespace nyxe::engine {
namespace {

bool is_planar(std::uint32_t layout) { return layout == kPlanar || layout == kPlanar5D; }
bool has_five_dimensions(std::uint32_t layout) { return layout == kPlanar5D || layout == kInterleaved5D; }

bool known_layout(std::uint32_t layout) {
    return is_planar(layout) || layout == kInterleaved || layout == kInterleaved5D;
}

void use_caller_buffer(const KelN_IOLayer& io, KelN_Tensor& tensor) {
    tensor.bound = reinterpret_cast<std::uint64_t>(io.data);
}

template <class T> std::uint32_t read_same_type(const KelN_IOLayer& io, KelN_Tensor& tensor) {
    const Placement outside = host_placement(io);
    const Placement inside = tensor_placement(tensor);
    const bool aligned = reinterpret_cast<std::uintptr_t>(io.data) % sizeof(T) == 0;
    if (aligned && is_planar(io.layout) && outside.same(inside, tensor.shape))
        use_caller_buffer(io, tensor);
    else
        copy_elements(static_cast<const T*>(io.data), outside, reinterpret_cast<T*>(tensor.bound), inside,
                      tensor.shape);
    return kNetOk;
}

std::uint32_t read_picture(KelN_Net& net, const KelN_IOLayer& io, KelN_Tensor& tensor) {
    CameraPicture picture;
    if (tensor.type != kU8) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Layout (%d).", io.layout);
    if (const std::uint32_t result = lay_out(net, io, tensor, Way::kIn, picture); result != kNetOk) return result;
    if (picture.same(tensor.shape[kN]))
        use_caller_buffer(io, tensor);
    else
        copy_to_tensor(picture, io, tensor);
    return kNetOk;
}

std::uint32_t refuse_input(const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    if (io.type == kU8 && tensor.type == kF32) return KELN_FAIL(kNetInvalid, "[ERROR] The data type of output.");
    if (io.type == kU8 && tensor.type == kU8)
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Layout (%u).", io.layout);
    if (io.type != kU16) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Layout.");
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data layout in %s.",
                     io.layout == kPlanar        ? "NCHW2NCHW(U16) of input"
                     : io.layout == kInterleaved ? "NHWC2NCHW(U16) of input"
                                                 : "input(U16)");
}

std::uint32_t run_input(const OperatorCall& call) {
    auto& io = call.layer<KelN_IOLayer>();
    if (call.outputs() == 0) return kNetInvalid;
    KelN_Tensor& tensor = call.output();
    restore_memory(call.net, tensor);
    if (io.type == 0) return tensor.type == 0 ? kNetOk : kNetInvalid;
    if (io.data == nullptr || tensor.bound == 0) return KELN_FAIL(kNetInvalid, "Error: the input has no data.");
    if (io.type == kU8 && is_camera_layout(io.layout)) return read_picture(call.net, io, tensor);
    if (!known_layout(io.layout) || (has_five_dimensions(io.layout) && tensor.layout != kPlanar5D) ||
        tensor.layout == kInterleaved)
        return refuse_input(io, tensor);

    if (io.type == kF32 && tensor.type == kF32) return read_same_type<float>(io, tensor);
    if (io.type == kU8 && tensor.type == kU8) return read_same_type<std::uint8_t>(io, tensor);
    if (io.type == kU16 && tensor.type == kU16) return read_same_type<std::uint16_t>(io, tensor);
    if (io.type == kU8 && tensor.type == kF32) {
        copy_elements(static_cast<const std::uint8_t*>(io.data), host_placement(io),
                      reinterpret_cast<float*>(tensor.bound), tensor_placement(tensor), tensor.shape,
                      [](std::uint8_t value) { return static_cast<float>(value); });
        return kNetOk;
    }
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type in Input_OpEnv_Neon.");
}

template <class T> std::uint32_t write_same_type(const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    copy_elements(reinterpret_cast<const T*>(tensor.bound), tensor_placement(tensor), static_cast<T*>(io.data),
                  output_placement(io), tensor.shape);
    return kNetOk;
}

const KelN_LayerClass* producer_class(KelN_Net& net, std::uint32_t layer) {
    return layer != 0 ? find_layer_class(LayerCall{net, layer}) : nullptr;
}

// An unfix-point layer writes straight into the caller's buffer when that lies as the tensor does.
std::uint32_t set_up_output(const OperatorCall& call) {
    const auto& io = call.layer<KelN_IOLayer>();
    if (call.inputs() == 0) return kNetInvalid;
    KelN_Tensor& tensor = call.input();
    const KelN_LayerClass* producer = producer_class(call.net, tensor.producer);
    if (producer == nullptr || producer->type != KelN_OpType::UnfixPoint) return kNetOk;
    restore_memory(call.net, tensor);
    const Placement host = output_placement(io);
    // What stands between the tensor's rows and planes, and behind the last one, is written too.
    const bool alike = io.layout == kPlanar && io.type == tensor.type && io.data != nullptr &&
                       host.same(tensor_placement(tensor), tensor.shape) &&
                       host.n * tensor.shape[kN] >= strides(tensor).all;
    if (alike) use_caller_buffer(io, tensor);
    return kNetOk;
}

// A raw placeholder at the net's end hands its bytes over as they are.
bool ends_raw(KelN_Net& net) {
    if (net.middle.count == 0) return false;
    const KelN_LayerClass* last = producer_class(net, net.element(net.middle, net.middle.count - 1));
    return last != nullptr && last->type == KelN_OpType::Op64;
}

std::uint32_t write_picture(KelN_Net& net, const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    CameraPicture picture;
    if (io.layout == kNv21 && tensor.layout == kNv12)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data layout transform in Output OpEnv!");
    if (const std::uint32_t result = lay_out(net, io, tensor, Way::kOut, picture); result != kNetOk) return result;
    copy_to_host(picture, io, tensor);
    return kNetOk;
}

std::uint32_t refuse_output(const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    if (io.type == kU8 && tensor.type == kU8)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Layout of Output Data (%u).", io.layout);
    if (io.type == kU8 && tensor.type == kF32)
        return KELN_FAIL(kNetUnsupported, "Unsupported data layout transform in Output OpEnv!");
    if (io.type != kU16)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data layout transform in Output OpEnv!");
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data layout in %s.",
                     io.layout == kPlanar        ? "NCHW2NCHW(U16) of output"
                     : io.layout == kInterleaved ? "NHWC2NCHW(U16) of output"
                                                 : "output(U16)");
}

std::uint32_t run_output(const OperatorCall& call) {
    auto& io = call.layer<KelN_IOLayer>();
    const KelN_Tensor& tensor = call.input();
    if (io.data == nullptr) return KELN_FAIL(kNetInvalid, "Error: the output has no buffer.");
    if (reinterpret_cast<std::uint64_t>(io.data) == tensor.bound) return kNetOk;
    if (ends_raw(call.net)) {
        const std::size_t count = std::size_t{tensor.shape[kC]} * tensor.shape[kH] * tensor.shape[kW];
        std::memcpy(io.data, reinterpret_cast<const void*>(tensor.bound), count * element_size(tensor.type));
        return kNetOk;
    }
    if (io.type == kU8 && tensor.type == kU8 && is_camera_layout(io.layout) && io.layout <= kYuyv)
        return write_picture(call.net, io, tensor);
    const bool same_dimensions = io.layout != kPlanar5D || tensor.layout == kPlanar5D || tensor.shape[kD] == 1;
    if (!known_layout(io.layout) || io.layout == kInterleaved5D || tensor.layout == kInterleaved || !same_dimensions)
        return refuse_output(io, tensor);

    if (io.type == kF32 && tensor.type == kF32) return write_same_type<float>(io, tensor);
    if (io.type == kU8 && tensor.type == kU8) return write_same_type<std::uint8_t>(io, tensor);
    if (io.type == kU16 && tensor.type == kU16) return write_same_type<std::uint16_t>(io, tensor);
    if (io.type == kI32 && element_size(tensor.type) == 4) return write_same_type<std::int32_t>(io, tensor);
    if (io.type == kU8 && tensor.type == kF32) {
        copy_elements(reinterpret_cast<const float*>(tensor.bound), tensor_placement(tensor),
                      static_cast<std::uint8_t*>(io.data), output_placement(io), tensor.shape, to_sample);
        return kNetOk;
    }
    if (io.type == kU8) return KELN_FAIL(kNetUnsupported, "Unsupported data type in Output OpEnv!");
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type in output.");
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 107, .run = run_input},
    {.id = 108, .setup = set_up_output, .run = run_output},
};

} // namespace

constinit const OperatorFamily kInputOutputCpu{kOperators};

} // namespace nyxe::engine
