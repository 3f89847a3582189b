#include "engine/layers/resampling.h"

#include "base/convert.h"
#include "engine/layers/rules.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

template <class Record> Record& as(KelN_Layer& layer) { return reinterpret_cast<Record&>(layer); }

std::int32_t word(const LayerCall& call, std::size_t index) {
    return reinterpret_cast<const std::int32_t*>(&call.layer())[index];
}

std::uint32_t divided(std::uint32_t extent, float divisor) {
    return static_cast<std::uint32_t>(
        truncate<std::int32_t>(static_cast<float>(static_cast<std::int32_t>(extent)) / divisor));
}

struct Pads {
    std::uint32_t axis, before; // the word with the pad before the axis; that after it follows
};

template <int count> std::uint32_t pad(const LayerCall& call, const Pads (&pads)[count]) {
    if (!has(call, 1, 1)) return kNetInvalid;
    for (const Pads& p : pads)
        call.output().shape[p.axis] =
            call.input().shape[p.axis] + static_cast<std::uint32_t>(word(call, p.before) + word(call, p.before + 1));
    return kNetOk;
}

std::uint32_t infer_padding(const LayerCall& call) { return pad(call, {{kN, 10}, {kC, 12}, {kH, 14}, {kW, 16}}); }

std::uint32_t infer_padding3d(const LayerCall& call) {
    return pad(call, {{kN, 9}, {kH, 11}, {kW, 13}, {kC, 15}, {kD, 18}});
}

std::uint32_t infer_tile(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const auto& layer = call.layer<KelN_TileLayer>();
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    if (std::all_of(layer.repeats, layer.repeats + 4, [](std::int32_t repeats) { return repeats == 0; })) {
        set_shape(out, layer.shape[0], layer.shape[1], layer.shape[2], layer.shape[3]);
        out.shape[kD] = layer.depth != 0 ? static_cast<std::uint32_t>(layer.depth) : 1;
        return kNetOk;
    }
    for (std::uint32_t axis = 0; axis < 4; ++axis)
        out.shape[axis] = in.shape[axis] * static_cast<std::uint32_t>(layer.repeats[axis]);
    if (layer.depth_repeats != 0) out.shape[kD] = in.shape[kD] * static_cast<std::uint32_t>(layer.depth_repeats);
    return kNetOk;
}

std::uint32_t infer_const_expand(const LayerCall& call) {
    if (call.inputs() < 1 || call.outputs() != 1) return kNetInvalid;
    if (word(call, 10) != 1) return kNetUnsupported;
    copy_shape(call.input(), call.output(), 5);
    call.output().shape[kC] += static_cast<std::uint32_t>(word(call, 9));
    return kNetOk;
}

std::uint32_t infer_depth_to_space(const LayerCall& call) {
    const auto& layer = call.layer<KelN_Depth2SpaceLayer>();
    if (!has(call, 1, 1) || layer.mode > 1) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const std::int64_t block = static_cast<std::int32_t>(layer.block);
    if (block < 1 || extent(in, kC) % (block * block) != 0) return kNetInvalid;
    set_shape(call.output(), extent(in, kN), extent(in, kC) / (block * block), extent(in, kH) * block,
              extent(in, kW) * block);
    return kNetOk;
}

std::uint32_t infer_space_to_depth(const LayerCall& call) {
    if (!has(call, 1, 1) || word(call, 10) != 0) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const std::int64_t block = word(call, 9);
    if (block < 1 || extent(in, kH) % block != 0 || extent(in, kW) % block != 0) return kNetInvalid;
    set_shape(call.output(), extent(in, kN), extent(in, kC) * block * block, extent(in, kH) / block,
              extent(in, kW) / block);
    return kNetOk;
}

std::uint32_t infer_batch_to_space(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const std::int64_t block = word(call, 8);
    if (block < 1 || extent(in, kN) % (block * block) != 0) return kNetInvalid;
    set_shape(call.output(), extent(in, kN) / (block * block), extent(in, kC), extent(in, kH) * block,
              extent(in, kW) * block);
    return kNetOk;
}

std::uint32_t infer_space_to_batch(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    const std::int64_t block = word(call, 8);
    if (block < 1 || extent(in, kH) % block != 0 || extent(in, kW) % block != 0) return kNetInvalid;
    set_shape(call.output(), extent(in, kN) * block * block, extent(in, kC), extent(in, kH) / block,
              extent(in, kW) / block);
    return kNetOk;
}

std::uint32_t infer_upsample(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    copy_shape(call.input(), call.output(), 4);
    call.output().shape[kH] *= call.layer<KelN_UpSampleLayer>().factor;
    call.output().shape[kW] *= call.layer<KelN_UpSampleLayer>().factor;
    return kNetOk;
}

