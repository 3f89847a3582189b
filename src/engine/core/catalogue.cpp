#include "engine/core/catalogue.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// clang-format off
// The index of a class is its id's place here.
constexpr std::uint32_t kIds[] = {
    0, 1, 2, 3, 4, 5, 6, 7, 8, 29, 30, 31, 34, 37, 38, 41, 43, 46, 49, 52, 55, 58, 61, 63, 106, 107, 108, 109, 110,
    111, 112, 113, 117, 121, 122, 123, 124, 125, 126, 127, 128, 129, 130, 131, 132, 133, 134, 136, 139, 141, 181, 183,
    185, 192, 194, 195, 204, 206, 232, 237, 239, 240, 242, 250, 252, 253, 254, 255, 256, 257, 258, 259, 260, 261, 265,
    271, 274, 275, 276, 277, 278, 279, 280, 281, 282, 283, 284, 285, 286, 287, 288, 289, 290, 291, 292, 293, 294, 296,
    297, 299, 301, 302, 303, 304, 306, 308, 310, 311, 312, 313, 315, 316, 324, 341, 343, 378, 379, 380, 390, 391, 393,
    408, 409, 410, 411, 413, 440, 442, 444, 446, 447, 448, 449, 450, 453, 459, 460, 462, 463, 466, 469, 477, 580, 584,
    593, 594, 609, 610, 611, 613, 615, 616, 617, 618, 620, 621, 622, 623, 624, 625, 629, 636, 640, 643, 644, 645, 646,
    648, 649, 651, 653, 654, 656, 658, 660, 662, 664, 666, 668, 671, 678, 679, 681, 682, 683, 684, 685, 686, 687, 688,
    689, 690, 691, 693, 694, 696, 698, 699, 700, 701, 702, 703, 704, 705, 707, 709, 711, 713, 715, 717, 719, 720, 721,
    722, 724, 726, 728, 730, 732, 733, 734, 735, 736, 737, 738, 739, 740, 741, 742, 743, 744, 745, 794, 795, 797, 823,
    824, 828, 829, 830, 832, 833, 835, 839, 840, 841, 842, 859, 861, 867, 868, 869, 870, 871, 872, 873, 874, 876, 879,
    880, 881, 883, 887, 888, 889, 892, 901, 906, 908, 953, 974, 976, 978, 980, 984, 987, 988, 991, 992, 993, 994, 999,
    1000, 1001, 1002,
};

