/*
 * Plans how a sweep uses its scratch memory and passes the work to the code built for the
 * processor at hand. The scratch functions and run each derive the plan anew from the sweep, so
 * the sweep must stay the same between sizing the memory and running. The plans count largely in
 * int, which is why countable has to hold before one is made. Whether a sweep is transformed is
 * read from its own flag; transforms_bytes merely tells if that is possible and worthwhile for
 * bytes.
 */
#include "engine/cpu/convolution/sweep.h"

#include <algorithm>

#include "engine/cpu/convolution/processor.h"
#include "engine/cpu/convolution/strip.h"

namespace nyxe::engine {
namespace {

// What stays in a second-level cache, beside the weights.
constexpr std::ptrdiff_t kStripBytes = 192 * 1024;
// The same for a single plane, whose strip a first-level cache holds beside input and output.
constexpr std::ptrdiff_t kPlaneBytes = 12 * 1024;
// Room for vectors that begin inside of the strip.
constexpr std::ptrdiff_t kSlack = 16 * 8 * 4;

// Up to the next multiple of 64: 65 becomes 128, while 0 and 64 stay.
std::ptrdiff_t aligned(std::ptrdiff_t bytes) { return (bytes + 63) & ~std::ptrdiff_t{63}; }

const SweepCode& code() {
    // Chosen at the first call and then kept, so thresholds, units and kernels come from the same
    // table.
    static const SweepCode& chosen = newer_processor() ? kNewerSweepCode : kBaseSweepCode;
    return chosen;
}

} // namespace

StripPlan plan_strip(const Sweep& sweep, int unit) {
    const TapGrid& taps = sweep.taps;
    const int planes = sweep.channels * sweep.slices;
    StripPlan plan{};
    plan.unit = unit;
    // With a single plane there are no neighbouring channels to fill a unit, so neighbouring taps
    // do: 7 tap columns in units of 4 become 2.
    plan.units_of_taps = unit > 1 && planes == 1;
    plan.planes = plan.units_of_taps ? 1 : (planes + unit - 1) / unit;
    plan.tap_columns = plan.units_of_taps ? (taps.columns + unit - 1) / unit : taps.columns;
    plan.taps = taps.rows * plan.tap_columns;

    const int tap_step = plan.units_of_taps ? unit * taps.column_step : taps.column_step;
    const int reach_y = (taps.rows - 1) * taps.row_step + 1, reach_x = (plan.tap_columns - 1) * tap_step + 1;
    // A stride wider than the window skips input that no tap visits, so there are no more phases
    // than the window reaches over.
    plan.phases_y = std::min(sweep.stride_y, reach_y);
    plan.phases_x = std::min(sweep.stride_x, reach_x);
    // Places in one phase: 10 outputs with stride 2 and a reach of 3 need 10 + 2 / 2 = 11.
    plan.pitch = sweep.out_width + (reach_x - 1) / sweep.stride_x;
    // Rounds to a multiple of 16 and leaves at least 16 places spare: 12 and 16 both become 32, 17
    // becomes 48.
    if (unit == 1 && planes == 1) plan.pitch = (plan.pitch + 31) / 16 * 16; // for rows that begin where vectors do
    plan.line = (plan.pitch - 1) * sweep.stride_x + plan.phases_x;
    if (plan.units_of_taps) plan.line += (unit - 1) * taps.column_step;

    const int more_rows = (reach_y - 1) / sweep.stride_y;
    const std::ptrdiff_t row = std::ptrdiff_t{plan.phases_y} * plan.phases_x * plan.pitch;
    // How many output rows keep the strip within its cache budget, less the extra rows that the
    // windows reach into. This can be negative for wide inputs; the clamp then gives four.
    const std::ptrdiff_t fitting =
        (planes == 1 ? kPlaneBytes : kStripBytes) / std::max<std::ptrdiff_t>(4 * row * plan.planes, 1) - more_rows;
    // Windows over one channel are summed for four rows at a time.
    plan.rows = static_cast<int>(std::clamp<std::ptrdiff_t>(fitting, 4, std::max(sweep.out_height, 4)));
    // Whole groups of four, even beyond the output: a height of 6 can give 8 rows.
    plan.rows = (plan.rows + 3) / 4 * 4;
    plan.plane_rows = plan.rows + more_rows;
    plan.plane_size = row * plan.plane_rows;

    plan.offsets = 0;
    plan.lines = aligned(plan.taps * std::ptrdiff_t{8});
    // Floats need no lines, so their section holds slack alone.
    const std::ptrdiff_t lines = unit == 1 ? 0 : (plan.plane_rows - 1) * std::ptrdiff_t{sweep.stride_y} + plan.phases_y;
    plan.strip = plan.lines + aligned(lines * plan.line * (plan.units_of_taps ? 1 : unit) + kSlack);
    plan.weights = plan.strip + aligned(plan.plane_size * plan.planes * 4 + kSlack);
    // For floats the strip is the last section, and the four offsets coincide.
    plan.starts = plan.sums = plan.end = plan.weights;
    if (unit > 1) {
        const std::ptrdiff_t kernel = std::ptrdiff_t{plan.planes} * plan.taps;
        const std::ptrdiff_t kernels = std::ptrdiff_t{sweep.groups} * sweep.out_channels;
        plan.starts = plan.weights + aligned((kernels + 1) * kernel * 4);
        plan.sums = plan.starts + aligned(kernels * 4);
        plan.end = plan.sums + aligned((plan.rows + more_rows) * std::ptrdiff_t{plan.pitch} * 4 + kSlack);
    }
    return plan;
}

int border_index(int index, int size, Border border) {
    if (index >= 0 && index < size) return index;
    if (border == Border::kConstant) return -1;
    if (border == Border::kReplicate) return std::clamp(index, 0, size - 1);
    // Mirrored at the edge, which kSymmetric repeats; a wide border goes back and forth.
    if (size == 1) return 0;
    // The pattern repeats after this many places. With size 4 and index -1, reflection has period
    // 6, place 5 and result 1; the symmetric border has period 8, place 7 and result 0. Size 1 was
    // handled before, as its reflected period would be zero.
    const int period = border == Border::kReflect ? 2 * size - 2 : 2 * size;
    // The remainder of a negative index is negative in C++, so the period is added and the
    // remainder taken again.
    const int place = (index % period + period) % period;
    return place < size ? place : (border == Border::kReflect ? period : period - 1) - place;
}

TransformPlan plan_transform(const Sweep& sweep, int unit) {
    TransformPlan plan{};
    plan.slices = sweep.slices == 1 ? 1 : 4;
    plan.positions = 16 * plan.slices;
    plan.tiles = sweep;
    plan.tiles.slices = 1;
    // A tile is 2 by 2 outputs and reads 4 by 4 inputs, so tiles advance by 2 and an odd width of
    // 5 takes 3 of them.
    plan.tiles.stride_y = plan.tiles.stride_x = 2;
    plan.tiles.taps = kernel_taps(4, 4);
    plan.tiles.out_height = (sweep.out_height + 1) / 2;
    plan.tiles.out_width = (sweep.out_width + 1) / 2;
    Sweep all = plan.tiles;
    // The strip is planned for all slices together, so that the cache budget counts them all.
    // Channels are rounded to whole units first, which makes the division below exact: 5 channels
    // in units of 2 over 4 slices are 24 channels, 12 planes, 3 per slice.
    all.channels = (sweep.channels + unit - 1) / unit * unit * plan.slices;
    plan.strip = plan_strip(all, unit);
    plan.strip.planes /= plan.slices;
    plan.inputs = unit > 1 || plan.slices > 1 ? plan.strip.planes : (sweep.channels + 3) / 4 * 4;
    plan.outputs = (sweep.out_channels + 3) / 4 * 4;
    const std::ptrdiff_t bytes = std::ptrdiff_t{4} * plan.positions * TransformPlan::kTiles; // of each tile's values
    plan.values = aligned(plan.strip.weights + TransformPlan::kTiles * 4); // its weights stand elsewhere
    plan.products = plan.values + bytes * plan.strip.planes;
    plan.rows = plan.products + bytes * 8;
    plan.end = plan.rows + aligned(TransformPlan::kTiles * 4 * 4 + kSlack);
    return plan;
}

bool countable(const Sweep& sweep) {
    constexpr std::int64_t kMost = 1 << 24;
    const TapGrid& taps = sweep.taps;
    // In 64 bits, so that the test itself cannot overflow on large parameters.
    const std::int64_t reach_y = (std::int64_t{taps.rows} - 1) * taps.row_step + 1;
    const std::int64_t reach_x = (std::int64_t{taps.columns} - 1) * taps.column_step + 1;
    const auto fits = [](std::int64_t count) { return count >= 0 && count <= kMost; };
    if (!fits(sweep.height) || !fits(sweep.width) || !fits(sweep.out_height) || !fits(sweep.out_width) ||
        !fits(reach_y) || !fits(reach_x) || !fits(sweep.top) || !fits(sweep.left) || !fits(sweep.stride_y) ||
        !fits(sweep.stride_x) || sweep.stride_y == 0 || sweep.stride_x == 0 || taps.rows == 0 || taps.columns == 0)
        return false;
    // Pads behind the input count here only.
    const std::int64_t last_y = std::int64_t{sweep.out_height} * sweep.stride_y,
                       last_x = std::int64_t{sweep.out_width} * sweep.stride_x;
    if (last_y > 4 * kMost || last_x > 4 * kMost) return false;
    const std::int64_t pitch = sweep.out_width + reach_x, rows = 4 + reach_y;
    const std::int64_t planes = std::int64_t{sweep.channels} * sweep.slices,
                       outputs = std::int64_t{sweep.groups} * sweep.out_channels;
    if (!fits(planes) || !fits(outputs) || pitch * rows >= kMost * 4 || !fits(std::int64_t{taps.rows} * taps.columns))
        return false;
    constexpr std::int64_t kMostWeights = std::int64_t{1} << 32; // that a model can hold
    const std::int64_t kernel = planes * sweep.kernel_size;
    // The kernel is tested alone first: at most 2^32, times at most 2^24 outputs, still fits 64
    // bits.
    return kernel <= kMostWeights && kernel * outputs <= kMostWeights;
}

std::size_t float_scratch(const Sweep& sweep) {
    return static_cast<std::size_t>(sweep.transformed ? plan_transform(sweep, 1).end : plan_strip(sweep, 1).end);
}

std::size_t byte_scratch(const Sweep& sweep) {
    // The largest of the plans for units of 2 and 4, so that the size does not depend on the
    // chosen code.
    const std::ptrdiff_t transformed = sweep.transformed ? plan_transform(sweep, 2).end : 0;
    return static_cast<std::size_t>(std::max({plan_strip(sweep, 2).end, plan_strip(sweep, 4).end, transformed}));
}

bool transforms_bytes(const Sweep& sweep) {
    const bool flat = sweep.slices == 1;
    // What comes of the products is the sum times two for each axis.
    const std::int64_t largest = std::int64_t{255} * 255 * sweep.channels * sweep.slices * sweep.kernel_size;
    return std::min(sweep.channels, sweep.out_channels) >= (flat ? code().transform_flat : code().transform_deep) &&
           largest * (flat ? 4 : 8) <= INT32_MAX;
}

void run(const FloatSweep& sweep, std::byte* scratch) {
    if (sweep.transformed) return code().transformed_floats(sweep, plan_transform(sweep, 1), scratch);
    code().floats(sweep, plan_strip(sweep, 1), scratch);
}

void run(const ByteSweep& sweep, std::byte* scratch) {
    // The unit of 2 has to match the one in byte_scratch, or the plan could outgrow the memory.
    if (sweep.transformed) return code().transformed_bytes(sweep, plan_transform(sweep, 2), scratch);
    code().bytes(sweep, plan_strip(sweep, code().byte_unit), scratch);
}

void run(const FloatProduct& product) { code().float_product(product); }
void run(const ByteProduct& product) { code().byte_product(product); }

} // namespace nyxe::engine
