/*
 * Multiplies inputs by a weight matrix, for floats or bytes. Setup checks types and sizes,
 * inner_product_scratch tells how much memory a run needs, and Run picks the float or byte path by
 * the input's type. Both paths look up their constants first and then share multiply, which packs
 * up to 16 items into scratch, forms their sums and stores them with the bias added. Items decides
 * in all of these what one item is, so that checks, memory and loops agree.
 */
#include "engine/cpu/convolution/inner_product.h"

#include <algorithm>

#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/convolution/product.h"
#include "engine/cpu/convolution/requantisation.h"
#include "engine/cpu/elementwise/activation.h"

namespace nyxe::engine {
namespace {

// The positions of the constants in the call: weights first, then the bias.
enum Constant : std::uint32_t { kWeights, kBias };

constexpr std::uint64_t kTogether = 16; // items that share each reading of the weights

// An item is a whole batch item, or a single row of the input where the product runs along the width.
struct Items {
    bool rows;
    // There are `count` items; each takes `length` inputs and gives `sums` outputs.
    std::uint64_t count, length, sums;

    // An input of 2x3x4x5 gives 24 items of length 5 when rows are multiplied, else 2 items of
    // length 60. The output's shape gives the sums in the same manner.
    explicit Items(const LayerCall& call) {
        const std::uint32_t* in = call.input().shape;
        const std::uint32_t* out = call.output().shape;
        rows = in[kW] == call.layer<KelN_InnerProductLayer>().row_input || weights_show_rows(call);
        const std::uint64_t lines = std::uint64_t{in[kN]} * (rows ? std::uint64_t{in[kC]} * in[kH] : 1);
        count = lines;
        length = rows ? in[kW] : std::uint64_t{in[kC]} * in[kH] * in[kW];
        sums = rows ? out[kW] : std::uint64_t{out[kC]} * out[kH] * out[kW];
    }
    std::uint64_t weights() const {
        std::uint64_t all;
        // A product that overflows becomes the largest number, so that it cannot wrap to a small
        // count that the stored weights would satisfy.
        return __builtin_mul_overflow(length, sums, &all) ? UINT64_MAX : all;
    }
    // Some writers name the output's size alone. Then there are as many weights as single rows need.
    static bool weights_show_rows(const LayerCall& call) {
        // The weights' channel extent must equal the input's width, and the output must keep the
        // input's channels and rows. The constant's presence is tested first, because its shape is
        // read right after.
        const std::uint32_t *in = call.input().shape, *out = call.output().shape;
        if (call.constants() == 0 || call.constant(kWeights).shape[kC] != in[kW] || out[kC] != in[kC] ||
            out[kH] != in[kH])
            return false;
        const std::uint32_t* real = call.constant(kWeights).shape;
        return std::uint64_t{real[kN]} * real[kH] * real[kW] == out[kW];
    }
    // Both multiply and inner_product_scratch size their buffers by this, so the two must keep
    // using the same number.
    std::uint64_t together() const { return std::min(count, kTogether); }
};

// The elements that belong to one item.
template <class T> Grid<T> part_of(const Grid<T>& all, const Items& items, std::uint64_t item) {
    // In row mode the item number is split into batch, channel and row. With 3 channels of 4 rows,
    // item 17 is batch 17 / 12 = 1, channel 17 / 4 % 3 = 1 and row 17 % 4 = 1.
    const auto at = static_cast<std::ptrdiff_t>(item);
    if (!items.rows) return all.at(kBatch, at);
    const std::ptrdiff_t rows = all.extent[kRow], channels = all.extent[kChannel];
    return all.at(kBatch, at / (rows * channels)).at(kChannel, at / rows % channels).at(kRow, at % rows);
}

// Calls visit(value, index) for each element, in the order of the shape.
template <class T, class Visit> void each(const Grid<T>& grid, Visit&& visit) {
    // The index runs on without gaps whatever the steps of the grid are, which lets packed buffers
    // be addressed by it. Only batch 0 is visited, so callers narrow the grid with part_of first.
    std::ptrdiff_t index = 0;
    for (std::ptrdiff_t c = 0; c < grid.extent[kChannel]; ++c) {
        for (std::ptrdiff_t y = 0; y < grid.extent[kRow]; ++y) {
            T* row = grid.row(0, c, 0, y);
            for (std::ptrdiff_t x = 0; x < grid.extent[kColumn]; ++x) visit(row[x * grid.step[kColumn]], index++);
        }
    }
}

// One bias for each row of the weights, or one for each channel of the output.
template <class T> class Bias {
public:
    // A bias for each sum is looked for first, and one for each channel only if that fails and
    // whole batch items are multiplied. For an output of 8x2x2 there are 32 sums, so 4 neighbours
    // share a value and row 13 takes value 3. A layer without bias returns early and is not
    // counted as missing one.
    Bias(const LayerCall& call, const Items& items) {
        if (call.layer<KelN_InnerProductLayer>().has_bias == 0) return;
        const std::uint32_t channels = call.output().shape[kC];
        values_ = call.constant_data<T>(kBias, items.sums);
        if (values_ == nullptr && !items.rows && channels > 0) {
            values_ = call.constant_data<T>(kBias, channels);
            shared_by_ = static_cast<std::ptrdiff_t>(items.sums / channels);
        }
        missing_ = values_ == nullptr;
    }
    bool missing() const { return missing_; }
    // Without values this gives zero, so callers must ask missing() first to tell an absent bias
    // from a lost one.
    T operator[](std::ptrdiff_t row) const { return values_ != nullptr ? values_[row / shared_by_] : T{}; }

private:
    const T* values_ = nullptr;
    std::ptrdiff_t shared_by_ = 1;
    bool missing_ = false;
};

// Reports the sizes wanted beside those found, with zeros for the latter when the call has no
// constants at all.
std::uint32_t refuse_weights(const OperatorCall& call) {
    const std::uint32_t* in = call.input().shape;
    constexpr std::uint32_t kNone[4] = {};
    const std::uint32_t* real = call.constants() > 0 ? call.constant(kWeights).shape : kNone;
    return KELN_FAIL(kNetInvalid, "[ERROR] The number of weight is wrong. Need: %dx%dx%dx%d  Real: %dx%dx%dx%d\n",
                     static_cast<int>(call.output().shape[kC]), static_cast<int>(in[kC]), static_cast<int>(in[kH]),
                     static_cast<int>(in[kW]), static_cast<int>(real[kN]), static_cast<int>(real[kC]),
                     static_cast<int>(real[kH]), static_cast<int>(real[kW]));
}

// Multiplies all items, some of them at a time. Calls load(value) for each input and store(output, sum, row) for each
// result.
template <class T, class Packed, class Sum, class Load, class Store>
void multiply(const OperatorCall& call, const Items& items, RowProduct<Packed, T, Sum> product, Load&& load,
              Store&& store) {
    const Grid<const T> in = grid<const T>(call.input());
    const Grid<T> out = grid<T>(call.output());
    // Scratch holds the sums first and the packed items behind them. The sums' type is at least as
    // wide as the packed one, so the second part is aligned whenever the first is. This layout
    // must match inner_product_scratch.
    auto* sums = reinterpret_cast<Sum*>(call.scratch);
    auto* packed = reinterpret_cast<Packed*>(sums + items.together() * items.sums);
    product.items = packed;
    product.item_step = product.length = static_cast<std::ptrdiff_t>(items.length);
    product.rows = static_cast<int>(items.sums);
    product.out = sums;
    for (std::uint64_t item = 0; item < items.count; item += items.together()) {
        // The last round may be shorter: 40 items go as 16, 16 and 8. With no items the loop does
        // not start, so the step of zero does no harm.
        product.count = static_cast<int>(std::min(items.together(), items.count - item));
        for (int i = 0; i < product.count; ++i) {
            Packed* to = packed + i * product.length;
            each(part_of(in, items, item + static_cast<std::uint64_t>(i)),
                 [&](const T& value, std::ptrdiff_t at) { to[at] = load(value); });
        }
        run(product);
        for (int i = 0; i < product.count; ++i) {
            // Sums lie item by item, with product.rows of them for each, as the products in
            // product_code.h write them.
            const Sum* from = sums + i * std::ptrdiff_t{product.rows};
            each(part_of(out, items, item + static_cast<std::uint64_t>(i)),
                 [&](T& value, std::ptrdiff_t row) { value = store(from[row], row); });
        }
    }
}

std::uint32_t mf_KelN_InnerProduct_Float_OpEnv_Neon(const OperatorCall& call) {
    const Items items(call);
    const Bias<float> bias(call, items);
    FloatProduct product{};
    product.weights = call.constant_data<float>(kWeights, items.weights());
    if (product.weights == nullptr) return refuse_weights(call);
    if (bias.missing()) return KELN_FAIL(kNetInvalid, "[ERROR] The inner product lacks its bias.");
    const std::uint32_t code = call.layer<KelN_InnerProductLayer>().activation;
    FusedActivation activation;
    // Read before anything is multiplied, so that a refused activation leaves the output
    // unwritten.
    if (!FusedActivation::read(call, code, call.output().shape[kC], activation)) {
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in innerproduct.");
    }
    multiply(
        call, items, product, [](float value) { return value; },
        [&](float sum, std::ptrdiff_t row) { return sum + bias[row]; });
    // The activation works on the finished output in place, after the bias has gone into every
    // sum.
    activation.apply(grid<float>(call.output()), [](const auto& whole) { return whole; });
    return kNetOk;
}

std::uint32_t mf_KelN_InnerProduct_Quant_OpEnv_Neon(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_InnerProductLayer>();
    const Items items(call);
    const Bias<std::int32_t> bias(call, items);
    ByteProduct product{};
    product.weights = call.constant_data<std::uint8_t>(kWeights, items.weights());
    if (product.weights == nullptr) return refuse_weights(call);
    // Shifts from 0 to 63 pass; larger ones end the call before any output is written.
    if (bias.missing() || layer.shift > 63) return KELN_FAIL(kNetInvalid, "[ERROR] The inner product lacks its bias.");
    // Only the low byte of the zero point counts, which keeps the differences from byte weights
    // within -255 to 255.
    product.weight_zero = call.constant(kWeights).zero_point & 255;
    const auto input_zero = static_cast<std::uint8_t>(call.input().zero_point);
    const Requantisation requantise{layer.multiplier, layer.shift, 0,
                                    static_cast<std::uint8_t>(call.output().zero_point)};
    // The input's zero point is taken off while packing: 3 with zero point 128 becomes -125.
    // Differences span -255 to 255, which is why packed items need 16 bits. The weights' zero
    // point is left to the product.
    multiply(
        call, items, product, [&](std::uint8_t value) { return static_cast<std::int16_t>(value - input_zero); },
        [&](std::int32_t sum, std::ptrdiff_t row) {
            // Sums of 32 bits wrap.
            return requantise(
                static_cast<std::int32_t>(static_cast<std::uint32_t>(sum) + static_cast<std::uint32_t>(bias[row])));
        });
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_InnerProduct_OpEnv_Setup(const OperatorCall& call) {
    const std::uint32_t type = call.input().type;
    if ((type != kF32 && type != kU8) || call.output().type != type)
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    const Items items(call);
    // multiply narrows the number of sums to int, so larger sizes must be refused here. Input and
    // output must also hold equally many batch items, since part_of walks both with the same item
    // number.
    if (items.length > INT32_MAX || items.sums > INT32_MAX || call.input().shape[kN] != call.output().shape[kN])
        return KELN_FAIL(kNetInvalid, "[ERROR] The inner product's sizes do not fit.");
    return kNetOk;
}

// Sums take 4 bytes in both paths, packed inputs 2 for bytes and 4 for floats. For 20 byte items
// of length 100 with 10 sums each: 16 * (10 * 4 + 100 * 2) = 3840 bytes. Sizes that Setup refuses
// give 0.
std::uint64_t inner_product_scratch(const LayerCall& call) {
    const Items items(call);
    if (items.length > INT32_MAX || items.sums > INT32_MAX) return 0;
    const std::uint64_t element = call.input().type == kU8 ? sizeof(std::int16_t) : sizeof(float);
    return items.together() * (items.sums * sizeof(float) + items.length * element);
}

// Looking at the input's type alone is enough after Setup, which admits just floats and bytes and
// wants the same type for the output. A failure keeps its code and gets a second message naming
// the path.
std::uint32_t mf_KelN_InnerProduct_OpEnv_Run(const OperatorCall& call) {
    const bool bytes = call.input().type == kU8;
    const std::uint32_t result =
        bytes ? mf_KelN_InnerProduct_Quant_OpEnv_Neon(call) : mf_KelN_InnerProduct_Float_OpEnv_Neon(call);
    if (result == kNetOk) return kNetOk;
    return KELN_FAIL(result, "%s",
                     bytes ? "[ERROR] mf_KelN_InnerProduct_Quant_OpEnv_Neon"
                           : "[ERROR] mf_KelN_InnerProduct_Float_OpEnv_Neon");
}

} // namespace nyxe::engine
