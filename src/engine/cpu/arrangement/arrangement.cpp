// Operators that move elements and leave their values alone. Types, scales and zero points pass through.
#include "engine/cpu/arrangement/move.h"

#include <numeric>
#include <vector>

#include "engine/core/log.h"
#include "engine/cpu/arrangement/joining.h"
#include "engine/cpu/arrangement/pick.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/resampling.h"

namespace nyxe::engine {
namespace {

template <class T> using In = Grid<const T>;

bool works_in_place(const OperatorCall& call) { return call.input().bound == call.output().bound; }

// Calls body(output, input) with the grids of the first tensors; it answers whether their shapes fit. An input that the
// output is written over is put aside.
template <class Body>
std::uint32_t rearrange(const OperatorCall& call, const Body& body,
                        const char* misfit = "Error: input and output do not fit each other.") {
    if (call.input().type != call.output().type) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    copy_gaps(call.output(), call.input());
    const std::uint32_t code = with_element_of(call.output(), [&](auto element) -> std::uint32_t {
        using T = decltype(element);
        In<T> in = grid<const T>(call.input());
        std::vector<T> aside;
        if (works_in_place(call)) {
            aside.assign(in.data, in.data + tensor_bytes(call.input()) / sizeof(T));
            in.data = aside.data();
        }
        return body(grid<T>(call.output()), in) ? kNetOk : kNetInvalid;
    });
    if (code != kNetOk) KELN_LOG("%s", misfit);
    return code;
}

bool stays_in_place(const OperatorCall& call, const AxisOrder& order) {
    return call.input().type == call.output().type &&
           with_element_of(call.output(), [&](auto element) {
               using T = decltype(element);
               return std::uint32_t{stays(grid<T>(call.output()), grid<const T>(call.input()), order)};
           }) == 1;
}

// In place, elements that would move are refused with this code; kNetOk: they may.
std::uint32_t pour(const OperatorCall& call, const AxisOrder& order, std::uint32_t refusal, const char* name) {
    if (works_in_place(call)) {
        if (stays_in_place(call, order)) return kNetOk;
        if (refusal != kNetOk) return KELN_FAIL(refusal, "Error: Unsupported Inplace Operation in %s.", name);
    }
    const std::uint32_t *from = call.input().shape, *to = call.output().shape;
    const auto size = [](const std::uint32_t* shape) {
        return std::accumulate(shape, shape + 5, std::uint64_t{1}, size_product);
    };
    if (size(from) != size(to))
        return KELN_FAIL(kNetInvalid, "Error: Reshape iInCh(%u)*iInH(%u)*iInW(%u) != iOutCh(%u)*iOutH(%u)*iOutW(%u).",
                         from[kC], from[kH], from[kW], to[kC], to[kH], to[kW]);
    return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) { return pour_elements(out, in, order); });
}

std::uint32_t mf_KelN_Reshape_OpEnv_Run(const OperatorCall& call) {
    const bool channels_last = call.layer<KelN_ReshapeLayer>().order == kInterleaved;
    const bool deep = call.input().layout == kPlanar5D || call.output().layout == kPlanar5D;
    const std::uint32_t of_bytes = channels_last ? kNetOk : kNetInvalid; // by way of memory aside
    return pour(call, channels_last ? kChannelsLast : kAsStored,
                call.input().type == kU8 && !deep ? of_bytes : std::uint32_t{kNetUnsupported}, "reshape");
}

// Flatten and Copy
std::uint32_t mf_KelN_Flatten_OpEnv_Run(const OperatorCall& call) {
    return pour(call, kAsStored, kNetUnsupported, call.input().type == kU8 ? "Flatten Quant" : "Flatten");
}

std::uint32_t mf_KelN_Op64_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t kind = reinterpret_cast<const std::uint32_t*>(&call.layer())[8];
    if (kind == 4) KELN_LOG("Don't support Layer %u ", kind);
    return kind == 2 || kind > 5 ? kNetInvalid : kNetOk;
}

