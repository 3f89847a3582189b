// Sweeps over bytes. Weights are signed and less 128, which fits a byte whatever their zero point; for another zero
// point than 128 the sum of the window itself makes up the difference. With units of two, weights have 16 bits and
// their own zero point.
#pragma once

#include <type_traits>

#include "engine/cpu/convolution/byte_strip.h"

namespace nyxe::NYXE_VECTORS {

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

// How a channel's sums become bytes. Sums that are far outside are cut first, so that 32 bits hold what comes out.
NYXE_INLINE Scale scale_of(const ByteSweep& sweep, int channel) {
    const OutputScale& by = sweep.out_scale;
    const int at = by.per_channel ? channel : 0;
    constexpr std::int32_t kLeast = -2147483647 - 1, kMost = 2147483647;
    Scale scale{kLeast, kMost, false, by.multipliers[at], static_cast<std::int32_t>(by.shifts[at]), 0};
    const std::int64_t step = std::int64_t{1} << (scale.shift < 54 ? scale.shift : 54);
    scale.offset = step / 2 + step * by.out_zero;
    scale.shrinks = scale.shift < 54 && scale.multiplier > 0 && scale.multiplier <= step / 4;
    if (scale.multiplier > 0 && scale.shift < 54) {
        const std::int64_t low = -scale.offset / scale.multiplier - 1;
        const std::int64_t high = (256 * step - scale.offset) / scale.multiplier + 1;
        if (low > kLeast) scale.low = static_cast<std::int32_t>(low);
        if (high < kMost) scale.high = static_cast<std::int32_t>(high);
    }
    return scale;
}

// Any multiplier and shift, one value at a time.
NYXE_INLINE std::uint8_t scale_exactly(const ByteSweep& sweep, const Scale& by, std::int32_t sum) {
    const std::uint64_t half = by.shift > 0 ? std::uint64_t{1} << (by.shift - 1) : 0;
    const auto product = static_cast<std::uint64_t>(std::int64_t{sum} * by.multiplier) + half;
    const std::int64_t value = (static_cast<std::int64_t>(product) >> by.shift) + sweep.out_scale.out_zero;
    return static_cast<std::uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value);
}

// Up to 16 bytes, without a loop: two pieces that may overlap.
NYXE_INLINE void copy_few(const std::uint8_t* from, int count, std::uint8_t* to) {
    const auto ends = [&](auto size) {
        std::memcpy(to, from, size);
        std::memcpy(to + count - size, from + count - size, size);
    };
    if (count >= 8) return ends(std::integral_constant<std::size_t, 8>{});
    if (count >= 4) return ends(std::integral_constant<std::size_t, 4>{});
    if (count >= 2) return ends(std::integral_constant<std::size_t, 2>{});
    if (count == 1) *to = *from;
}

// One row of sums to bytes; sixteen more of each must be readable. `windows` are the sums of the input alone, or null.
void requantise(const ByteSweep& sweep, const Scale& by, int weight_zero, const std::int32_t* sums,
                const std::int32_t* windows, int count, int step, std::uint8_t* to) {
    constexpr int kVectors = 16 / kLanes;
    const Ints low = all(by.low), high = all(by.high), factor = all(128 - weight_zero);
    const bool exactly = by.multiplier <= 0 || by.shift >= 54;
    const auto scaled = [&](int at, std::uint8_t* bytes) {
        Ints values[kVectors];
        for (int v = 0; v < kVectors; ++v) {
            values[v] = load(sums + at + v * kLanes);
            if (windows != nullptr) values[v] = add_multiple(values[v], factor, load(windows + at + v * kLanes));
        }
        if (exactly) {
            alignas(64) std::int32_t single[16];
            for (int v = 0; v < kVectors; ++v) store(single + v * kLanes, values[v]);
            for (int i = 0; i < 16; ++i) bytes[i] = scale_exactly(sweep, by, single[i]);
            return;
        }
        for (int v = 0; v < kVectors; ++v) {
            values[v] = scale(by.shrinks ? values[v] : clamp(values[v], low, high), by);
        }
        store_bytes(values, bytes);
    };
    if (step == 1 && count >= 16) {
        for (int at = 0; at < count - 16; at += 16) scaled(at, to + at);
        return scaled(count - 16, to + count - 16);
    }
    alignas(16) std::uint8_t bytes[16];
    for (int at = 0; at < count; at += 16) {
        const int left = least(16, count - at);
        scaled(at, bytes);
        if (step == 1) {
            copy_few(bytes, left, to + at);
        } else {
            for (int i = 0; i < left; ++i) to[(at + i) * step] = bytes[i];
        }
    }
}