std::uint32_t infer_upsample3d(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    copy_shape(call.input(), call.output(), 5);
    call.output().shape[kD] *= static_cast<std::uint32_t>(word(call, 8));
    call.output().shape[kW] *= static_cast<std::uint32_t>(word(call, 9));
    call.output().shape[kH] *= static_cast<std::uint32_t>(word(call, 10));
    return kNetOk;
}

std::uint32_t infer_bilinear(const LayerCall& call) {
    if (call.inputs() < 1 || call.inputs() > 2 || call.outputs() != 1) return kNetInvalid;
    const auto& layer = call.layer<KelN_ResizeBilinearLayer>();
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    if (call.inputs() == 2) {
        copy_shape(call.input(1), out, 4);
        return kNetOk;
    }
    copy_shape(in, out, 2);
    const bool given = layer.height != 0 || layer.width != 0;
    out.shape[kH] = given ? layer.height : divided(in.shape[kH], layer.height_divisor);
    out.shape[kW] = given ? layer.width : divided(in.shape[kW], layer.width_divisor);
    return kNetOk;
}

std::uint32_t infer_nearest(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    auto& layer = call.layer<KelN_ResizeNearestNeighborLayer>();
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    copy_shape(in, out, 2);
    if (layer.height != 0 || layer.width != 0) {
        out.shape[kH] = layer.height;
        out.shape[kW] = layer.width;
    } else {
        // The scales are written over the model's divisors below: keep those for the next time.
        if (layer.divisors[0] == 0.0f && layer.divisors[1] == 0.0f) std::copy_n(layer.scales, 2, layer.divisors);
        out.shape[kH] = divided(in.shape[kH], layer.divisors[0]);
        out.shape[kW] = divided(in.shape[kW], layer.divisors[1]);
    }
    if (layer.mode > 1) return kNetOk;
    const auto less = static_cast<std::int32_t>(layer.mode); // 1 when corners are aligned
    for (const std::uint32_t axis : {kH, kW})
        layer.scales[axis - kH] =
            static_cast<float>(extent(in, axis) - less) / static_cast<float>(extent(out, axis) - less);
    return kNetOk;
}

std::uint32_t infer_unpooling(const LayerCall& call) {
    if (call.inputs() != 2 || call.outputs() < 1) return kNetInvalid;
    auto& layer = call.layer<KelN_UnpoolingLayer>();
    const KelN_Tensor& in = call.input();
    if (layer.size_computed != 0 || layer.size[0] < 1 || layer.size[1] < 1) {
        layer.size_computed = 1;
        layer.size[0] = layer.factors[0] * extent(in, kH) - layer.reductions[0];
        layer.size[1] = layer.factors[1] * extent(in, kW) - layer.reductions[1];
    }
    set_shape(call.output(), extent(in, kN), extent(in, kC), layer.size[0], layer.size[1]);
    return kNetOk;
}

std::uint32_t infer_roi_resize(const LayerCall& call) {
    if (!has(call, 2, 1)) return kNetInvalid;
    set_shape(call.output(), extent(call.input(1), kN), extent(call.input(0), kC), word(call, 8), word(call, 9));
    return kNetOk;
}

template <std::size_t word, std::size_t count = 1> void set_ones(KelN_Layer& layer) {
    std::fill_n(reinterpret_cast<std::uint32_t*>(&layer) + word, count, 1u);
}

void upsample_defaults(KelN_Layer& layer) {
    as<KelN_UpSampleLayer>(layer).multiplier = 1.0f;
    as<KelN_UpSampleLayer>(layer).factor = 2;
}

constexpr LayerRules kRules[] = {
    {Op::UpSample, upsample_defaults, infer_upsample},
    {Op::ResizeBilinear, nullptr, infer_bilinear},
    {Op::Padding3D, nullptr, infer_padding3d},
    {Op::Depth2Space, set_ones<9>, infer_depth_to_space},
    {Op::Space2Depth, set_ones<9>, infer_space_to_depth},
    {Op::ResizeNearestNeighbor, nullptr, infer_nearest},
    {Op::Unpooling, nullptr, infer_unpooling},
    {Op::Tile, nullptr, infer_tile},
    {Op::UpSample3D, set_ones<8, 3>, infer_upsample3d},
    {Op::ConstExpand, set_ones<9>, infer_const_expand},
    {Op::Padding, nullptr, infer_padding},
    {Op::Batch2Space, set_ones<8>, infer_batch_to_space},
    {Op::Space2Batch, set_ones<8>, infer_space_to_batch},
    {Op::RoiResize, nullptr, infer_roi_resize},
};

} // namespace

constinit const LayerFamily kResamplingLayers{kRules};

} // namespace nyxe::engine
