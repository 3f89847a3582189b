// Weights of bytes as their sweeps need them. They are signed and less 128, which fits a byte whatever their zero
// point; for another zero point than 128 the sum of the window itself makes up the difference. With units of two,
// weights have 16 bits and their own zero point.
#pragma once

#include "engine/cpu/convolution/tile.h"

namespace nyxe::engine::NYXE_VECTORS {

NYXE_INLINE int weight_zero(const ByteSweep& sweep, int channel) {
    return sweep.out_scale.weight_zeros[sweep.out_scale.per_channel ? channel : 0];
}

struct ByteWeights {
    std::int32_t* units; // for each output channel its planes, and their taps; then ones
    std::int32_t* starts;
    std::ptrdiff_t kernel; // units of a channel
    bool window_sums;      // some zero point is not 128
};

// The units of a channel, from weight(plane, row, column) less the zero point of its lanes. Returns their sum.
template <class Weight>
NYXE_INLINE std::int32_t pack(const ByteSweep& sweep, const StripPlan& plan, std::int32_t* to, Weight&& weight) {
    const int planes = sweep.channels * sweep.slices, columns = sweep.taps.columns;
    std::uint32_t sum = 0;
    for (int p = 0; p < plan.planes; ++p) {
        for (int i = 0; i < sweep.taps.rows; ++i) {
            for (int j = 0; j < plan.tap_columns; ++j) {
                std::uint32_t unit = 0;
                for (int lane = 0; lane < kUnitBytes; ++lane) {
                    const int plane = plan.units_of_taps ? 0 : p * kUnitBytes + lane;
                    const int column = plan.units_of_taps ? j * kUnitBytes + lane : j;
                    if (plane >= planes || column >= columns) continue;
                    const auto value = static_cast<std::uint32_t>(weight(plane, i, column));
                    sum += value;
                    unit |= (value & (kUnitBytes == 4 ? 0xffU : 0xffffU)) << (lane * 32 / kUnitBytes);
                }
                *to++ = static_cast<std::int32_t>(unit);
            }
        }
    }
    return static_cast<std::int32_t>(sum);
}

// The same for kernels of one value, which stand as the units need them.
NYXE_INLINE std::int32_t pack_points(const std::uint8_t* weights, int count, std::int32_t* to) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += weights[i];
    std::uint32_t unit = 0x80808080U;
    const int whole = count / 4;
    for (int i = 0; i < whole; ++i) {
        std::memcpy(&unit, weights + 4 * i, 4);
        to[i] = static_cast<std::int32_t>(unit ^ 0x80808080U);
    }
    if (count % 4 != 0) {
        unit = 0x80808080U;
        std::memcpy(&unit, weights + 4 * whole, static_cast<std::size_t>(count % 4));
        to[whole] = static_cast<std::int32_t>(unit ^ 0x80808080U);
    }
    return sum - 128 * count;
}

void pack_weights(const ByteSweep& sweep, const StripPlan& plan, ByteWeights& packed) {
    const TapGrid& taps = sweep.taps;
    const int channels = sweep.groups * sweep.out_channels,
              values = sweep.channels * sweep.slices * taps.rows * taps.columns;
    packed.kernel = std::ptrdiff_t{plan.planes} * plan.taps;
    packed.window_sums = false;
    for (int c = 0; c < channels; ++c) {
        const int own = own_channel(sweep, c), step = weight_step(sweep.weights, own), zero = weight_zero(sweep, own);
        const int middle = kUnitBytes == 4 ? 128 : zero;
        const std::uint8_t* row = weight_row(sweep.weights, own) + own_weight(sweep, c) * step;
        std::int32_t* const to = packed.units + c * packed.kernel;
        const auto weight = [&](int plane, int i, int j) {
            const std::ptrdiff_t at = std::ptrdiff_t{plane} * sweep.kernel_size + taps.first_weight +
                                      i * taps.weight_row_step + j * taps.weight_column_step;
            return row[at * step] - middle;
        };
        const bool points = kUnitBytes == 4 && sweep.kernel_size == 1 && step == 1;
        const std::int32_t sum = points ? pack_points(row, values, to) : pack(sweep, plan, to, weight);
        packed.window_sums |= zero != middle;
        // In 32 bits that wrap: the bias, the input's zero point, and what a signed input lacks.
        const auto less_zero = static_cast<std::uint32_t>(sum) + static_cast<std::uint32_t>((middle - zero) * values);
        std::uint32_t start = sweep.bias != nullptr ? static_cast<std::uint32_t>(sweep.bias[own]) : 0;
        start -= static_cast<std::uint32_t>(sweep.in_zero) * less_zero;
        if (kSignedInput) start += 128 * static_cast<std::uint32_t>(sum);
        packed.starts[c] = static_cast<std::int32_t>(start);
    }
    if (packed.window_sums) {
        pack(sweep, plan, packed.units + channels * packed.kernel, [](int, int, int) { return 1; });
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
