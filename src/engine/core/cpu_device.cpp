// Gives the layers of a net that is being built their environments on this processor, and their tensors the alignment
// that those expect.
#include <algorithm>
#include <iterator>

#include "engine/core/memory.h"
#include "engine/core/planner.h"
#include "engine/core/runner.h"
#include "engine/layers/convolution.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

struct EnvironmentOf {
    Op type;
    std::uint32_t id;
};

constexpr std::uint32_t kConvolution = 109;

// clang-format off
constexpr EnvironmentOf kEveryType[] = {
    {Op::Output, 108}, {Op::Input, 107}, {Op::Pooling, 110}, {Op::ReLU, 111}, {Op::InnerProduct, 133},
    {Op::Softmax, 134}, {Op::Permute, 253}, {Op::Flatten, 252}, {Op::Concat, 112}, {Op::Reshape, 254},
    {Op::Sigmoid, 258}, {Op::Copy, 113}, {Op::Eltwise, 131}, {Op::PReLU, 257}, {Op::Slice, 255},
    {Op::ChannelShuffle, 259}, {Op::UpSample, 256}, {Op::DeConv, 132}, {Op::ResizeBilinear, 260}, {Op::Scale, 408},
    {Op::ResizeNearestNeighbor, 410}, {Op::InstanceNorm, 477}, {Op::Reduction, 274}, {Op::NV21ToRGB, 645},
    {Op::ShuffleChannelConcat, 615}, {Op::RGBToNV21, 687}, {Op::TanH, 616}, {Op::Axpy, 624}, {Op::HardSwish, 621},
    {Op::MaxSelect, 620}, {Op::Op64, 704}, {Op::FixPoint, 702}, {Op::UnfixPoint, 703}, {Op::Crop, 644},
    {Op::YV12ToRGB, 648}, {Op::Crop_YV12ToRGB_Resize, 653}, {Op::Crop_Resize, 681}, {Op::RGBToYV12, 682},
    {Op::I420ToRGB, 685}, {Op::RGBToI420, 683}, {Op::YUV422PToRGB, 686}, {Op::RGBToYUV422P, 684},
    {Op::YUYVToRGB, 689}, {Op::RGBToYUYV, 688}, {Op::Crop_I420ToRGB_Resize, 693}, {Op::Crop_Rotate_Resize, 700},
    {Op::Crop_YV12ToRGB_Rotate_Resize, 737}, {Op::Crop_NV21ToRGB_Resize, 735},
    {Op::Crop_NV21ToRGB_Rotate_Resize, 736}, {Op::Crop_YUV422PToRGB_Resize, 738},
    {Op::Crop_YUV422PToRGB_Rotate_Resize, 739}, {Op::Crop_YUYVToRGB_Resize, 740},
    {Op::Crop_YUYVToRGB_Rotate_Resize, 741}, {Op::Crop_RGBToGray_Rotate_Resize, 743},
    {Op::Crop_YPlaneToGray_Rotate_Resize, 744}, {Op::Crop_YUYVToGray_Rotate_Resize, 745},
    {Op::Crop_I420ToRGB_Rotate_Resize, 742}, {Op::ArgMax, 999}, {Op::Crop_NV21ToI444_Resize, 992},
    {Op::Crop_UYVYToI444_Resize, 991},
};

// Not for outputs of 8 and 16 bits.
constexpr EnvironmentOf kWideTypes[] = {
    {Op::Dequantize, 828}, {Op::PriorBox, 378}, {Op::Transpose, 449}, {Op::Depth2Space, 459}, {Op::ReLU6, 261},
    {Op::Normalize, 409}, {Op::Clamp, 622}, {Op::Unpooling, 830}, {Op::Tile, 842}, {Op::DetectionOutput, 379},
    {Op::MaxSelectNorm, 446}, {Op::EqualSelect, 623}, {Op::NormalizeNN, 629}, {Op::MatMul, 824},
    {Op::HardSigmoid, 976},
};

constexpr EnvironmentOf kFiveDimensions[] = {
    {Op::Output, 108}, {Op::Input, 107}, {Op::Reshape, 869}, {Op::Eltwise, 870}, {Op::Transpose, 871},
    {Op::Conv3D, 867}, {Op::Pooling3D, 868},
};
// clang-format on

std::uint32_t find(std::span<const EnvironmentOf> table, Op type) {
    const auto found =
        std::find_if(table.begin(), table.end(), [&](const EnvironmentOf& row) { return row.type == type; });
    return found != table.end() ? found->id : 0;
}

bool both(std::uint32_t a, std::uint32_t b, std::uint32_t value) { return a == value && b == value; }