// All positions of a strip for some neighbouring channels.
void sweep_strip(const ByteSweep& sweep, const StripPlan& plan, const std::int32_t* strip, const Runs& runs,
                 Tile<ByteWork>& tile, int channel, int channels, const std::int32_t* windows, std::uint8_t* out) {
    alignas(64) std::int32_t sums[kAccumulators * kLanes + 16];
    Scale scales[kMostChannels];
    int zeros[kMostChannels];
    for (int c = 0; c < channels; ++c) {
        scales[c] = scale_of(sweep, own_channel(sweep, channel + c));
        zeros[c] = weight_zero(sweep, own_channel(sweep, channel + c));
    }
    for (int r = 0; r < runs.count; ++r) {
        for (int at = 0; at < runs.length;) {
            const int vectors = next_vectors(channels, runs.length - at);
            const int position = r * plan.pitch + at, length = least(vectors * kLanes, runs.length - at);
            tile.in = strip + position;
            tile.out = sums;
            tile.out_step = vectors * kLanes;
            sum_tile(tile, channels, vectors);
            const auto write = [&](int c, int first, int count, int step, std::uint8_t* to) {
                requantise(sweep, scales[c], zeros[c], sums + c * tile.out_step + first,
                           windows != nullptr ? windows + position + first : nullptr, count, step, to);
            };
            at += vectors * kLanes;
            if (runs.whole && runs.count == 1) { // rows follow each other here and there
                for (int c = 0; c < channels; ++c) write(c, 0, length, 1, out + c * sweep.out_channel_step + position);
                continue;
            }
            each_piece(plan, sweep.out_width, position, length, [&](int row, int column, int first, int count) {
                std::uint8_t* to = out + row * sweep.out_row_step + column * sweep.out_column_step;
                if (sweep.pair_weight == 0) {
                    for (int c = 0; c < channels; ++c, to += sweep.out_channel_step) {
                        write(c, first, count, sweep.out_column_step, to);
                    }
                    return;
                }
                for (int c = 0; c < channels; c += 2, to += sweep.out_channel_step) {
                    std::uint8_t pairs[2][kMostVectors * kLanes + 16];
                    write(c, first, count, 1, pairs[0]);
                    write(c + 1, first, count, 1, pairs[1]);
                    for (int i = 0; i < count; ++i) {
                        to[2 * i] = pairs[0][i];
                        to[2 * i + 1] = pairs[1][i];
                    }
                }
            });
        }
    }
}

// The sum of the input under each window.
void sum_windows(const std::int32_t* strip, int length, const ByteWeights& packed, int channels, int values,
                 Tile<ByteWork> tile, std::int32_t* to) {
    tile.weights[0] = packed.units + channels * packed.kernel;
    tile.start[0] = kSignedInput ? 128 * values : 0;
    for (int at = 0; at < length; at += kMostVectors * kLanes) {
        tile.in = strip + at;
        tile.out = to + at;
        sum_tile(tile, 1, kMostVectors);
    }
}

void sweep_bytes(const ByteSweep& sweep, const StripPlan& plan, std::byte* scratch) {
    auto* taps = reinterpret_cast<TapOffset*>(scratch + plan.offsets);
    auto* lines = reinterpret_cast<std::uint8_t*>(scratch + plan.lines);
    auto* strip = reinterpret_cast<std::int32_t*>(scratch + plan.strip);
    auto* windows = reinterpret_cast<std::int32_t*>(scratch + plan.sums);
    ByteWeights packed{reinterpret_cast<std::int32_t*>(scratch + plan.weights),
                       reinterpret_cast<std::int32_t*>(scratch + plan.starts), 0, false};
    pack_weights(sweep, plan, packed);
    list_taps(sweep, plan, 0, taps);

    Tile<ByteWork> tile{};
    tile.plane_size = plan.plane_size;
    tile.planes = plan.planes;
    tile.taps = taps;
    tile.tap_count = plan.taps;
    tile.weight_plane = plan.taps;
    const int values = sweep.channels * sweep.slices * sweep.taps.rows * sweep.taps.columns;
    for (int group = 0; group < sweep.groups; ++group) {
        const std::uint8_t* in = sweep.in + std::ptrdiff_t{group} * sweep.channels * sweep.channel_step;
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            fill_strip(sweep, plan, in, group + 1 < sweep.groups, y, rows, lines, strip);
            const Runs runs = plan_runs(sweep, plan, rows);
            if (packed.window_sums) {
                sum_windows(strip, (rows - 1) * plan.pitch + sweep.out_width, packed, sweep.groups * sweep.out_channels,
                            values, tile, windows);
            }
            for (int c = 0; c < sweep.out_channels;) {
                const int channel = group * sweep.out_channels + c, channels = channels_for(sweep.out_channels - c);
                for (int i = 0; i < channels; ++i) {
                    tile.weights[i] = packed.units + (channel + i) * packed.kernel;
                    tile.start[i] = packed.starts[channel + i];
                }
                sweep_strip(sweep, plan, strip, runs, tile, channel, channels, packed.window_sums ? windows : nullptr,
                            sweep.out + own_channel(sweep, channel) * sweep.out_channel_step + y * sweep.out_row_step);
                c += channels;
            }
        }
    }
}

} // namespace nyxe::NYXE_VECTORS