constexpr KelN_LayerClass kLayerClasses[] = {
    {8, Op::Output, 88, "Output"}, {7, Op::Input, 104, "Input"}, {2, Op::Conv, 172, "Conv"},
    {4, Op::Pooling, 120, "Pooling"}, {5, Op::ReLU, 76, "ReLU"}, {3, Op::InnerProduct, 96, "InnerProduct"},
    {6, Op::Softmax, 592, "Softmax"}, {29, Op::Permute, 124, "Permute"}, {30, Op::Flatten, 69, "Flatten"},
    {31, Op::Concat, 116, "Concat"}, {37, Op::Reshape, 84, "Reshape"}, {38, Op::Sigmoid, 320, "Sigmoid"},
    {34, Op::Op12, 68, "Op12"}, {41, Op::Dequantize, 64, "Dequantize"}, {43, Op::Copy, 68, "Copy"},
    {46, Op::Eltwise, 116, "Eltwise"}, {49, Op::PReLU, 72, "PReLU"}, {52, Op::Slice, 160, "Slice"},
    {58, Op::ChannelShuffle, 76, "ChannelShuffle"}, {55, Op::UpSample, 72, "UpSample"},
    {63, Op::PriorBox, 488, "PriorBox"}, {61, Op::DeConv, 171, "DeConv"},
    {117, Op::ResizeBilinear, 81, "ResizeBilinear"}, {121, Op::Op24, 68, "Op24"}, {122, Op::Scale, 80, "Scale"},
    {136, Op::Padding3D, 104, "Padding3D"}, {139, Op::Transpose, 112, "Transpose"},
    {141, Op::Depth2Space, 76, "Depth2Space"}, {192, Op::Space2Depth, 76, "Space2Depth"}, {181, Op::Op30, 80, "Op30"},
    {183, Op::Op31, 64, "Op31"}, {185, Op::Op32, 100, "Op32"},
    {195, Op::ResizeNearestNeighbor, 88, "ResizeNearestNeighbor"}, {204, Op::ReLU6, 76, "ReLU6"},
    {206, Op::InstanceNorm, 76, "InstanceNorm"}, {232, Op::Reduction, 92, "Reduction"},
    {237, Op::Normalize, 100, "Normalize"}, {239, Op::NV21ToRGB, 72, "NV21ToRGB"}, {240, Op::Op39, 80, "Op39"},
    {242, Op::ShuffleChannelConcat, 116, "ShuffleChannelConcat"}, {250, Op::Op41, 100, "Op41"},
    {271, Op::RGBToNV21, 72, "RGBToNV21"}, {294, Op::TanH, 320, "TanH"}, {297, Op::Clamp, 64, "Clamp"},
    {299, Op::Unpooling, 88, "Unpooling"}, {304, Op::Op46, 65, "Op46"}, {306, Op::Op47, 80, "Op47"},
    {308, Op::Tile, 84, "Tile"}, {313, Op::Op49, 64, "Op49"}, {324, Op::Axpy, 80, "Axpy"},
    {341, Op::DetectionOutput, 116, "DetectionOutput"}, {343, Op::HardSwish, 76, "HardSwish"},
    {380, Op::Op53, 72, "Op53"}, {391, Op::BilateralSliceApply, 88, "BilateralSliceApply"},
    {411, Op::MaxSelectNorm, 76, "MaxSelectNorm"}, {440, Op::UpSample3D, 76, "UpSample3D"},
    {442, Op::Conv3D, 192, "Conv3D"}, {444, Op::ConstExpand, 76, "ConstExpand"},
    {460, Op::EqualSelect, 64, "EqualSelect"}, {463, Op::MaxSelect, 68, "MaxSelect"},
    {466, Op::StridedSlice, 144, "StridedSlice"}, {580, Op::MathFunction, 84, "MathFunction"},
    {584, Op::NormalizeNN, 76, "NormalizeNN"}, {593, Op::Op64, 84, "Op64"}, {594, Op::Pooling3D, 144, "Pooling3D"},
    {611, Op::FixPoint, 68, "FixPoint"}, {613, Op::UnfixPoint, 68, "UnfixPoint"}, {618, Op::Padding, 104, "Padding"},
    {625, Op::Crop, 80, "Crop"}, {636, Op::Op70, 68, "Op70"}, {646, Op::YV12ToRGB, 68, "YV12ToRGB"},
    {649, Op::ELU, 72, "ELU"}, {651, Op::Crop_YV12ToRGB_Resize, 96, "Crop_YV12ToRGB_Resize"},
    {654, Op::Crop_Resize, 92, "Crop_Resize"}, {656, Op::RGBToYV12, 68, "RGBToYV12"},
    {658, Op::I420ToRGB, 68, "I420ToRGB"}, {660, Op::RGBToI420, 68, "RGBToI420"},
    {662, Op::YUV422PToRGB, 68, "YUV422PToRGB"}, {664, Op::RGBToYUV422P, 68, "RGBToYUV422P"},
    {666, Op::YUYVToRGB, 68, "YUYVToRGB"}, {668, Op::RGBToYUYV, 68, "RGBToYUYV"}, {671, Op::Op82, 76, "Op82"},
    {679, Op::Crop_I420ToRGB_Resize, 96, "Crop_I420ToRGB_Resize"}, {690, Op::Op84, 100, "Op84"},
    {691, Op::Crop_Rotate_Resize, 116, "Crop_Rotate_Resize"}, {694, Op::Batch2Space, 68, "Batch2Space"},
    {696, Op::Space2Batch, 72, "Space2Batch"},
    {705, Op::Crop_YV12ToRGB_Rotate_Resize, 120, "Crop_YV12ToRGB_Rotate_Resize"},
    {707, Op::Crop_NV21ToRGB_Resize, 96, "Crop_NV21ToRGB_Resize"},
    {709, Op::Crop_NV21ToRGB_Rotate_Resize, 120, "Crop_NV21ToRGB_Rotate_Resize"},
    {711, Op::Crop_YUV422PToRGB_Resize, 96, "Crop_YUV422PToRGB_Resize"},
    {713, Op::Crop_YUV422PToRGB_Rotate_Resize, 120, "Crop_YUV422PToRGB_Rotate_Resize"},
    {715, Op::Crop_YUYVToRGB_Resize, 96, "Crop_YUYVToRGB_Resize"},
    {717, Op::Crop_YUYVToRGB_Rotate_Resize, 120, "Crop_YUYVToRGB_Rotate_Resize"}, {719, Op::Op95, 68, "Op95"},
    {720, Op::Op96, 64, "Op96"}, {721, Op::Op97, 64, "Op97"},
    {722, Op::Crop_RGBToGray_Rotate_Resize, 120, "Crop_RGBToGray_Rotate_Resize"},
    {724, Op::Crop_YPlaneToGray_Rotate_Resize, 116, "Crop_YPlaneToGray_Rotate_Resize"},
    {726, Op::Crop_YUYVToGray_Rotate_Resize, 116, "Crop_YUYVToGray_Rotate_Resize"},
    {728, Op::Crop_I420ToRGB_Rotate_Resize, 120, "Crop_I420ToRGB_Rotate_Resize"}, {730, Op::MatMul, 64, "MatMul"},
    {797, Op::RoiResize, 76, "RoiResize"}, {833, Op::ArgMax, 68, "ArgMax"}, {839, Op::Op105, 80, "Op105"},
    {841, Op::Op106, 64, "Op106"}, {859, Op::GridSample, 76, "GridSample"}, {861, Op::ArgMin, 68, "ArgMin"},
    {874, Op::Op109, 68, "Op109"}, {880, Op::Op110, 64, "Op110"}, {881, Op::Gather, 72, "Gather"},
    {883, Op::TopK, 72, "TopK"}, {892, Op::CostVolume, 92, "CostVolume"}, {901, Op::Op114, 68, "Op114"},
    {906, Op::Op115, 84, "Op115"}, {974, Op::HardSigmoid, 72, "HardSigmoid"}, {978, Op::Op117, 64, "Op117"},
    {980, Op::Op118, 80, "Op118"}, {984, Op::Crop_NV21ToI444_Resize, 92, "Crop_NV21ToI444_Resize"},
    {987, Op::Op120, 64, "Op120"}, {988, Op::Crop_UYVYToI444_Resize, 92, "Crop_UYVYToI444_Resize"},
    {993, Op::Op122, 64, "Op122"}, {994, Op::Op123, 116, "Op123"}, {1000, Op::Op124, 68, "Op124"},
    {1001, Op::Op125, 96, "Op125"}, {1002, Op::Op126, 120, "Op126"},
};
// clang-format on