// Whether the cached convolution computes this layer, from its parameters alone.
bool suits_cached_convolution(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::uint32_t type = call.output().type;
    if (call.inputs() != 1 || call.outputs() != 1 || !both(conv.dilation_h, conv.dilation_w, 1) ||
        conv.channel_blocks != 1 || conv.border_type != kBorderConstant)
        return false;
    if (type == kF32 ? conv.border_value != 0 || conv.activation > kPReluActivation : conv.per_channel != 0)
        return false;
    const bool three = both(conv.kernel_h, conv.kernel_w, 3);
    const bool step1 = both(conv.stride_h, conv.stride_w, 1);
    const bool step2 = both(conv.stride_h, conv.stride_w, 2);
    if (both(call.input().shape[kC], call.output().shape[kC], conv.groups)) return three && (step1 || step2);
    const bool dense = (three && (step1 || step2)) || (both(conv.kernel_h, conv.kernel_w, 1) && step1);
    return dense && conv.groups == 1;
}

// What else it needs: the net's scratch tensor and weights in one of its own orders.
bool ready_for_cached_convolution(const LayerCall& call) {
    const KelN_NetExtension* more = extension(call.net);
    if (more == nullptr || more->scratch == 0 || call.constants() == 0) return false;
    const auto& conv = call.layer<KelN_ConvLayer>();
    const bool depthwise = both(call.input().shape[kC], call.output().shape[kC], conv.groups);
    const std::uint32_t order = call.constant(0).layout;
    return depthwise || (order >= 35 && order <= 38);
}

void align(KelN_Tensor& tensor, bool five) {
    std::fill(std::begin(tensor.alignment), std::end(tensor.alignment), 1);
    const std::uint32_t step = tensor.type == kU8 ? 8 : 4;
    const bool by_rows = tensor.type == kU8 || tensor.type == kU16;
    tensor.alignment[five ? kD : by_rows ? kW : kC] = step;
}

std::uint32_t environment_id(const LayerCall& call, Op type, const KelN_Tensor& tensor, bool five) {
    if (five) return tensor.type == kF32 || tensor.type == kU8 ? find(kFiveDimensions, type) : 0;
    if (type == Op::Conv) {
        const bool types = tensor.type == kF32 || tensor.type == kU8;
        return types && suits_cached_convolution(call) && ready_for_cached_convolution(call) ? kCachedConvolutionId
                                                                                             : kConvolution;
    }
    const std::uint32_t id = find(kEveryType, type);
    const bool narrow = tensor.type == kU8 || tensor.type == kU16;
    return id != 0 || narrow ? id : find(kWideTypes, type);
}

std::uint32_t create_environment(KelN_Device&, KelN_Net& net, std::uint32_t offset) {
    if (offset == 0 || net.at<KelN_Layer>(offset).environment != 0) return kNetInvalid;
    const LayerCall call{net, offset};
    const KelN_LayerClass* layer = find_layer_class(call);
    if (layer == nullptr || (call.inputs() == 0 && call.outputs() == 0)) return kNetInvalid;

    // Output layers have only an input. Fixed-point layers keep the alignment that their writer gave them.
    KelN_Tensor& first = call.outputs() > 0 ? call.output() : call.input();
    const bool five = first.layout == kPlanar5D || (call.inputs() > 0 && call.input().layout == kPlanar5D);
    const bool keeps = layer->type == Op::Op64 || layer->type == Op::FixPoint;
    for (std::uint32_t i = 0; i < call.outputs() && !keeps; ++i)
        align(call.output(i), call.output(i).layout == kPlanar5D);

    const std::uint32_t id = environment_id(call, layer->type, first, five);
    const std::uint32_t environment = id != 0 ? qubo_object_new(net, kIdBit | id) : 0;
    call.layer().environment = environment;
    return environment != 0 ? kNetOk : kNetTooSmall;
}

std::uint32_t create_planner(KelN_Device&, KelN_Net& net, std::uint32_t* planner) {
    if (const std::uint32_t created = KelN_MemPlanner_Init(net); created != 0) *planner = created;
    return kNetOk;
}

std::uint32_t release(KelN_Device&) { return kNetOk; }
std::uint32_t bind_memory(KelN_Device&, KelN_Net&, std::uint32_t) { return kNetOk; }
void unbind_memory(KelN_Device&, KelN_Net&, std::uint32_t) {}

constexpr KelN_DeviceOps kOperations = {
    nullptr, release, bind_memory, unbind_memory, create_planner, create_environment, nullptr, nullptr};

} // namespace

constinit KelN_Device kCpuDevice = {&kOperations, kRunnerCpu};

bool is_cpu_environment(KelN_OpType type, std::uint32_t id) {
    if (type == Op::Conv) return id == kConvolution || id == kCachedConvolutionId;
    return id != 0 &&
           (id == find(kEveryType, type) || id == find(kWideTypes, type) || id == find(kFiveDimensions, type));
}

} // namespace nyxe::engine