// Output axis k is input axis order[k].
template <class T> bool reorder(const Grid<T>& out, const In<T>& in, const std::array<GridAxis, kGridAxes>& order) {
    if (!std::is_permutation(order.begin(), order.end(), kAsStored.begin())) return false;
    In<T> turned = in;
    for (int k = 0; k < kGridAxes; ++k) {
        turned.extent[k] = in.extent[order[k]];
        turned.step[k] = in.step[order[k]];
    }
    if (!same_shape(out, turned)) return false;
    move_elements(out, turned);
    return true;
}

// Four axes by their fields in the record; the slices stay.
AxisOrder order_of_fields(const std::uint32_t* fields) {
    AxisOrder order = kAsStored;
    for (int k = 0; k < 4; ++k) order[kAxisOfField[k]] = kAxisOfField[std::min<std::uint32_t>(fields[k], kW)];
    return order;
}

// What a permutation of `count` axes does: those that it does not name follow, unless it makes no sense.
std::array<std::uint32_t, 4> permuted_axes(const std::uint32_t* order, std::uint32_t count) {
    constexpr std::array<std::uint32_t, 4> kStay = {kN, kC, kH, kW};
    if (count == 2 && order[1] == kW) return {kN, kW, kC, kH};
    if (count == 2 && order[1] == kH) return {kN, kH, kC, kW};
    if (count != 3 && count != 4) return kStay;
    const std::uint32_t first = order[1], second = order[2];
    const bool makes_sense = first != second && first - 1 < 3 && second - 1 < 3;
    return makes_sense ? std::array<std::uint32_t, 4>{kN, first, second, kC + kH + kW - first - second} : kStay;
}

std::uint32_t mf_KelN_Permute_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_PermuteLayer>();
    if (layer.order_count - 1 < 4 && layer.order[0] != kN)
        return KELN_FAIL(kNetUnsupported, "Error: Permute with N not supported.");
    const AxisOrder order = order_of_fields(permuted_axes(layer.order, layer.order_count).data());
    return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) { return reorder(out, in, order); });
}

// The channels as a table of `rows` rows, read by columns.
template <class T> bool shuffle_channels(const Grid<T>& out, const In<T>& in, std::ptrdiff_t rows) {
    const std::ptrdiff_t channels = in.extent[kChannel];
    if (rows < 1 || channels % rows != 0 || !same_shape(out, in)) return false;
    const std::ptrdiff_t columns = channels / rows;
    const std::ptrdiff_t to = out.step[kChannel], from = in.step[kChannel];
    const auto axis = [&](GridAxis a) { return MoveAxis{out.extent[a], out.step[a], in.step[a]}; };
    move_elements(out.data, in.data,
                  {axis(kBatch),
                   {columns, to * rows, from},
                   {rows, to, from * columns},
                   axis(kSlice),
                   axis(kRow),
                   axis(kColumn)});
    return true;
}

std::uint32_t mf_KelN_ChannelShuffle_OpEnv_Run(const OperatorCall& call) {
    const std::int32_t groups = call.layer<KelN_ChannelShuffleLayer>().groups;
    return rearrange(
        call, [&]<class T>(const Grid<T>& out, const In<T>& in) { return shuffle_channels(out, in, groups); },
        call.input().type == kU8 ? "Error: group number error in channelshuffle quantification."
                                 : "Error: group number error in channelshuffle.");
}

