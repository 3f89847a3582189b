/*
 * Works out output shapes, and for some operators default parameters, for layers such as softmax,
 * reduction, arg max, detection and grid sampling. The table kRules ties an operator type to an
 * optional function that fills in defaults and to the rule that derives the output's extents, and
 * kStatisticsLayers is built over that table. A rule checks the number of inputs and outputs
 * first, then reads the layer's record and writes into the output's shape. Tensor data are not
 * touched, but infer_softmax also writes results back into the record.
 */
#include "engine/layers/statistics.h"

#include <span>

#include "engine/layers/rules.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// Relies on the KelN_Layer being the first member of the record and on the layer really lying at
// the head of a Record. Nothing checks this, so a defaults function must stand in kRules beside
// the type it casts to.
template <class Record> Record& as(KelN_Layer& layer) { return reinterpret_cast<Record&>(layer); }

std::uint32_t infer_softmax(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    auto& layer = call.layer<KelN_SoftmaxLayer>();
    const KelN_Tensor& in = call.input();
    const bool deep = in.shape[kD] != 1;
    // Data with a depth may not be normalised along N. The axis test for flat data follows below,
    // because there kD is no valid choice.
    if (deep && (layer.axis < kC || layer.axis > kD)) return kNetUnsupported;
    if (layer.axis > (deep ? kD : kW)) return kNetInvalid;
    layer.inner = layer.outer = 1;
    bool before = true;
    // The order is that of the data, N, C, D, H, W, not that of the shape array. Extents ahead of
    // the axis multiply into outer, those behind it into inner. A shape of 2, 10, 4, 5 with axis
    // kC gives outer 2 and inner 20; a depth of 1 changes neither.
    for (const std::uint32_t axis : {kN, kC, kD, kH, kW}) {
        if (axis == layer.axis) {
            before = false;
        } else {
            (before ? layer.outer : layer.inner) *= in.shape[axis];
        }
    }
    copy_shape(in, call.output(), deep ? 5 : 4);
    return kNetOk;
}

std::uint32_t infer_reduction(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const std::span flags(call.layer<KelN_ReductionLayer>().reduces);
    const bool deep = in.shape[kD] != 1;
    // The flags must match one of the lists in all five places; a combination not listed below is
    // refused.
    const auto wants = [&](std::initializer_list<std::uint32_t> axes) {
        return std::equal(flags.begin(), flags.end(), axes.begin(), axes.end());
    };
    const bool channels = wants({0, 1, 0, 0, 0});
    // With a depth, H and W move from places 2 and 3 to places 3 and 4, so the same flags mean
    // other axes in flat and deep data.
    const bool both = deep ? wants({0, 0, 0, 1, 1}) : wants({0, 0, 1, 1, 0});
    const bool height = deep ? wants({0, 0, 0, 1, 0}) : wants({0, 0, 1, 0, 0});
    const bool width = deep ? wants({0, 0, 0, 0, 1}) : wants({0, 0, 0, 1, 0});
    if (!channels && !both && !height && !width) return kNetInvalid;
    KelN_Tensor& out = call.output();
    copy_shape(in, out, 5);
    if (channels) out.shape[kC] = 1;
    if (height || both) out.shape[kH] = 1;
    if (width || both) out.shape[kW] = 1;
    return kNetOk;
}

std::uint32_t infer_extreme(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    const std::uint32_t axis = call.layer<KelN_ArgMaxLayer>().axis;
    if (axis == KelN_ArgMaxLayer::kChannels || axis == KelN_ArgMaxLayer::kWidth) {
        copy_shape(in, out, 5);
        out.shape[axis == KelN_ArgMaxLayer::kChannels ? kC : kW] = 1;
    } else if (axis == KelN_ArgMaxLayer::kVolume) {
        // The shape becomes N, C, 1, 3 whatever the spatial extents were, and the depth is set
        // apart because set_shape leaves it alone.
        set_shape(out, in.shape[kN], in.shape[kC], 1, 3); // three coordinates
        out.shape[kD] = 1;
    }
    return kNetOk;
}

std::uint32_t infer_op114(const LayerCall& call) {
    // The record is the one of ArgMax, but axis 1, the channels, is the sole value accepted.
    if (!has(call, 1, 2) || call.layer<KelN_ArgMaxLayer>().axis != 1) return kNetInvalid;
    for (std::uint32_t k = 0; k < 2; ++k) {
        copy_shape(call.input(), call.output(k), 5);
        call.output(k).shape[kC] = 1;
    }
    return kNetOk;
}

std::uint32_t infer_prior_box(const LayerCall& call) {
    if (!has(call, 2, 1)) return kNetInvalid;
    const KelN_Tensor& features = call.input();
    const std::int64_t boxes = std::int64_t{extent(features, kH)} * extent(features, kW) *
                               static_cast<std::int32_t>(call.layer<KelN_PriorBoxLayer>().boxes_per_cell);
    // The bound keeps boxes * 4 within a signed 32-bit extent. A map of 19 by 19 with 6 boxes per
    // cell has 2166 boxes and gives a height of 8664.
    if (boxes < 1 || boxes > INT32_MAX / 4) return kNetInvalid;
    set_shape(call.output(), 1, 2, boxes * 4, 1);
    return kNetOk;
}

