// Layers that bring values to a common level, by constants of the model or by statistics of the data, and reductions.
#include <cmath>

#include "base/convert.h"
#include "engine/core/log.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/cpu/statistics/folding.h"
#include "engine/cpu/statistics/statistics.h"
#include "engine/layers/statistics.h"

namespace nyxe::engine {
namespace {

bool shapes_agree(const OperatorCall& call) { return std::ranges::equal(call.input().shape, call.output().shape); }

// Float planes without depth are dense; rows of bytes are padded.
float sum_of_plane(const Grid<const float>& in, std::ptrdiff_t n, std::ptrdiff_t c) {
    return sum(in.row(n, c, 0, 0), in.extent[kRow] * in.extent[kColumn]);
}

// Goes row by row, since a stretch over the whole area would take the padding into the sum. Each
// row starts from zero and its result is added to the total.
template <class F>
auto sum_of_bytes(const Grid<const std::uint8_t>& in, std::ptrdiff_t n, std::ptrdiff_t c, const F& f) {
    // The type of the sum is whatever f returns, so the callers choose its width: a lambda that
    // returns std::int64_t gives 64-bit sums, where one that returned a byte would wrap.
    decltype(f(std::uint8_t{})) total = 0;
    for (std::ptrdiff_t y = 0; y < in.extent[kRow]; ++y)
        total += fold_stretch(
            in.row(n, c, 0, y), in.extent[kColumn], decltype(total){0},
            [&](auto sum_so_far, std::uint8_t q) { return sum_so_far + f(q); }, kAddition);
    return total;
}

// Takes two passes over each plane for the mean and the variance, then folds normalisation, factor
// and addend into one linear function, so that a third pass writes the output. The caller has
// already refused planes without area and outputs of another shape.
std::uint32_t instance_norm_floats(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_InstanceNormLayer>();
    const auto in = grid<const float>(call.input());
    const auto out = grid<float>(call.output());
    const std::uint32_t channels = call.input().shape[kC];
    const float* factors = nullptr;
    const float* addends = nullptr;
    FusedActivation activation;
    if (!FusedActivation::read(call, layer.activation, channels, activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in instancenorm.");
    if (layer.mode == KelN_InstanceNormLayer::kAffine) {
        factors = call.constant_data<float>(0, channels);
        // With PReLU, two constants do not yet mean that there are addends; only a third one does.
        // Without it, two are enough.
        const std::uint32_t with_bias = activation.kind == Activation::kPReLU ? 3 : 2;
        if (call.constants() >= with_bias) addends = call.constant_data<float>(1, channels);
        // Missing addends are an error only if the number of constants promises them; otherwise
        // the null pointer stays and stands for an addend of 0.
        if (factors == nullptr || (call.constants() >= with_bias && addends == nullptr))
            return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide");
    }
    const std::ptrdiff_t area = in.extent[kRow] * in.extent[kColumn];
    const auto count = static_cast<float>(area);
    for (std::ptrdiff_t n = 0; n < in.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < in.extent[kChannel]; ++c) {
            const float mean = sum_of_plane(in, n, c) / count;
            // The squares are divided by the full count, not by count - 1: a plane of 1 and 3 has
            // mean 2 and variance 1.
            const float variance =
                fold_stretch(
                    in.row(n, c, 0, 0), area, 0.0f,
                    [mean](float total, float x) { return total + (x - mean) * (x - mean); }, kAddition) /
                count;
            // Epsilon is added under the root, so a positive one keeps the divisor above zero for
            // a plane of equal values, whose variance is 0.
            const float factor = (factors != nullptr ? factors[c] : 1.0f) / std::sqrt(layer.epsilon + variance);
            // Multiplies out factor * (x - mean) + addend, which leaves one multiplication and one
            // addition for each value. With mean 2, factor 0.5 and an addend of 1 this becomes 0,
            // and x = 4 gives 2 either way.
            const float addend = (addends != nullptr ? addends[c] : 0.0f) - mean * factor;
            map(
                out.at(kBatch, n).at(kChannel, c), [=](float x) { return addend + factor * x; },
                in.at(kBatch, n).at(kChannel, c));
        }
    // Must come after the loops, when all planes hold their normalised values.
    if (activation.kind != Activation::kNone) activation.apply(out, [](const auto& whole) { return whole; });
    return kNetOk;
}

// Works on the bytes themselves. The zero point of the input cancels in q - mean and is never
// read; only that of the output is added at the end.
std::uint32_t instance_norm_bytes(const OperatorCall& call) {
    constexpr std::uint32_t kBits = 16;
    const auto& layer = call.layer<KelN_InstanceNormLayer>();
    if (layer.mode == KelN_InstanceNormLayer::kAffine || layer.activation != 0)
        return KELN_FAIL(kNetUnsupported, "[ERROR] InstanceNorm of bytes has neither factors nor an activation.");
    const KelN_Tensor &from = call.input(), &to = call.output();
    // Written as negations so that a scale that is not a number is refused along with zero and
    // negative ones. Both scales serve as divisors below.
    if (!(from.scale > 0.0f) || !(to.scale > 0.0f)) return KELN_FAIL(kNetInvalid, "[ERROR] The data type is wrong.");
    const auto in = grid<const std::uint8_t>(from);
    const auto out = grid<std::uint8_t>(to);
    const std::ptrdiff_t area = in.extent[kRow] * in.extent[kColumn];
    // The variance below is counted in squared byte steps, so epsilon is brought to the same unit:
    // with a scale of 0.5, an epsilon of 0.01 becomes 0.04.
    const float epsilon = layer.epsilon / (from.scale * from.scale);
    for (std::ptrdiff_t n = 0; n < in.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < in.extent[kChannel]; ++c) {
            const std::int64_t total = sum_of_bytes(in, n, c, [](std::uint8_t q) { return std::int64_t{q}; });
            // The division drops the fraction, so a total of 7 over 2 bytes gives 3. The squares
            // and the output below both use this whole number, not the exact mean.
            const auto mean = static_cast<int>(total / area);
            const std::int64_t squares =
                sum_of_bytes(in, n, c, [=](std::uint8_t q) { return std::int64_t{(q - mean) * (q - mean)}; });
            // The deviation is in steps of the input, as is q - mean, so the scale of the input
            // drops out of their quotient.
            const double deviation = std::sqrt(epsilon + static_cast<float>(squares) / static_cast<float>(area));
            // Fixed-point number with 16 bits of fraction that leads from input steps to output
            // steps. A deviation of 4 and an output scale of 0.0625 give 65536 / 0.25 = 262144,
            // which stands for 4; a byte 3 above the mean then lands 12 steps above the zero
            // point. It is held in 64 bits so that the product with q - mean cannot overflow.
            const std::int64_t factor = truncate<std::int32_t>((1 << kBits) / (deviation * to.scale));
            map_bytes(out.at(kBatch, n).at(kChannel, c), in.at(kBatch, n).at(kChannel, c),
                      [&](int q) { return to_byte(zero_point(to) + without_fraction(factor * (q - mean), kBits)); });
        }
    return kNetOk;
}

enum class Reduced { kChannels, kPlanes, kNothingKnown };

// Compares all flags at once, so only two exact patterns are known: the second flag alone for
// channels, or the third and fourth together for planes. Rows without columns, or channels
// together with planes, end as kNothingKnown.
Reduced reduced_axes(const KelN_ReductionLayer& layer) {
    const auto is = [&](std::initializer_list<std::uint32_t> flags) {
        return std::ranges::equal(flags, layer.reduces);
    };
    return is({0, 1, 0, 0, 0}) ? Reduced::kChannels : is({0, 0, 1, 1, 0}) ? Reduced::kPlanes : Reduced::kNothingKnown;
}

// Handles a group of places at a time and keeps their running results on the stack, so the output
// is written once, after the last channel. A group must not exceed Places::kMost.
void reduce_channels(const Grid<float>& out, const Grid<const float>& in, std::uint32_t operation) {
    const std::ptrdiff_t channels = in.extent[kChannel], step = in.step[kChannel];
    for_places(out, in, kChannel, [&](const float* from, float* to, const Places& places) {
        float result[Places::kMost];
        const bool finds_largest = operation == KelN_ReductionLayer::kMaximum;
        // Each operation starts from its neutral value: 0 for sums, while a maximum that started
        // from 0 would be wrong where all channels are negative.
        std::fill_n(result, places.count, finds_largest ? kLowest : 0.0f);
        for (std::ptrdiff_t c = 0; c < channels; ++c) {
            const float* channel = from + c * step;
            if (finds_largest) {
                for (std::ptrdiff_t i = 0; i < places.count; ++i)
                    result[i] = kLarger(result[i], channel[i * places.in_step]);
            } else {
                for (std::ptrdiff_t i = 0; i < places.count; ++i) result[i] += channel[i * places.in_step];
            }
        }
        // Sum and maximum divide by 1, so a single loop can write all three results. For the mean,
        // a sum of 10 over 4 channels gives 2.5.
        const float divisor = operation == KelN_ReductionLayer::kMean ? static_cast<float>(channels) : 1.0f;
        for (std::ptrdiff_t i = 0; i < places.count; ++i) to[i * places.out_step] = result[i] / divisor;
    });
}

// Reads each plane as one dense stretch and leaves a single value in the first place of the output
// plane.
void reduce_planes(const Grid<float>& out, const Grid<const float>& in, std::uint32_t operation) {
    const std::ptrdiff_t area = in.extent[kRow] * in.extent[kColumn];
    for (std::ptrdiff_t n = 0; n < in.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < in.extent[kChannel]; ++c) {
            float& result = *out.row(n, c, 0, 0);
            if (operation == KelN_ReductionLayer::kMaximum) {
                result = largest(in.row(n, c, 0, 0), area);
            } else {
                result = sum_of_plane(in, n, c);
                if (operation == KelN_ReductionLayer::kMean) result /= static_cast<float>(area);
            }
        }
}

// Averages the raw bytes and reads neither scales nor zero points, so the result is in the
// quantisation of the input.
std::uint32_t mean_of_bytes(const OperatorCall& call) {
    const auto in = grid<const std::uint8_t>(call.input());
    const auto out = grid<std::uint8_t>(call.output());
    const std::int64_t area = in.extent[kRow] * in.extent[kColumn];
    for (std::ptrdiff_t n = 0; n < in.extent[kBatch]; ++n)
        for (std::ptrdiff_t c = 0; c < in.extent[kChannel]; ++c) {
            // The division after this sum rounds to the nearest, halves upwards, without floats:
            // bytes 1, 2, 3 and 4 have the total 10, and (4 + 20) / 8 gives 3 for 2.5. Even a
            // plane full of 255 stays at 255, so the cast to a byte loses nothing.
            const std::int64_t total = sum_of_bytes(in, n, c, [](std::uint8_t q) { return std::int64_t{q}; });
            *out.row(n, c, 0, 0) = static_cast<std::uint8_t>((area + 2 * total) / (2 * area));
        }
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_InstanceNorm_OpEnv_Run(const OperatorCall& call) {
    // Planes without area are stopped here because both variants divide by it. They also take
    // their loop bounds from the input alone, which is why the shapes have to agree.
    if (!shapes_agree(call) || call.input().shape[kH] * call.input().shape[kW] == 0)
        return KELN_FAIL(kNetInvalid, "[ERROR] Input and output of InstanceNorm differ in shape.");
    if (all_are(kF32, call)) return instance_norm_floats(call);
    if (all_are(kU8, call)) return instance_norm_bytes(call);
    return KELN_FAIL(kNetInvalid, "[ERROR] The data type is wrong.");
}

// (x - mean) x factor, with constants of the model for each channel.
std::uint32_t mf_KelN_Normalize_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_NormalizeLayer>();
    const KelN_Tensor& from = call.input();
    // Input may be floats or bytes, but the output is float in both cases.
    if (call.output().type != kF32 || (from.type != kF32 && from.type != kU8))
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type (%u) of input in Normalize.", from.type);
    // The layer holds tables of fixed size with one mean and one factor for each channel, so more
    // channels than entries cannot be served.
    if (!shapes_agree(call) || from.shape[kC] > std::size(layer.means))
        return KELN_FAIL(kNetInvalid, "[ERROR] Normalize serves %zu channels.", std::size(layer.means));
    const auto out = grid<float>(call.output());
    const auto means = per_channel(layer.means, out.extent), factors = per_channel(layer.factors, out.extent);
    if (from.type == kF32) {
        map(
            out, [](float x, float mean, float factor) { return factor * (x - mean); }, grid<const float>(from), means,
            factors);
    } else {
        // Bytes enter as plain numbers from 0 to 255, without their scale or zero point, so means
        // and factors have to be meant for that range: q = 200 with mean 100 and factor 0.02 gives
        // 2.
        map(
            out, [](std::uint8_t q, float mean, float factor) { return factor * (static_cast<float>(q) - mean); },
            grid<const std::uint8_t>(from), means, factors);
    }
    return kNetOk;
}

// Divides the values of all channels at a place by their common length.
std::uint32_t mf_KelN_NormalizeNN_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_NormalizeNNLayer>();
    // Tested ahead of the general check so that bytes are reported as unsupported rather than
    // invalid.
    if (call.input().type == kU8)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type (U8) in NormalizeNN.");
    if (!all_are(kF32, call)) return KELN_FAIL(kNetInvalid, "[ERROR] The data type is wrong in NormalizeNN.");
    // Only the Euclidean length across channels is implemented, hence order 2.
    if (layer.across_channels != 1 || layer.order != 2.0f)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported param in NormalizeNN.");
    if (!shapes_agree(call)) return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_NormalizeNN_Neon_FL.");
    const auto in = grid<const float>(call.input());
    const auto out = grid<float>(call.output());
    const std::ptrdiff_t channels = in.extent[kChannel], from_step = in.step[kChannel], to_step = out.step[kChannel];
    for_places(out, in, kChannel, [&](const float* from, float* to, const Places& places) {
        float factor[Places::kMost];
        // The sum of squares starts at epsilon, so with a positive one a place where all channels
        // are 0 yields 0 instead of a division by zero.
        std::fill_n(factor, places.count, layer.epsilon);
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i) {
                const float x = from[c * from_step + i * places.in_step];
                factor[i] += x * x;
            }
        // Turns the sum into the reciprocal of the length, so the next pass only multiplies.
        // Channels 3 and 4 with epsilon 0 give 25, then 0.2, and come out as 0.6 and 0.8. Root and
        // quotient are taken in double and rounded to float once.
        for (std::ptrdiff_t i = 0; i < places.count; ++i)
            factor[i] = static_cast<float>(1.0 / std::sqrt(static_cast<double>(factor[i])));
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i)
                to[c * to_step + i * places.out_step] = from[c * from_step + i * places.in_step] * factor[i];
    });
    return kNetOk;
}

std::uint32_t mf_KelN_Reduction_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ReductionLayer>();
    const Reduced axes = reduced_axes(layer);
    const std::uint32_t operation = layer.operation;
    // An empty input would leave a mean to divide by zero.
    if (call.input().shape[kC] * call.input().shape[kH] * call.input().shape[kW] == 0) return kNetInvalid;
    if (all_are(kU8, call) && axes == Reduced::kPlanes && operation == KelN_ReductionLayer::kMean)
        return mean_of_bytes(call);
    // Has to follow the test above, which lets through the one reduction that bytes have; all
    // others end here.
    if (all_are(kU8, call)) return KELN_FAIL(kNetInvalid, "[Error]: Bytes are reduced to the mean of planes only.");
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "[Error]: Unsupported data type in Reduction.");
    if (axes == Reduced::kNothingKnown) return KELN_FAIL(kNetInvalid, "Unsupported attribute of axis in ReductionOp.");
    // Both reducing functions treat whatever is neither maximum nor mean as a sum, so an unknown
    // operation has to be stopped before them.
    if (operation != KelN_ReductionLayer::kMean && operation != KelN_ReductionLayer::kSum &&
        operation != KelN_ReductionLayer::kMaximum)
        return KELN_FAIL(kNetInvalid, "[Error]: Unsupported Reduction Type (%u).", operation);
    (axes == Reduced::kChannels ? reduce_channels : reduce_planes)(grid<float>(call.output()),
                                                                   grid<const float>(call.input()), operation);
    return kNetOk;
}

} // namespace nyxe::engine
