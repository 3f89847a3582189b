/*
 * Runs a float convolution over all groups and output channels. Where find_rows offers a way by
 * rows, sweep_channels does the whole job; otherwise the output is cut into strips of at most
 * plan.rows rows. A strip's input is read in place or gathered once by fill_strip, and then all
 * tiles of the group's output channels read it through sweep_strip. Tap offsets and gathered
 * strips lie in the scratch memory, at the places the plan gives.
 */
#pragma once

#include "engine/cpu/convolution/row_sums.h"

namespace nyxe::engine::NYXE_VECTORS {

void sweep_floats(const FloatSweep& sweep, const StripPlan& plan, std::byte* scratch) {
    auto* taps = reinterpret_cast<TapOffset*>(scratch + plan.offsets);
    auto* strip = reinterpret_cast<float*>(scratch + plan.strip);
    if (const SweepRows by_rows = find_rows(sweep); by_rows != nullptr) return sweep_channels(sweep, by_rows);
    Tile<FloatWork> tile{};
    tile.planes = plan.planes;
    tile.taps = taps;
    tile.tap_count = plan.taps;
    int listed = 0;
    for (int group = 0; group < sweep.groups; ++group) {
        const float* in = sweep.in + std::ptrdiff_t{group} * sweep.channels * sweep.channel_step;
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            FloatStrip work{sweep, plan, strip, plan_runs(sweep, plan, rows), sweep.activation, nullptr};
            // Single taps read each value once for all channels, so that a copy would not pay.
            const bool in_place =
                plan.taps == 1 && is_dense(sweep, plan) && work.runs.whole && work.runs.length >= kMostVectors * kLanes;
            // The distance between input channels follows the source: the tensor's own step in
            // place, the plan's for a gathered strip.
            tile.plane_size = in_place ? sweep.channel_step : plan.plane_size;
            if (in_place) {
                work.strip = in + y * sweep.row_step;
            } else {
                fill_strip(sweep, plan, in, y, rows, strip);
            }
            for (int c = 0; c < sweep.out_channels;) {
                const int channel = group * sweep.out_channels + c, own = own_channel(sweep, channel),
                          step = weight_step(sweep.weights, own);
                // A tile has one weight step for all its channels, so with step 4 it must not run
                // past the grouped ones: at channel 6 of 8 grouped, at most 2 are left.
                const int left =
                    step == 4 ? least(sweep.out_channels - c, sweep.weights.grouped - channel) : sweep.out_channels - c;
                const int channels = channels_for(left);
                // The offsets depend on the weight step, so they are listed again only when it
                // changes, not for each strip.
                if (listed != step) list_taps(sweep, plan, listed = step, taps);
                tile.weight_plane = sweep.weights.kernel_step != 0 ? sweep.weights.kernel_step
                                                                   : std::ptrdiff_t{sweep.kernel_size} * step;
                for (int i = 0; i < channels; ++i) {
                    const int one = own_channel(sweep, channel + i);
                    tile.weights[i] = weight_row(sweep.weights, one) + own_weight(sweep, channel + i) * step;
                    tile.start[i] = sweep.bias != nullptr ? sweep.bias[one] : 0.0F;
                }
                // Copied afresh for each tile because the slopes are moved next; otherwise the
                // shifts would add up.
                tile.activation = sweep.activation;
                if (sweep.activation.slopes != nullptr) tile.activation.slopes += own;
                work.out = sweep.out + own * sweep.out_channel_step + y * sweep.out_row_step;
                sweep_strip(work, tile, channels);
                c += channels;
            }
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