std::uint32_t infer_detection(const LayerCall& call) {
    if (!has(call, 3, 1)) return kNetInvalid;
    // The height comes from the parameters alone, not from the inputs; a record is seven values
    // wide.
    set_shape(call.output(), 1, 1, call.layer<KelN_DetectionOutputLayer>().kept, 7);
    return kNetOk;
}

std::uint32_t infer_bilateral_slice(const LayerCall& call) {
    if (call.inputs() != 3 || call.outputs() < 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_BilateralSliceApplyLayer>();
    const KelN_Tensor& grid = call.input(2);
    // An offset takes one more coefficient per output channel. With 12 grid channels, a third
    // input of 3 channels and an offset, the divisor is 4 and the output has 3 channels. A divisor
    // of 0 yields 0 channels instead of a division by zero.
    const std::int32_t divisor = extent(grid, kC) + (layer.has_offset != 0 ? 1 : 0);
    set_shape(call.output(), layer.batches, divisor != 0 ? layer.grid_channels / divisor : 0, extent(grid, kH),
              extent(grid, kW));
    return kNetOk;
}

std::uint32_t infer_grid_sample(const LayerCall& call) {
    if (call.inputs() < 1 || call.inputs() > 2 || call.outputs() != 1) return kNetInvalid;
    // Without a grid to read, the output keeps the shape it already has.
    if (call.inputs() == 1 && call.constants() == 0) return kNetOk;
    const KelN_Tensor& grid = call.inputs() == 2 ? call.input(1) : call.constant(0);
    KelN_Tensor& out = call.output();
    copy_shape(call.input(), out, 2);
    switch (grid.shape[kW]) { // coordinates of a point
    // The coordinates lie in the last axis, so the grid's other extents sit one axis early. A grid
    // of 1, 64, 32, 2 gives an output of height 64 and width 32.
    case 2:
        out.shape[kH] = grid.shape[kC];
        out.shape[kW] = grid.shape[kH];
        return kNetOk;
    case 3:
        out.shape[kD] = grid.shape[kC];
        out.shape[kH] = grid.shape[kD];
        out.shape[kW] = grid.shape[kH];
        return kNetOk;
    default: return kNetInvalid;
    }
}

std::uint32_t infer_cost_volume(const LayerCall& call) {
    if (!has(call, 2, 1)) return kNetInvalid;
    copy_shape(call.input(), call.output(), 4);
    call.output().shape[kC] = call.layer<KelN_CostVolumeLayer>().channels;
    return kNetOk;
}

void softmax_defaults(KelN_Layer& layer) {
    auto& softmax = as<KelN_SoftmaxLayer>(layer);
    softmax.axis = kC;
    softmax.inner = softmax.outer = 1;
}

void prior_box_defaults(KelN_Layer& layer) {
    as<KelN_PriorBoxLayer>(layer).offset = 0.5f;
    as<KelN_PriorBoxLayer>(layer).reserved = 1;
}

void detection_defaults(KelN_Layer& layer) {
    auto& detection = as<KelN_DetectionOutputLayer>(layer);
    detection.reserved[0] = 1;
    detection.overlap_threshold = 0.3f;
    detection.candidates = 1;
    detection.reserved2[0] = 0x3f800000; // 1.0
    detection.reserved2[1] = 1;
    detection.kept = -1;
}

void normalize_nn_defaults(KelN_Layer& layer) {
    auto& norm = as<KelN_NormalizeNNLayer>(layer);
    norm.order = 2.0f;
    norm.across_channels = 1;
    norm.epsilon = 1e-12f;
}

// A nullptr marks an operator without defaults of its own. same_shape<4> leaves the output's depth
// as it was, same_shape<5> copies it too.
constexpr LayerRules kRules[] = {
    {Op::Softmax, softmax_defaults, infer_softmax},
    {Op::PriorBox, prior_box_defaults, infer_prior_box},
    {Op::InstanceNorm, nullptr, same_shape<4>},
    {Op::Reduction, nullptr, infer_reduction},
    {Op::Normalize, nullptr, same_shape<4>},
    {Op::DetectionOutput, detection_defaults, infer_detection},
    {Op::BilateralSliceApply, nullptr, infer_bilateral_slice},
    {Op::MaxSelectNorm, nullptr, same_shape<4>},
    {Op::MaxSelect, nullptr, same_shape<5>},
    {Op::NormalizeNN, normalize_nn_defaults, same_shape<5>},
    {Op::ArgMax, nullptr, infer_extreme},
    {Op::GridSample, nullptr, infer_grid_sample},
    {Op::ArgMin, nullptr, infer_extreme},
    {Op::CostVolume, nullptr, infer_cost_volume},
    {Op::Op114, nullptr, infer_op114},
};

} // namespace

constinit const LayerFamily kStatisticsLayers{kRules};

} // namespace nyxe::engine