constexpr std::size_t kOperators = 127;

struct Catalogue {
    std::array<KelN_LayerClass, std::size(kLayerClasses)> layers;
    std::array<ClassRecord, std::size(kIds)> classes;
    std::array<const KelN_LayerClass*, kOperators> by_operator{};

    Catalogue() {
        std::copy(std::begin(kLayerClasses), std::end(kLayerClasses), layers.begin());
        for (KelN_LayerClass& layer : layers) {
            record(layer.id).layer = &layer;
            by_operator[static_cast<std::size_t>(layer.type)] = &layer;
        }
        for (const LayerFamily& family : {kInputOutputLayers, kConvolutionLayers, kArrangementLayers,
                                          kElementwiseLayers, kStatisticsLayers, kCameraLayers, kResamplingLayers})
            for (const LayerRules& rules : family)
                layers[by_operator[static_cast<std::size_t>(rules.type)] - layers.data()].rules = &rules;
        for (const OperatorFamily& family :
             {kInputOutputCpu, kConvolutionCpu, kPoolingCpu, kElementwiseCpu, kArrangementCpu, kStatisticsCpu,
              kResamplingCpu, kCameraCpu, kDetectionCpu, kOpenClOperators})
            for (const KelN_OpEnvClass& environment : family) record(environment.id).environment = &environment;
        record(kCpuPlannerId).planner = &kCpuPlanner;
        record(kOpenClPlannerId).planner = &kOpenClPlanner;
    }

    // A table that names an unknown id is a fault of this library: index 0 stays without a class.
    ClassRecord& record(std::uint32_t id) { return classes[std::max(0, qubo_bsearch_u32(kIds, id))]; }
};

const Catalogue& catalogue() {
    static const Catalogue all;
    return all;
}

} // namespace

std::int32_t qubo_bsearch_u32(std::span<const std::uint32_t> values, std::uint32_t value) {
    const auto found = std::lower_bound(values.begin(), values.end(), value);
    return found != values.end() && *found == value ? static_cast<std::int32_t>(found - values.begin()) : -1;
}

ClassRecord qubo_find_class(std::uint32_t& class_word) {
    if ((class_word & kIdBit) != 0) {
        const std::int32_t index = qubo_bsearch_u32(kIds, class_word & ~kIdBit);
        if (index < 0) return {};
        class_word = static_cast<std::uint32_t>(index);
    }
    return class_word != 0 && class_word < std::size(kIds) ? catalogue().classes[class_word] : ClassRecord{};
}

const KelN_LayerClass* find_layer_class(const LayerCall& call) {
    return qubo_find_class(call.layer().class_word).layer;
}

const KelN_OpEnvClass* find_environment_class(const LayerCall& call) {
    const std::uint32_t environment = call.layer().environment;
    return environment != 0 ? qubo_find_class(call.net.at<std::uint32_t>(environment)).environment : nullptr;
}

const KelN_MemPlannerClass* find_planner_class(KelN_Net& net) {
    return net.planner != 0 ? qubo_find_class(net.at<std::uint32_t>(net.planner)).planner : nullptr;
}

const KelN_LayerClass* find_layer_class(KelN_OpType type) {
    const auto code = static_cast<std::size_t>(type);
    return code < kOperators ? catalogue().by_operator[code] : nullptr;
}

} // namespace nyxe::engine
