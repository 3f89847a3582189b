/*
 * Provides the CPU operators that change the height and width of feature maps, and the table that
 * registers them. Bilinear resizing gets its coefficients from a table in the model's weights or
 * computes them, then leaves the blending to interpolate_plane. Nearest-neighbour resizing and
 * upsampling only describe which input index belongs to an output index, and pick applies that to
 * floats or bytes. Unpooling works the other way round and scatters input elements over a cleared
 * output. Types and shapes are checked before output is written, and the later steps rely on those
 * checks.
 */
#include <cstring>

#include "base/convert.h"
#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/arrangement/pick.h"
#include "engine/cpu/resampling/interpolation.h"
#include "engine/layers/resampling.h"

namespace nyxe::engine {
namespace {

// The largest product is 255 * 2^23 = 2139095040, just below the signed limit of 2147483647; one
// more bit would exceed it.
constexpr std::uint32_t kMostWeightBits = 23; // products with a difference of bytes fit 32 bits

// Table entries that a model brings along lie in its weights, those of the columns first.
struct KelN_ResizeBilinearEnv {
    std::uint32_t class_word;
    // 0 means that there is no table, and the coefficients are then computed.
    std::uint32_t table;    // offset in the weights
    std::uint32_t computed; // not 0: the table is computed for every size
};

// Gives the table in place, without a copy, or null if it is misaligned, starts inside the header
// or ends beyond the limit. The end is calculated in 64 bits, so a large offset cannot wrap round
// and pass the test.
template <class Value> const KelN_ResizeCoef<Value>* carried_table(const OperatorCall& call, std::uint64_t entries) {
    const auto& environment = call.environment<KelN_ResizeBilinearEnv>();
    const std::uint64_t end = environment.table + entries * sizeof(KelN_ResizeCoef<Value>);
    return environment.table % 4 == 0 && environment.table >= sizeof(KelN_WeightsHeader) &&
                   end <= std::uint64_t{call.net.weights_size} + 8
               ? reinterpret_cast<const KelN_ResizeCoef<Value>*>(call.net.weights + environment.table)
               : nullptr;
}

template <class T, class Value> std::uint32_t resize_bilinear(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ResizeBilinearLayer>();
    const auto out = grid<T>(call.output());
    const auto in = grid<const T>(call.input());
    const auto rows = static_cast<std::int32_t>(out.extent[kRow]),
               columns = static_cast<std::int32_t>(out.extent[kColumn]);
    // Floats use 0 bits, which makes `one` 1.0. For bytes with 11 bits `one` is 2048, and a share
    // of 0.25 becomes the weight 512.
    const int bits = std::is_same_v<Value, float> ? 0 : layer.fraction_bits;
    const auto one = static_cast<float>(1 << bits);
    const auto axis = [&](GridAxis a) -> ResizeAxis {
        // Aligned corners measure the distance between the first and last sample. From 3 to 5
        // samples the scale is (3 - 1) / (5 - 1) = 0.5, so output 4 falls exactly on input 2. An
        // output of one sample keeps the full lengths, as its divisor would be 0.
        const int less = layer.aligns_corners != 0 && out.extent[a] > 1 ? 1 : 0;
        return {static_cast<std::int32_t>(in.extent[a]),
                static_cast<float>(in.extent[a] - less) / static_cast<float>(out.extent[a] - less),
                layer.half_pixels != 0};
    };
    const KelN_ResizeCoef<Value>* carried = nullptr;
    const auto& environment = call.environment<KelN_ResizeBilinearEnv>();
    if (environment.computed == 0 && environment.table != 0) {
        carried = carried_table<Value>(call, static_cast<std::uint64_t>(rows) + static_cast<std::uint64_t>(columns));
        // A table that does not fit is an error; the operator does not fall back to computed
        // coefficients.
        if (carried == nullptr) return KELN_FAIL(kNetInvalid, "Error: the resize's table exceeds the weights.");
    }
    // Gives interpolate_plane one way to ask for coefficients, whether they are computed or looked
    // up.
    struct Coefficients {
        const KelN_ResizeCoef<Value>* table;
        ResizeAxis axis;
        float one;
        KelN_ResizeCoef<Value> operator()(std::int32_t i) const {
            if (table == nullptr) return axis.at<Value>(i, one);
            // Table entries come from the model and may not suit this input. Clamping the indices
            // keeps reads inside the source, and clamping the weight keeps byte products within 32
            // bits.
            const std::int32_t last = axis.length - 1;
            return {std::clamp(table[i].left, 0, last), std::clamp(table[i].right, 0, last),
                    std::clamp(table[i].weight, Value{0}, static_cast<Value>(one))};
        }
    };
    // The rows' entries follow those of the columns. For an output of 4 rows and 6 columns,
    // entries 0 to 5 are for columns and 6 to 9 for rows.
    const Coefficients row_at{carried != nullptr ? carried + columns : nullptr, axis(kRow), one};
    const Coefficients column_at{carried, axis(kColumn), one};
    for (std::ptrdiff_t n = 0; n < out.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
            interpolate_plane<Value>(
                rows, columns, row_at, column_at, bits, [&](std::int32_t y) { return in.row(n, c, 0, y); },
                [&](std::int32_t y) { return out.row(n, c, 0, y); });
    return kNetOk;
}

// Whether only heights and widths differ.
bool same_planes(const OperatorCall& call) {
    const std::uint32_t *in = call.input().shape, *out = call.output().shape;
    // An input without rows or columns is refused as well, because clamping to the last index
    // needs at least one element.
    return in[kN] == out[kN] && in[kC] == out[kC] && in[kD] == out[kD] && in[kH] > 0 && in[kW] > 0;
}

// Size rule shared by both resizes: a float output needs at least two rows and two columns, one of
// bytes does not.
bool refuses_size(const OperatorCall& call) {
    const std::uint32_t* out = call.output().shape;
    return !same_planes(call) || (call.output().type == kF32 && (out[kH] < 2 || out[kW] < 2));
}

std::uint32_t mf_KelN_ResizeBilinear_OpEnv_Run(const OperatorCall& call) {
    const KelN_Tensor &in = call.input(), &out = call.output();
    if (in.type != out.type || (in.type != kF32 && in.type != kU8))
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    // Only bytes get a message of their own for differing batches; for floats the size check below
    // catches them.
    if (in.type == kU8 && in.shape[kN] != out.shape[kN])
        return KELN_FAIL(kNetInvalid, "Error: The batch size of input and output is not equal.");
    // The limit on fraction bits concerns bytes alone, since the float path ignores them.
    if (refuses_size(call) ||
        (in.type == kU8 && call.layer<KelN_ResizeBilinearLayer>().fraction_bits > kMostWeightBits))
        return KELN_FAIL(kNetInvalid, "[ERROR] Output Image Size Err: %u %u ", out.shape[kH], out.shape[kW]);
    // Bytes are blended as 32-bit integers and narrowed only when they are stored.
    return in.type == kF32 ? resize_bilinear<float, float>(call) : resize_bilinear<std::uint8_t, std::int32_t>(call);
}

// Picks elements of floats or bytes; `refusal` is for others.
template <class Index>
std::uint32_t pick(const OperatorCall& call, const Index& index,
                   const char* refusal = "Error: Unsupported Data Type.") {
    if (all_are(kF32, call)) {
        pick_elements(grid<float>(call.output()), grid<const float>(call.input()), index);
    } else if (all_are(kU8, call)) {
        pick_elements(grid<std::uint8_t>(call.output()), grid<const std::uint8_t>(call.input()), index);
    } else {
        return KELN_FAIL(kNetUnsupported, "%s", refusal);
    }
    return kNetOk;
}

std::uint32_t mf_KelN_ResizeNearestNeighbor_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t mode = call.layer<KelN_ResizeNearestNeighborLayer>().mode;
    const std::uint32_t *in = call.input().shape, *out = call.output().shape;
    if (refuses_size(call)) return KELN_FAIL(kNetInvalid, "Output Image Size Err: %u %u ", out[kH], out[kW]);
    const auto scale = [&](std::uint32_t field) {
        // Mode 1 aligns the corners, so both lengths are one less.
        const std::uint32_t less = mode == 1 ? 1 : 0;
        return static_cast<float>(in[field] - less) / static_cast<float>(out[field] - less);
    };
    const float of_rows = scale(kH), of_columns = scale(kW);
    return pick(call, [&](GridAxis axis, std::ptrdiff_t i) {
        // The other axes have equal lengths in input and output, which refuses_size has made sure
        // of.
        if (axis != kRow && axis != kColumn) return i;
        // Mode 0 cuts the position down, other modes round it. From 3 to 5 samples, output 3 lies
        // at 1.8 in mode 0 and takes input 1; in mode 1 it lies at 1.5 and takes input 2.
        const float position =
            static_cast<float>(i) * (axis == kRow ? of_rows : of_columns) + (mode != 0 ? 0.5f : 0.0f);
        // Rounding can reach one past the end: a scale of 0.5 puts output 3 at 1.5 + 0.5 = 2,
        // although an input of length 2 ends at 1.
        return std::min<std::ptrdiff_t>(truncate<std::int32_t>(position), in[axis == kRow ? kH : kW] - 1);
    });
}

std::uint32_t mf_KelN_UpSample_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_UpSampleLayer>();
    const std::uint32_t *in = call.input().shape, *out = call.output().shape;
    const std::uint32_t factor = layer.factor;
    if (in[kC] != out[kC])
        return KELN_FAIL(kNetInvalid, "Error: The channel number of input is not equal to the output in upsample.");
    // A factor of 0 must be refused before `index` divides by it.
    if (!same_planes(call) || factor < 1 || out[kH] != in[kH] * factor || out[kW] != in[kW] * factor)
        return KELN_FAIL(kNetInvalid,
                         "Error: In/Out Img size of upsample  iInpImgWth: %u, iOutImgWth: %u, iInpImgHgt: %u, "
                         "iOutImgHgt: %u ",
                         in[kW], out[kW], in[kH], out[kH]);
    // Repeats each input element `factor` times: with 3, outputs 0 to 2 take input 0 and outputs 3
    // to 5 take input 1.
    const auto index = [&](GridAxis axis, std::ptrdiff_t i) {
        return axis == kRow || axis == kColumn ? i / static_cast<std::ptrdiff_t>(factor) : i;
    };
    const std::uint32_t code = pick(call, index, "Error: Unsupported Data Type in Upsample.");
    // Scales the finished output in place, for floats only.
    if (code == kNetOk && call.output().type == kF32 && layer.multiplier != 1.0f) {
        const auto result = grid<float>(call.output());
        map(
            result, [m = layer.multiplier](float x) { return m * x; }, Grid<const float>(result));
    }
    return code;
}

// Puts every element where a pooling found it; the rest is 0.
std::uint32_t mf_KelN_Unpooling_OpEnv_Run(const OperatorCall& call) {
    const KelN_Tensor &data = call.input(0), &mask = call.input(1);
    if (!std::ranges::equal(data.shape, mask.shape))
        return KELN_FAIL(kNetInvalid,
                         "[ERROR] The parameters between mask(h:%u w:%u) and input(h:%u, w:%u) is wrong in unpooling",
                         mask.shape[kH], mask.shape[kW], data.shape[kH], data.shape[kW]);
    if (!all_are(kF32, call)) return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported data type(%u).", data.type);
    const auto values = grid<const float>(data), places = grid<const float>(mask);
    const auto out = grid<float>(call.output());
    const std::ptrdiff_t area = out.extent[kRow] * out.extent[kColumn];
    // The loops below write only at the places named by the mask, so the zeros must be there
    // first.
    std::memset(out.data, 0, tensor_bytes(call.output()));
    for (std::ptrdiff_t n = 0; n < values.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < values.extent[kChannel]; ++c)
            for (std::ptrdiff_t y = 0; y < values.extent[kRow]; ++y)
                for (std::ptrdiff_t x = 0; x < values.extent[kColumn]; ++x) {
                    const float place = places.row(n, c, 0, y)[x];
                    // A place is an offset in the whole output plane: with 4 columns, 6 means row
                    // 1, column 2. Counting from row 0 relies on the plane's rows lying directly
                    // behind one another. If two elements name the same place, the later one
                    // stays.
                    if (place >= 0 && place < static_cast<float>(area)) // also false when it is not a number
                        out.row(n, c, 0, 0)[static_cast<std::ptrdiff_t>(place)] = values.row(n, c, 0, y)[x];
                }
    return kNetOk;
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 256, .object_size = 4, .run = mf_KelN_UpSample_OpEnv_Run},
    {.id = 260, .object_size = 40, .run = mf_KelN_ResizeBilinear_OpEnv_Run},
    {.id = 410, .run = mf_KelN_ResizeNearestNeighbor_OpEnv_Run},
    {.id = 830, .run = mf_KelN_Unpooling_OpEnv_Run},
};

} // namespace

// constinit has this set up at compile time, so it can be used while other static objects are
// still being initialised.
constinit const OperatorFamily kResamplingCpu{kOperators};

} // namespace nyxe::engine
