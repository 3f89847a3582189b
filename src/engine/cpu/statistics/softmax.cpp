/*
 * Turns the values along one axis into positive shares of their sum, by exponentials. The entry
 * point checks axis, shapes and types, then hands over to a float or a byte variant, and both let
 * for_places split the grid into lines. Each line goes through the same order: find its largest
 * value, take exponentials of the distances to it, add them up and divide by the total. Floats
 * take one of two routes, depending on whether the line is dense in memory.
 */
#include "engine/core/log.h"
#include "engine/cpu/elementwise/exponential.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/cpu/statistics/folding.h"
#include "engine/cpu/statistics/statistics.h"
#include "engine/layers/statistics.h"

namespace nyxe::engine {
namespace {

// One line that lies densely in memory.
void normalise_line(const float* in, float* out, std::ptrdiff_t length) {
    // Subtracting the largest value leaves the result unchanged but keeps all exponents at or
    // below 0, so nothing overflows: 1000 and 1000 become 0 and 0, then 0.5 each. The largest
    // element contributes about 1, which keeps the total away from zero.
    const float most = largest(in, length);
    for (std::ptrdiff_t k = 0; k < length; ++k) out[k] = exponential(in[k] - most);
    const float total = sum(out, length);
    for (std::ptrdiff_t k = 0; k < length; ++k) out[k] /= total;
}

// Many lines side by side.
void normalise_lines(const float* in, float* out, const Places& places, std::ptrdiff_t length, std::ptrdiff_t in_along,
                     std::ptrdiff_t out_along) {
    // One maximum and one total for each line of the group. The lines advance together, with the
    // places in the inner loop, so the steps between elements of a line may be large.
    float most[Places::kMost], total[Places::kMost];
    std::fill_n(most, places.count, kLowest);
    std::fill_n(total, places.count, 0.0f);
    for (std::ptrdiff_t k = 0; k < length; ++k)
        for (std::ptrdiff_t i = 0; i < places.count; ++i)
            most[i] = kLarger(most[i], in[k * in_along + i * places.in_step]);
    for (std::ptrdiff_t k = 0; k < length; ++k)
        for (std::ptrdiff_t i = 0; i < places.count; ++i) {
            const float value = exponential(in[k * in_along + i * places.in_step] - most[i]);
            out[k * out_along + i * places.out_step] = value;
            total[i] += value;
        }
    for (std::ptrdiff_t k = 0; k < length; ++k)
        for (std::ptrdiff_t i = 0; i < places.count; ++i) out[k * out_along + i * places.out_step] /= total[i];
}

std::uint32_t softmax_floats(const OperatorCall& call, GridAxis axis) {
    const auto in = grid<const float>(call.input());
    const auto out = grid<float>(call.output());
    const std::ptrdiff_t length = in.extent[axis], in_along = in.step[axis], out_along = out.step[axis];
    for_places(out, in, axis, [&](const float* from, float* to, const Places& places) {
        // Both steps have to be 1, because normalise_line reads and writes without gaps.
        if (in_along != 1 || out_along != 1) return normalise_lines(from, to, places, length, in_along, out_along);
        for (std::ptrdiff_t i = 0; i < places.count; ++i)
            normalise_line(from + i * places.in_step, to + i * places.out_step, length);
    });
    return kNetOk;
}

// Exponentials come from a table of the model, by the distance to the largest byte of the line.
std::uint32_t softmax_bytes(const OperatorCall& call, GridAxis axis) {
    constexpr std::uint32_t kBits = 22;
    const std::uint16_t* weights = call.layer<KelN_SoftmaxLayer>().weights;
    const KelN_Tensor& result = call.output();
    // Entry 0 is the weight of the largest byte itself and so is part of every total. If it is not
    // zero, the total cannot be zero, and the division below is sound.
    if (weights[0] == 0 || !(result.scale > 0.0f)) return KELN_FAIL(kNetInvalid, "Error: the softmax has no table.");
    const auto in = grid<const std::uint8_t>(call.input());
    const auto out = grid<std::uint8_t>(result);
    const std::ptrdiff_t length = in.extent[axis], in_along = in.step[axis], out_along = out.step[axis];
    for_places(out, in, axis, [&](const std::uint8_t* first, std::uint8_t* first_out, const Places& places) {
        for (std::ptrdiff_t i = 0; i < places.count; ++i) {
            const std::uint8_t* from = first + i * places.in_step;
            std::uint8_t* to = first_out + i * places.out_step;
            int most = 0;
            for (std::ptrdiff_t k = 0; k < length; ++k) most = std::max<int>(most, from[k * in_along]);
            std::uint64_t total = 0;
            // The distance to the largest byte lies between 0 and 255, so it is never negative as
            // an index. The shared offset of the quantisation cancels in it.
            for (std::ptrdiff_t k = 0; k < length; ++k) total += weights[most - from[k * in_along]];
            // Joins the division by the total and by the output scale in one fixed-point factor
            // with 22 bits of fraction. With a scale of 1/256 and a total of 1024 it is 4194304 /
            // 4 = 1048576; a weight of 512 then gives 128 steps, which is the share 0.5.
            const auto factor =
                static_cast<std::int64_t>(static_cast<float>(1 << kBits) / (result.scale * static_cast<float>(total)));
            for (std::ptrdiff_t k = 0; k < length; ++k)
                to[k * out_along] =
                    to_byte(without_fraction(factor * weights[most - from[k * in_along]], kBits) + zero_point(result));
        }
    });
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_Softmax_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t axis = call.layer<KelN_SoftmaxLayer>().axis;
    // The check also guards the lookups in kAxisOfField below, which take the axis as their index.
    if (axis < kC || axis > kW)
        return KELN_FAIL(kNetUnsupported, "%s",
                         call.input().type == kU8 ? "Error: Unsupported softmax." : "Error: Unsupported Softmax Type.");
    if (!std::ranges::equal(call.input().shape, call.output().shape))
        return KELN_FAIL(kNetInvalid, "Error: input and output of the softmax differ in shape.");
    if (all_are(kF32, call)) return softmax_floats(call, kAxisOfField[axis]);
    if (all_are(kU8, call)) return softmax_bytes(call, kAxisOfField[axis]);
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported data element type.");
}

} // namespace nyxe::engine