std::uint32_t mf_KelN_Transpose_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_TransposeLayer>();
    const std::uint32_t* order = layer.order;
    const auto is = [&](std::initializer_list<std::uint32_t> wanted) {
        return std::equal(wanted.begin(), wanted.end(), order);
    };
    if (std::count(order, order + 5, 0u) == 2)
        return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) {
            return reorder(out, in, order_of_fields(order));
        });
    if (call.input().layout == kPlanar5D)
        return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) {
            AxisOrder axes;
            for (int k = 0; k < kGridAxes; ++k) axes[k] = static_cast<GridAxis>(std::min<std::uint32_t>(order[k], 4));
            return reorder(out, in, axes);
        });
    // Five axes of a tensor of four: its channels stand for two of them.
    if (!is({0, 1, 2, 4, 3}) && !is({0, 2, 1, 3, 4}))
        return KELN_FAIL(kNetInvalid, "Unsupported perm in Transpose op.");
    const std::int32_t rows = layer.view[is({0, 1, 2, 4, 3}) ? 2 : 0];
    return rearrange(call,
                     [&]<class T>(const Grid<T>& out, const In<T>& in) { return shuffle_channels(out, in, rows); });
}

std::uint32_t mf_KelN_Depth2Space_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_Depth2SpaceLayer>();
    if (layer.order > 1) return KELN_FAIL(kNetUnsupported, "[ERROR]: Unsupported Mode:%u.", layer.order);
    return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) {
        const std::ptrdiff_t block = layer.block, channels = out.extent[kChannel], from = in.step[kChannel];
        if (block < 1 || block > in.extent[kChannel] ||
            in.extent != Extents{out.extent[kBatch], channels * block * block, 1, out.extent[kRow] / block,
                                 out.extent[kColumn] / block})
            return false;
        // Distance between the input channels of neighbouring places in a block, and of neighbouring output channels.
        const std::ptrdiff_t place = layer.order == 0 ? from * channels : from;
        const std::ptrdiff_t channel = layer.order == 0 ? from : from * block * block;
        const std::ptrdiff_t row = out.step[kRow];
        move_elements(out.data, in.data,
                      {{in.extent[kBatch], out.step[kBatch], in.step[kBatch]},
                       {channels, out.step[kChannel], channel},
                       {in.extent[kRow], row * block, in.step[kRow]},
                       {block, row, place * block},
                       {in.extent[kColumn], block, 1},
                       {block, 1, place}});
        return true;
    });
}

std::uint32_t mf_KelN_Tile_OpEnv_Run(const OperatorCall& call) {
    return rearrange(call, [&]<class T>(const Grid<T>& out, const In<T>& in) {
        if (in.size() == 0) return false;
        pick_elements(out, in, [&](GridAxis axis, std::ptrdiff_t i) { return i % in.extent[axis]; });
        return true;
    });
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 112, .run = mf_KelN_Concat_OpEnv_Run},
    {.id = 113, .run = mf_KelN_Flatten_OpEnv_Run},
    {.id = 252, .object_size = 4, .run = mf_KelN_Flatten_OpEnv_Run},
    {.id = 253, .object_size = 4, .run = mf_KelN_Permute_OpEnv_Run},
    {.id = 254, .object_size = 8, .run = mf_KelN_Reshape_OpEnv_Run},
    {.id = 255, .object_size = 4, .run = mf_KelN_Slice_OpEnv_Run},
    {.id = 259, .object_size = 4, .run = mf_KelN_ChannelShuffle_OpEnv_Run},
    {.id = 449, .object_size = 40, .run = mf_KelN_Transpose_OpEnv_Run},
    {.id = 459, .run = mf_KelN_Depth2Space_OpEnv_Run},
    {.id = 615, .run = mf_KelN_ShuffleChannelConcat_OpEnv_Run},
    {.id = 704, .object_size = 40, .run = mf_KelN_Op64_OpEnv_Run},
    {.id = 842, .run = mf_KelN_Tile_OpEnv_Run},
    {.id = 869, .object_size = 8, .run = mf_KelN_Reshape_OpEnv_Run}, // between four and five dimensions
    {.id = 871, .object_size = 40, .run = mf_KelN_Transpose_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kArrangementCpu{kOperators};

} // namespace nyxe::engine
