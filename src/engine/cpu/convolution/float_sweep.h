#pragma once

#include "engine/cpu/convolution/row_sums.h"

namespace nyxe::NYXE_VECTORS {

void sweep_floats(const FloatSweep& sweep, const StripPlan& plan, std::byte* scratch) {
    auto* taps = reinterpret_cast<TapOffset*>(scratch + plan.offsets);
    auto* strip = reinterpret_cast<float*>(scratch + plan.strip);
    Tile<FloatWork> tile{};
    tile.planes = plan.planes;
    tile.taps = taps;
    tile.tap_count = plan.taps;
    int listed = 0;
    const SweepRows by_rows = find_rows(sweep);
    for (int group = 0; group < sweep.groups; ++group) {
        const float* in = sweep.in + std::ptrdiff_t{group} * sweep.channels * sweep.channel_step;
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            FloatStrip work{sweep, plan, strip, plan_runs(sweep, plan, rows), sweep.activation, nullptr};
            // Single taps read each value once for all channels, so that a copy would not pay.
            const bool in_place = plan.taps == 1 && is_dense(sweep, plan) && work.runs.whole && by_rows == nullptr &&
                                  work.runs.length >= kMostVectors * kLanes;
            tile.plane_size = in_place ? sweep.channel_step : plan.plane_size;
            if (in_place) {
                work.strip = in + y * sweep.row_step;
            } else {
                fill_strip(sweep, plan, in, y, rows, strip);
            }
            if (by_rows != nullptr) {
                if (sweep.activation.slopes != nullptr) work.activation.slopes += group;
                work.out = sweep.out + group * sweep.out_channel_step + y * sweep.out_row_step;
                by_rows(work, rows, weight_row(sweep.weights, group), sweep.bias != nullptr ? sweep.bias[group] : 0.0F);
                continue;
            }
            for (int c = 0; c < sweep.out_channels;) {
                const int channel = group * sweep.out_channels + c, step = weight_step(sweep.weights, channel);
                const int left =
                    step == 4 ? least(sweep.out_channels - c, sweep.weights.grouped - channel) : sweep.out_channels - c;
                const int channels = channels_for(left);
                if (listed != step) list_taps(sweep, plan, listed = step, taps);
                tile.weight_plane = std::ptrdiff_t{sweep.kernel_size} * step;
                for (int i = 0; i < channels; ++i) {
                    tile.weights[i] = weight_row(sweep.weights, channel + i);
                    tile.start[i] = sweep.bias != nullptr ? sweep.bias[channel + i] : 0.0F;
                }
                tile.activation = sweep.activation;
                if (sweep.activation.slopes != nullptr) tile.activation.slopes += channel;
                work.out = sweep.out + channel * sweep.out_channel_step + y * sweep.out_row_step;
                sweep_strip(work, tile, channels);
                c += channels;
            }
        }
    }
}

} // namespace nyxe::NYXE_VECTORS
