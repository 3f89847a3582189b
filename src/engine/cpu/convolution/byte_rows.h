// Windows over a single channel of bytes, several output rows at once like those of floats. Input rows stand with their
// borders in a buffer.
#pragma once

#include "engine/cpu/convolution/byte_strip.h"
#include "engine/cpu/convolution/byte_weights.h"
#include "engine/cpu/convolution/requantise.h"
#include "engine/cpu/convolution/row_sums.h"

namespace nyxe::engine::NYXE_VECTORS {

// Four lanes take four vectors, eight take two and sixteen take one.
inline constexpr int kByteVectors = 16 / kLanes; // whose sums become sixteen bytes

struct ByteRowWork {
    const ByteSweep& sweep;
    const ByteWeights& packed;
    std::ptrdiff_t line; // from one input row to the next
    int units;           // of a window's row
    std::int32_t values; // of a window
};

// Each input row is loaded once and added to all the output rows whose windows hold it. With four
// rows, height 3 and stride 1 that is 6 rows of input instead of 12. Sums are added to, so the
// caller sets their start values.
template <int Height, int Stride>
NYXE_INLINE void add_windows(const ByteRowWork& work, const std::uint8_t* in, const std::int32_t* weights, Ints* sums) {
    for (int u = 0; u < work.units; ++u, in += kUnitBytes) {
        Ints factors[Height];
        // One unit of weights goes to all lanes, since the lanes are neighbouring columns under
        // the same tap.
        repeat<Height>(NYXE_STEP(i) { factors[i] = held(all(weights[i * work.units + u])); });
        repeat<(kRowsTogether - 1) * Stride + Height>(NYXE_STEP(y) {
            Ints values[kByteVectors];
            repeat<kByteVectors>(
                NYXE_STEP(v) { values[v] = held(neighbours<Stride>(in + y * work.line + v * kLanes * Stride)); });
            repeat<kRowsTogether>(NYXE_STEP(r) {
                const int tap = y - r * Stride;
                // With height 3 and stride 2, input row 4 is tap 2 of output row 1 and tap 0 of
                // output row 2; output rows 0 and 3 get taps 4 and -2 and are passed over.
                if (tap < 0 || tap >= Height) return;
                repeat<kByteVectors>(NYXE_STEP(v) {
                    Ints& sum = sums[r * kByteVectors + v];
                    sum = add_product(sum, values[v], factors[tap]);
                });
            });
        });
    }
}

// Sixteen columns of four rows.
template <int Height, int Stride>
void sum_bytes(const ByteRowWork& work, int channel, const Scale& by, const std::uint8_t* in, std::uint8_t* out,
               std::ptrdiff_t out_step) {
    const Scale scale = by; // which no written byte changes
    constexpr int kCount = kRowsTogether * kByteVectors;
    const ByteWeights& packed = work.packed;
    Ints sums[kCount];
    repeat<kCount>(NYXE_STEP(i) { sums[i] = all(packed.starts[channel]); });
    add_windows<Height, Stride>(work, in, packed.units + channel * packed.kernel, sums);
    if (packed.window_sums) {
        Ints windows[kCount];
        // Signed input is stored less 128, so nine bytes of 130 add up to 18, and 128 * 9 brings
        // back 1170.
        repeat<kCount>(NYXE_STEP(i) { windows[i] = all(kSignedInput ? 128 * work.values : 0); });
        add_windows<Height, Stride>(work, in, packed.units + work.sweep.groups * packed.kernel, windows);
        // Adding a multiple of the window's sum has the effect of raising each weight by that
        // factor: a weight zero of 120 adds 8 to each, one of 128 adds nothing.
        const Ints factor = all(128 - weight_zero(work.sweep, channel));
        repeat<kCount>(NYXE_STEP(i) { sums[i] = add_multiple(sums[i], factor, windows[i]); });
    }
    repeat<kRowsTogether>(
        NYXE_STEP(r) { store_scaled(work.sweep, scale, sums + r * kByteVectors, out + r * out_step); });
}

// Some rows of one channel.
template <int Height, int Stride>
void sweep_byte_rows(const ByteRowWork& work, int channel, const std::uint8_t* in, int rows, std::uint8_t* out) {
    const int width = work.sweep.out_width;
    const std::ptrdiff_t out_step = work.sweep.out_row_step;
    const Scale scale = scale_of(work.sweep, channel);
    for (; rows > 0; rows -= kRowsTogether) {
        for (int x = 0; x < width; x += 16) {
            // The last sixteen columns are moved back to end at the width: for 20 columns the
            // second turn begins at 4, and columns 4 to 15 are written twice with the same bytes.
            const int begin = width >= 16 ? least(x, width - 16) : x;
            if (rows >= kRowsTogether && width >= 16) {
                sum_bytes<Height, Stride>(work, channel, scale, in + begin * Stride, out + begin, out_step);
                continue;
            }
            // Sums are made for a full group of rows and sixteen columns even when fewer are left,
            // so the input must be readable that far. Only what belongs to the output is copied.
            std::uint8_t buffer[kRowsTogether * 16];
            sum_bytes<Height, Stride>(work, channel, scale, in + begin * Stride, buffer, 16);
            for (int r = 0; r < least(rows, kRowsTogether); ++r) {
                copy_few(buffer + 16 * r, least(16, width - begin), out + r * out_step + begin);
            }
        }
        in += kRowsTogether * Stride * work.line;
        out += kRowsTogether * out_step;
    }
}

using SweepByteRows = void (*)(const ByteRowWork&, int, const std::uint8_t*, int, std::uint8_t*);

// Null when the window is none of these.
SweepByteRows find_byte_rows(const Sweep& sweep) {
    // The tens are the window's height and the ones its stride: 52 is five rows at a stride of
    // two.
    switch (row_window(sweep)) {
    case 31: return sweep_byte_rows<3, 1>;
    case 32: return sweep_byte_rows<3, 2>;
    case 51: return sweep_byte_rows<5, 1>;
    case 52: return sweep_byte_rows<5, 2>;
    case 71: return sweep_byte_rows<7, 1>;
    case 72: return sweep_byte_rows<7, 2>;
    default: return nullptr;
    }
}

// All channels of a depthwise layer.
void sweep_byte_channels(const ByteSweep& sweep, const StripPlan& plan, const ByteWeights& packed,
                         SweepByteRows sweep_rows, std::uint8_t* buffer) {
    const TapGrid& taps = sweep.taps;
    const ByteRowWork work{sweep, packed, plan.line, plan.tap_columns, taps.rows * taps.columns};
    for (int c = 0; c < sweep.groups; ++c) {
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            // Five rows at a stride of 2 under three taps need 4 * 2 + 3 = 11 lines.
            const ByteLines lines{buffer, plan.line, (rows - 1) * sweep.stride_y + taps.rows};
            copy_lines(sweep, sweep.in + c * sweep.channel_step, 0, y * sweep.stride_y - sweep.top, lines, buffer);
            sweep_rows(work, c, buffer, rows, sweep.out + c * sweep.out_channel_step + y * sweep.out_row_step);
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
