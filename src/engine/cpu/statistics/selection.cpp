// Which of the channels, or of the columns, is the largest: by its number, as a mask or as shares.
#include "engine/core/log.h"
#include "engine/cpu/statistics/folding.h"
#include "engine/cpu/statistics/statistics.h"
#include "engine/layers/statistics.h"

namespace nyxe::engine {
namespace {

// The first of equal maxima.
template <class Out> std::uint32_t find_places(const OperatorCall& call, GridAxis axis) {
    const auto in = grid<const float>(call.input());
    const auto out = grid<Out>(call.output());
    const std::ptrdiff_t along = in.step[axis];
    Extents reduced = in.extent;
    // The output must match the input in all extents but the searched one, which shrinks to 1.
    reduced[axis] = 1;
    if (out.extent != reduced) return KELN_FAIL(kNetInvalid, "The output of ArgMax has another shape.");
    for_places(out, in, axis, [&](const float* from, Out* to, const Places& places) {
        float most[Places::kMost];
        std::int32_t place[Places::kMost];
        std::fill_n(most, places.count, kLowest);
        // Place 0 remains the answer if no value exceeds kLowest, as with values that are not
        // numbers, for which the comparison is false.
        std::fill_n(place, places.count, 0);
        for (std::ptrdiff_t k = 0; k < in.extent[axis]; ++k)
            for (std::ptrdiff_t i = 0; i < places.count; ++i) {
                const float value = from[k * along + i * places.in_step];
                // The place is settled before the maximum changes, since both lines compare with
                // the old maximum. The strict comparison keeps the first of equals: 2, 5, 5 gives
                // 1.
                place[i] = value > most[i] ? static_cast<std::int32_t>(k) : place[i];
                most[i] = value > most[i] ? value : most[i];
            }
        for (std::ptrdiff_t i = 0; i < places.count; ++i) to[i * places.out_step] = static_cast<Out>(place[i]);
    });
    return kNetOk;
}

// One pass finds the largest channel of each place and a second compares every channel with it.
// Unlike find_places it marks all equal maxima: 2, 5, 5 becomes 0, mark, mark. The argument lowest
// must not exceed any value that T can hold in the input, or nothing would be marked.
template <class T> std::uint32_t mark_largest(const OperatorCall& call, T lowest, T mark) {
    const auto in = grid<const T>(call.input());
    const auto out = grid<T>(call.output());
    const std::ptrdiff_t from_step = in.step[kChannel], to_step = out.step[kChannel], channels = in.extent[kChannel];
    for_places(out, in, kChannel, [&](const T* from, T* to, const Places& places) {
        T most[Places::kMost];
        std::fill_n(most, places.count, lowest);
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i)
                most[i] = kLarger(most[i], from[c * from_step + i * places.in_step]);
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i)
                to[c * to_step + i * places.out_step] =
                    from[c * from_step + i * places.in_step] == most[i] ? mark : T{0};
    });
    return kNetOk;
}

bool shapes_agree(const OperatorCall& call) { return std::ranges::equal(call.input().shape, call.output().shape); }

} // namespace

std::uint32_t mf_KelN_ArgMax_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t axis = call.layer<KelN_ArgMaxLayer>().axis;
    // The search itself would work along any axis of the grid, but only channels and width are
    // admitted, and only floats as input.
    if ((axis != KelN_ArgMaxLayer::kChannels && axis != KelN_ArgMaxLayer::kWidth) || call.input().type != kF32)
        return KELN_FAIL(kNetUnsupported, "ArgMax finds no %u in type %u.", axis, call.input().type);
    const GridAxis along = axis == KelN_ArgMaxLayer::kChannels ? kChannel : kColumn;
    // The type of the output decides how the number of the place is stored; the search is the same
    // for both.
    if (call.output().type == kF32) return find_places<float>(call, along);
    if (call.output().type == kI32) return find_places<std::int32_t>(call, along);
    return KELN_FAIL(kNetUnsupported, "ArgMax writes no type %u.", call.output().type);
}

std::uint32_t mf_KelN_MaxSelect_OpEnv_Run(const OperatorCall& call) {
    if (!shapes_agree(call)) return KELN_FAIL(kNetInvalid, "The output of MaxSelect has another shape.");
    if (all_are(kF32, call)) return mark_largest<float>(call, kLowest, 1.0f);
    // Comparing raw bytes is enough here, since neither scale nor zero point is needed to find the
    // largest. The mark is the highest byte, 255.
    if (all_are(kU8, call)) return mark_largest<std::uint8_t>(call, 0, 255);
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
}

// Shares of the largest channel; small ones become 0, and the rest sums to 1.
std::uint32_t mf_KelN_MaxSelectNorm_OpEnv_Run(const OperatorCall& call) {
    if (call.input().type == kU8) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type(U8)");
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    if (!shapes_agree(call)) return KELN_FAIL(kNetInvalid, "The output of MaxSelectNorm has another shape.");
    const auto& layer = call.layer<KelN_MaxSelectNormLayer>();
    const float epsilon = layer.epsilon, threshold = layer.threshold;
    const auto in = grid<const float>(call.input());
    const auto out = grid<float>(call.output());
    const std::ptrdiff_t from_step = in.step[kChannel], to_step = out.step[kChannel], channels = in.extent[kChannel];
    // Needs three passes over the channels: the maximum must be known before any share, and the
    // total of the kept shares before the final division.
    for_places(out, in, kChannel, [&](const float* from, float* to, const Places& places) {
        float most[Places::kMost], total[Places::kMost];
        std::fill_n(most, places.count, kLowest);
        std::fill_n(total, places.count, 0.0f);
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i)
                most[i] = kLarger(most[i], from[c * from_step + i * places.in_step]);
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i) {
                // With epsilon 0 and a threshold of 0.2, channels 8, 4 and 1 have the shares 1,
                // 0.5 and 0.125. The last is dropped, the total is 1.5, and the output is about
                // 0.67, 0.33 and 0.
                const float share = from[c * from_step + i * places.in_step] / (epsilon + most[i]);
                // A share equal to the threshold is dropped too. Only kept shares enter the total,
                // otherwise the rest would not add up to 1.
                const float kept = share > threshold ? share : 0.0f;
                to[c * to_step + i * places.out_step] = kept;
                total[i] += kept;
            }
        // Epsilon is in the divisor again for places where no share was kept and the total is 0. A
        // positive one also leaves the sum of the shares slightly below 1.
        for (std::ptrdiff_t c = 0; c < channels; ++c)
            for (std::ptrdiff_t i = 0; i < places.count; ++i)
                to[c * to_step + i * places.out_step] /= epsilon + total[i];
    });
    return kNetOk;
}

} // namespace nyxe::engine
