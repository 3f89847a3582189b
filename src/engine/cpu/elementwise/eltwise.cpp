// Products, sums and maxima of several tensors, element by element. An input with a single element along an axis is
// repeated there.
#include <cmath>

#include "engine/core/log.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/elementwise.h"

namespace nyxe::engine {
namespace {

using Method = KelN_EltwiseLayer::Method;

// Size of the fixed arrays below. mf_KelN_Eltwise_OpEnv_Run checks the number of inputs against it
// before anything is filled.
constexpr std::uint32_t kMostInputs = 20;

constexpr auto kProductOf = [](auto a, auto b) { return a * b; };
constexpr auto kSumOf = [](auto a, auto b) { return a + b; };

// The inputs of a call as grids in place, without allocation. Entries from count on are empty and
// must not be read.
template <class T> struct Operands {
    Grid<const T> inputs[kMostInputs];
    std::uint32_t count;

    // False when an input does not fit the output.
    bool spread_to(const Extents& extents) {
        // spread receives each grid by reference and may change it. all_of stops at the first
        // misfit, so after a false the set is partly changed and should be dropped.
        return std::all_of(inputs, inputs + count, [&](Grid<const T>& in) { return spread(in, extents); });
    }
};

// Does not test the count itself: the caller must have limited it to kMostInputs.
template <class T> Operands<T> operands(const OperatorCall& call) {
    Operands<T> result{{}, call.inputs()};
    for (std::uint32_t i = 0; i < result.count; ++i) result.inputs[i] = grid<const T>(call.input(i));
    return result;
}

// Folds the inputs from left to right with f. The operands are taken by value because spread_to
// changes them, and there must be at least two.
template <class F>
std::uint32_t combine(const Grid<float>& out, Operands<float> in, const FusedActivation& activation, const F& f) {
    if (!in.spread_to(out.extent)) return KELN_FAIL(kNetInvalid, "The shapes of the inputs do not fit each other.");
    // Sum and activation are finished for one part before the next begins, so the activation finds
    // its values still in the cache.
    for_cached_parts(out.extent, [&](const auto& part) {
        const Grid<float> result = part(out);
        map(result, f, part(in.inputs[0]), part(in.inputs[1]));
        // The result so far is also an operand. The output is already overwritten here, so inputs
        // from the third on must not share its memory.
        for (std::uint32_t i = 2; i < in.count; ++i) map(result, f, Grid<const float>(result), part(in.inputs[i]));
        activation.apply(out, part);
    });
    return kNetOk;
}

// Two inputs whose numbers of channels divide the output's: a channel serves as many neighbours as it takes.
std::uint32_t multiply_groups(const Grid<float>& out, const Operands<float>& in, const FusedActivation& activation) {
    const std::ptrdiff_t channels = out.extent[kChannel];
    for (std::ptrdiff_t c = 0; c < channels; ++c) {
        Operands<float> one{{}, 2};
        for (int i = 0; i < 2; ++i) {
            const Grid<const float>& input = in.inputs[i];
            // With 8 output channels and an input of 2, each input channel serves 8 / 2 = 4
            // neighbours, so output channel 5 reads channel 5 / 4 = 1.
            one.inputs[i] = input.at(kChannel, c / (channels / input.extent[kChannel]));
        }
        FusedActivation own = activation;
        // combine sees a slice whose single channel counts as number 0, so the slopes must be
        // moved on to those of channel c.
        if (own.slopes != nullptr) own.slopes += c;
        if (const std::uint32_t code = combine(out.at(kChannel, c), one, own, kProductOf); code != kNetOk) return code;
    }
    return kNetOk;
}

// True for two inputs with different channel counts that both divide the output's. The test for
// more than 0 comes first and keeps the remainder from dividing by zero.
bool has_groups(const Grid<float>& out, const Operands<float>& in) {
    const auto divides = [&](std::ptrdiff_t channels) { return channels > 0 && out.extent[kChannel] % channels == 0; };
    const std::ptrdiff_t a = in.inputs[0].extent[kChannel], b = in.inputs[1].extent[kChannel];
    return in.count == 2 && a != b && divides(a) && divides(b);
}

std::uint32_t combine_floats(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_EltwiseLayer>();
    const auto out = grid<float>(call.output());
    const auto in = operands<float>(call);
    FusedActivation activation;
    // Read before the switch, so a bad activation is refused before any output is written.
    if (!FusedActivation::read(call, layer.activation, call.output().shape[kC], activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in eltwise.");
    switch (layer.method) {
    case Method::kProduct:
    case Method::kProductToo:
        return has_groups(out, in) ? multiply_groups(out, in, activation) : combine(out, in, activation, kProductOf);
    case Method::kSum: return combine(out, in, activation, kSumOf);
    case Method::kMaximum: return combine(out, in, activation, kLarger);
    default: return KELN_FAIL(kNetUnsupported, "[ERROR] The type of eltwise.");
    }
}

// What the byte loops need besides the data. The multipliers are borrowed from the layer record,
// which must outlive this; for a product the first one alone counts.
struct ByteTerms {
    std::int32_t zeros[kMostInputs], zero_out;
    const std::int32_t* multipliers;
    std::uint32_t shift;
    bool multiplies;

    // Bound on the size of the result before rounding, as a byte minus its zero point lies within
    // -255 to 255. Multipliers 1000 and 2000 give 765000 for a sum of two; a product of two with
    // 1000 gives 1000 x 65025 = 65025000. Doubles keep the bound itself from overflowing.
    double largest_sum(std::uint32_t inputs) const {
        double sum = 0;
        for (std::uint32_t i = 0; i < inputs; ++i) sum += 255.0 * std::abs(static_cast<double>(multipliers[i]));
        return multiplies ? std::abs(static_cast<double>(multipliers[0])) * std::pow(255.0, inputs) : sum;
    }
};

// `Wide` holds the sums and products before their fraction is dropped.
template <class Wide>
void combine_two(const Grid<std::uint8_t>& out, const Operands<std::uint8_t>& in, const ByteTerms& terms) {
    const Wide zero_a = terms.zeros[0], zero_b = terms.zeros[1], zero_out = terms.zero_out, a = terms.multipliers[0],
               b = terms.multipliers[1];
    const std::uint32_t shift = terms.shift;
    const auto finish = [=](Wide value) { return to_byte(without_fraction(value, shift) + zero_out); };
    // Chosen once outside the loops, so no element pays for the branch.
    if (terms.multiplies) {
        const auto product = [=](std::uint8_t p, std::uint8_t q) { return finish((p - zero_a) * (q - zero_b) * a); };
        map(out, product, in.inputs[0], in.inputs[1]);
    } else {
        const auto sum = [=](std::uint8_t p, std::uint8_t q) { return finish((p - zero_a) * a + (q - zero_b) * b); };
        map(out, sum, in.inputs[0], in.inputs[1]);
    }
}

template <class Wide>
void combine_bytes(const Grid<std::uint8_t>& out, const Operands<std::uint8_t>& in, const ByteTerms& terms) {
    if (in.count == 2) return combine_two<Wide>(out, in, terms);
    // Both the size of the buffer and the limit passed to for_cached_parts; the two must stay
    // equal or a part could overrun the memory.
    constexpr std::ptrdiff_t kElements = 2048;
    Wide memory[kElements];
    for_cached_parts<kElements>(out.extent, [&](const auto& part) {
        const Grid<std::uint8_t> result = part(out);
        // Rows lie directly behind each other. The distances of 0 along the outer axes are right
        // only because a part is expected to have one element there.
        const Grid<Wide> sums{memory, result.extent, {0, 0, 0, result.extent[kColumn], 1}};
        for (std::uint32_t i = 0; i < in.count; ++i) {
            // A product carries a single multiplier, applied with the first input; a sum has one
            // for each input.
            const Wide zero = terms.zeros[i], factor = terms.multipliers[terms.multiplies ? 0 : i];
            const auto scaled = [=](std::uint8_t q) { return (q - zero) * factor; };
            const auto data = part(in.inputs[i]);
            // The first input fills the buffer, which is uninitialised until then; later ones
            // accumulate into it.
            if (i == 0) {
                map(sums, scaled, data);
            } else if (terms.multiplies) {
                map(
                    sums, [=](Wide sum, std::uint8_t q) { return sum * (q - zero); }, Grid<const Wide>(sums), data);
            } else {
                map(
                    sums, [=](Wide sum, std::uint8_t q) { return sum + scaled(q); }, Grid<const Wide>(sums), data);
            }
        }
        const Wide zero = terms.zero_out;
        const std::uint32_t shift = terms.shift;
        map(
            result, [=](Wide sum) { return to_byte(without_fraction(sum, shift) + zero); }, Grid<const Wide>(sums));
    });
}

std::uint32_t combine_bytes(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_EltwiseLayer>();
    if (layer.method > Method::kProductToo) return KELN_FAIL(kNetInvalid, "[ERROR] The type of eltwise.");
    if (layer.method == Method::kMaximum)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Eltwise (KELN_ELTWISEMETHOD_MAX).");
    const auto out = grid<std::uint8_t>(call.output());
    auto in = operands<std::uint8_t>(call);
    // The layer may hold fewer multipliers than kMostInputs, so the count is tested again before
    // they are indexed.
    if (in.count > std::size(layer.multipliers) || layer.shift > kMostFractionBits || !in.spread_to(out.extent))
        return KELN_FAIL(kNetInvalid, "The shapes of the inputs do not fit each other.");
    ByteTerms terms{{}, zero_point(call.output()), layer.multipliers, layer.shift, layer.method != Method::kSum};
    for (std::uint32_t i = 0; i < in.count; ++i) terms.zeros[i] = zero_point(call.input(i));
    // 2^shift more than covers the half that without_fraction adds. With shift 20, two inputs and
    // multipliers of 2^20, a sum stays near 5.4e8 and runs in 32 bits, while a product reaches
    // about 6.8e10 and needs 64.
    const double largest = terms.largest_sum(in.count) + std::ldexp(1.0, static_cast<int>(layer.shift));
    if (largest >= 0x1p62) return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported Eltwise Quant.");
    if (largest < 0x1p31) {
        combine_bytes<std::int32_t>(out, in, terms);
    } else {
        combine_bytes<std::int64_t>(out, in, terms);
    }
    return kNetOk;
}

std::uint32_t mf_KelN_Eltwise_OpEnv_Run(const OperatorCall& call) {
    // Must precede the dispatch: combine reads two inputs unasked, and the arrays of Operands end
    // at kMostInputs.
    if (call.inputs() < 2 || call.inputs() > kMostInputs)
        return KELN_FAIL(kNetInvalid, "[ERROR] The input size of eltwise sum.");
    if (all_are(kF32, call)) return combine_floats(call);
    if (all_are(kU8, call)) return combine_bytes(call);
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 131, .object_size = 40, .run = mf_KelN_Eltwise_OpEnv_Run},
    {.id = 870, .object_size = 40, .run = mf_KelN_Eltwise_OpEnv_Run}, // 5-D tensors
};

} // namespace

constinit const OperatorFamily kEltwiseCpu{kOperators};

} // namespace nyxe::engine
