// Every way to run a sweep, against plain loops in double precision or whole numbers, with buffers of the exact size.
#include "engine/cpu/convolution/sweep.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "engine/cpu/convolution/processor.h"
#include "engine/cpu/convolution/strip.h"
#include "engine/cpu/convolution/weight_orders.h"
#include "engine/writer/weight_packing.h"

namespace nyxe::engine {
namespace {

// Filled by position in the tables below, so the order of the fields is part of their meaning: a
// field put in the middle shifts the values of each row that reaches past it. Rows may stop early
// and take the defaults, which are a stride and dilation of one and no padding.
struct Shape {
    int groups, channels, out_channels; // of a group
    int height, width;
    int kernel_height, kernel_width;
    int stride_y = 1, stride_x = 1, dilation_y = 1, dilation_x = 1;
    int top = 0, left = 0, bottom = 0, right = 0;
    Border border = Border::kConstant;
    // The missing slice is one whose input is absent: it reads as the border value whatever the
    // border is, while its weights still count. At -1 it matches no slice.
    int slices = 1, missing_slice = -1;
    // Distance between neighbouring outputs in a row. At 2 the sweep fills every other column and
    // has to leave the gaps alone.
    int column_step = 1;
};

// Must stay in the namespace of Shape, where argument-dependent lookup finds it for
// testing::Message. It leaves out the border, the missing slice and the column step, so a failure
// in a row that sets these has to be matched to the table by its other numbers.
std::ostream& operator<<(std::ostream& out, const Shape& s) {
    return out << s.groups << " x " << s.channels << " to " << s.out_channels << ", " << s.height << " x " << s.width
               << ", kernel " << s.kernel_height << " x " << s.kernel_width << ", stride " << s.stride_y << " "
               << s.stride_x << ", dilation " << s.dilation_y << " " << s.dilation_x << ", pads " << s.top << " "
               << s.left << " " << s.bottom << " " << s.right << ", slices " << s.slices;
}

// The first row reads as 1 group of 3 channels to 5, an input of 7 x 9, a kernel of 3 x 3, strides
// and dilations of 1 and a pad of 1 on each side. Rows with one channel to a group take the path
// whose order of sums is not checked. Pads of rows that mirror must stay below the size of the
// input, as mapped() folds an index back just once.
const Shape kShapes[] = {
    {1, 3, 5, 7, 9, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {1, 1, 1, 1, 1, 1, 1},
    {1, 17, 9, 11, 13, 1, 1},
    {1, 5, 23, 3, 200, 1, 1},
    {1, 4, 16, 20, 131, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {1, 6, 8, 40, 64, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {1, 64, 12, 33, 50, 3, 3, 1, 1, 1, 1, 0, 2, 3, 1},
    {1, 7, 3, 21, 35, 3, 3, 2, 2, 1, 1, 1, 1, 1, 1},
    {1, 3, 16, 18, 161, 5, 5, 2, 2, 1, 1, 2, 2, 2, 2},
    {1, 2, 7, 25, 31, 5, 5, 3, 3, 1, 1, 0, 1, 0, 1},
    {1, 5, 4, 19, 45, 3, 3, 1, 1, 4, 2, 4, 2, 4, 2},
    {1, 2, 2, 37, 41, 3, 3, 1, 1, 16, 16, 16, 16, 16, 16},
    {1, 3, 6, 16, 24, 4, 4, 4, 4},
    {1, 2, 3, 9, 47, 7, 1, 1, 2, 1, 1, 3, 0, 3, 0},
    {1, 2, 3, 9, 47, 1, 7, 2, 1, 1, 1, 0, 3, 0, 3},
    {1, 3, 4, 12, 17, 9, 9, 1, 1, 1, 1, 4, 4, 4, 4},
    {3, 5, 6, 10, 15, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {4, 2, 3, 13, 22, 2, 2, 2, 1},
    {7, 1, 1, 15, 21, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {5, 1, 1, 42, 80, 3, 3, 2, 2, 1, 1, 1, 1, 1, 1},
    {5, 1, 1, 23, 19, 5, 5, 1, 1, 1, 1, 2, 2, 2, 2},
    {3, 1, 1, 30, 33, 5, 5, 2, 2, 1, 1, 2, 2, 2, 2},
    {3, 1, 1, 30, 70, 7, 7, 1, 1, 1, 1, 3, 3, 3, 3},
    {2, 1, 1, 30, 33, 7, 7, 2, 2, 1, 1, 3, 3, 3, 3},
    {2, 1, 1, 30, 33, 7, 6, 1, 1, 1, 1, 3, 3, 3, 2},
    {4, 1, 1, 20, 33, 3, 3, 1, 1, 2, 2, 2, 2, 2, 2},
    {6, 1, 1, 9, 30, 2, 2},
    {4, 1, 3, 8, 18, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {1, 3, 5, 8, 20, 3, 3, 1, 1, 1, 1, 2, 2, 2, 2, Border::kReflect},
    {1, 3, 5, 8, 20, 3, 5, 2, 2, 1, 1, 2, 3, 1, 2, Border::kSymmetric},
    {2, 3, 5, 8, 20, 3, 3, 1, 1, 1, 1, 3, 3, 3, 3, Border::kReplicate},
    {1, 3, 5, 8, 20, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, Border::kConstant, 3, 1},
    {1, 2, 6, 8, 20, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, Border::kConstant, 1, -1, 2},
    {1, 130, 9, 5, 700, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
};

// Where a position outside the input takes its value from, along one axis. The result -1 means the
// border value and comes from a constant border alone; the other borders give an index inside the
// input.
int mapped(int index, int size, Border border) {
    if (index >= 0 && index < size) return index;
    switch (border) {
    case Border::kConstant: return -1;
    case Border::kReplicate: return index < 0 ? 0 : size - 1;
    // Mirrors about the edge value without repeating it: with a size of 8, -1 becomes 1 and 8
    // becomes 6.
    case Border::kReflect: return index < 0 ? -index : 2 * size - 2 - index;
    // Mirrors with the edge value repeated: with a size of 8, -1 becomes 0 and 8 becomes 7.
    default: return index < 0 ? -index - 1 : 2 * size - 1 - index;
    }
}

// Three slices with slice 1 missing give 0, -1, 2. A sweep keeps a bare pointer into this vector,
// so the caller has to hold it until the sweep has run.
std::vector<int> slices_of(const Shape& s) {
    std::vector<int> slices;
    for (int z = 0; z < s.slices; ++z) slices.push_back(z == s.missing_slice ? -1 : z);
    return slices;
}

// The geometry of a sweep, and its output's size.
Sweep sweep_of(const Shape& s, int row_alignment) {
    // Zeroed first, so that what is not set here, such as a list of slices, starts out empty.
    // Buffers, weights and scales are left to the tests.
    Sweep sweep{};
    sweep.groups = s.groups;
    sweep.channels = s.channels;
    sweep.out_channels = s.out_channels;
    sweep.height = s.height;
    sweep.width = s.width;
    // Rounds up to whole multiples: a width of 13 takes 16 at an alignment of 8 and stays 13 at 1.
    // The steps of slices and channels build on this one, so it has to come first.
    sweep.row_step = (s.width + row_alignment - 1) / row_alignment * row_alignment;
    sweep.slices = s.slices;
    sweep.slice_step = sweep.row_step * s.height;
    sweep.channel_step = sweep.slice_step * s.slices;
    sweep.border = s.border;
    sweep.top = s.top;
    sweep.left = s.left;
    sweep.stride_y = s.stride_y;
    sweep.stride_x = s.stride_x;
    sweep.taps = kernel_taps(s.kernel_height, s.kernel_width, s.dilation_y, s.dilation_x);
    sweep.kernel_size = s.kernel_height * s.kernel_width;
    // A kernel of n taps at dilation d spans (n - 1) * d + 1 values. For 21 rows with pads of 1, a
    // kernel of 3 and a stride of 2 this is (1 + 21 + 1 - 2 - 1) / 2 + 1 = 11. The division rounds
    // down, so rows left over at the bottom that fill no whole step make no output.
    sweep.out_height = (s.top + s.height + s.bottom - (s.kernel_height - 1) * s.dilation_y - 1) / s.stride_y + 1;
    sweep.out_width = (s.left + s.width + s.right - (s.kernel_width - 1) * s.dilation_x - 1) / s.stride_x + 1;
    // Counts the gaps too: 19 outputs at a step of 2 take 38 columns, which an alignment of 8
    // rounds up to 40.
    const int columns = sweep.out_width * s.column_step;
    sweep.out_column_step = s.column_step;
    sweep.out_row_step = (columns + row_alignment - 1) / row_alignment * row_alignment;
    sweep.out_channel_step = sweep.out_row_step * sweep.out_height;
    return sweep;
}

// Calls add(input, weight) for each tap of one output value. An index of -1 is border.
template <class Add> void each_tap(const Shape& s, const Sweep& sweep, int channel, int y, int x, Add&& add) {
    // The channel counts through all groups. With 5 channels to 6 in a group, output 7 belongs to
    // group 1 and reads the inputs 5 to 9.
    const int group = channel / s.out_channels;
    // The order of these loops is a rule and not a convenience: the test of floats adds in the
    // order of the calls and expects equal results to the last bit. Channels come first, then
    // slices, rows and columns.
    for (int c = 0; c < s.channels; ++c) {
        for (int z = 0; z < s.slices; ++z) {
            for (int i = 0; i < s.kernel_height; ++i) {
                for (int j = 0; j < s.kernel_width; ++j) {
                    const int row = mapped(y * s.stride_y + i * s.dilation_y - s.top, s.height, s.border);
                    const int column = mapped(x * s.stride_x + j * s.dilation_x - s.left, s.width, s.border);
                    // Row and column are mapped apart, so one of them outside a constant border is
                    // enough to make the tap border.
                    const bool outside = row < 0 || column < 0 || z == s.missing_slice;
                    const std::ptrdiff_t in = (group * s.channels + c) * sweep.channel_step + z * sweep.slice_step +
                                              row * sweep.row_step + column;
                    // Border taps are passed on too, since the border value need not be zero and
                    // has to meet its weight. The weights lie by output channel, input channel,
                    // slice, row and column, with the column running fastest, and a group's
                    // weights name its own input channels alone.
                    add(outside ? -1 : in,
                        (((std::ptrdiff_t{channel} * s.channels + c) * s.slices + z) * s.kernel_height + i) *
                                s.kernel_width +
                            j);
                }
            }
        }
    }
}

// Working memory for one run, aligned to 64 bytes. Its bytes are not initialised, so a kernel
// can't count on finding zeros there.
struct Scratch {
    explicit Scratch(std::size_t size) : memory(new (std::align_val_t{64}) std::byte[size]) {}
    struct Free {
        // Memory from the aligned new has to go back through the aligned delete with the same
        // alignment; the default deleter would call the plain one.
        void operator()(std::byte* at) const { ::operator delete[](at, std::align_val_t{64}); }
    };
    std::unique_ptr<std::byte[], Free> memory;
};

// The base code stays first: codes() cuts the list from the end, and the test of floats takes the
// results of entry 0 as the measure for the next.
const SweepCode* const kCodes[] = {&kBaseSweepCode, &kNewerSweepCode};

// The newer code is left out where the processor does not report what it needs, so on such a
// machine the tests pass without having run it.
int codes() { return newer_processor() ? 2 : 1; }

TEST(Sweep, CountsNoMoreWeightsThanAModelHolds) {
    Sweep sweep = sweep_of({1, 1, 1, 1, 1, 1, 1}, 1);
    // 2^20 channels to 2^20 are 2^40 weights, which is refused. With 2^12 channels below it is
    // 2^32, which still passes.
    sweep.channels = sweep.out_channels = 1 << 20;
    EXPECT_FALSE(countable(sweep));
    sweep.channels = 1 << 12;
    EXPECT_TRUE(countable(sweep));
    // Brings the count to 2^56. The taps are still those of a kernel of 1 x 1, so it is the size
    // of the kernel and not its list of taps that decides here.
    sweep.kernel_size = 1 << 24; // of which a phase of a deconvolution may take one
    EXPECT_FALSE(countable(sweep));
}

TEST(Sweep, FloatsAgreeWithPlainSums) {
    // A fixed seed makes failures repeatable. All shapes draw from this one generator, so a row
    // added to the table changes the data of the rows after it.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> values(-1, 1);
    const auto fill = [&](std::size_t count) {
        std::vector<float> made(count);
        for (float& value : made) value = values(random);
        return made;
    };
    for (const Shape& s : kShapes) {
        SCOPED_TRACE(testing::Message() << s);
        const int channels = s.groups * s.out_channels;
        FloatSweep sweep{};
        // With an alignment of 1, rows follow each other without padding and the buffers end at
        // the last value, so a kernel that reads a vector too far leaves its row at once.
        static_cast<Sweep&>(sweep) = sweep_of(s, 1);
        const std::vector<int> slices = slices_of(s);
        if (s.slices > 1) sweep.slice_index = slices.data();
        // Weights of one output channel, and so the step from one to the next: 3 channels of a 3 x
        // 3 kernel make 27.
        const std::ptrdiff_t kernel = std::ptrdiff_t{s.channels} * s.slices * sweep.kernel_size;
        const auto in = fill(static_cast<std::size_t>(s.groups * s.channels * sweep.channel_step));
        const auto weights = fill(static_cast<std::size_t>(channels * kernel)),
                   bias = fill(static_cast<std::size_t>(channels));
        const auto slopes = fill(static_cast<std::size_t>(channels));
        sweep.in = in.data();
        sweep.border_value = 0.25F;
        sweep.weights = {weights.data(), 0, 0, kernel};
        sweep.bias = bias.data();
        sweep.activation = {3, 0, slopes.data()};
        std::vector<float> first;
        for (int code = 0; code < codes(); ++code) {
            // An output that is not written keeps this value and fails by a huge margin. The
            // buffer is made anew for each code, so the second can't pass on what the first has
            // left.
            std::vector<float> out(static_cast<std::size_t>(channels * sweep.out_channel_step), 1e9F);
            sweep.out = out.data();
            const StripPlan plan = plan_strip(sweep, 1);
            // The plan states how many bytes the run needs, and the scratch has no more than that.
            const Scratch scratch(static_cast<std::size_t>(plan.end));
            kCodes[code]->floats(sweep, plan, scratch.memory.get());
            double worst = 0;
            int other_order = 0;
            for (int c = 0; c < channels; ++c) {
                for (int y = 0; y < sweep.out_height; ++y) {
                    for (int x = 0; x < sweep.out_width; ++x) {
                        double sum = bias[static_cast<std::size_t>(c)];
                        // A second expected value, in single precision and with one rounding for
                        // each tap, to compare for equality; the sum in double precision is there
                        // to bound the error.
                        float fused = bias[static_cast<std::size_t>(c)];
                        each_tap(s, sweep, c, y, x, [&](std::ptrdiff_t at, std::ptrdiff_t weight) {
                            const float value = at < 0 ? sweep.border_value : in[static_cast<std::size_t>(at)];
                            sum += double{value} * weights[static_cast<std::size_t>(weight)];
                            fused = std::fma(value, weights[static_cast<std::size_t>(weight)], fused);
                        });
                        if (sum < 0) sum *= slopes[static_cast<std::size_t>(c)];
                        // At exactly zero this gives a zero of either sign, and those compare
                        // equal, so the choice between < and <= can't count as a difference.
                        if (fused <= 0) fused *= slopes[static_cast<std::size_t>(c)];
                        const float got = out[static_cast<std::size_t>(c * sweep.out_channel_step +
                                                                       y * sweep.out_row_step + x * s.column_step)];
                        worst = std::max(worst, std::abs(sum - got));
                        other_order += fused != got;
                    }
                }
            }
            // Rounding errors partly cancel, so the bound grows with the root of the number of
            // terms: about 2.1e-5 for 27 weights and 1.4e-4 for 1170.
            EXPECT_LT(worst, 4e-6 * std::sqrt(static_cast<double>(kernel))) << "code " << code;
            // Bias, channels, rows, columns, each product rounded with its sum: the kernels' mark. Single channels have
            // two sums.
            if (s.channels > 1) {
                EXPECT_EQ(other_order, 0);
            }
            // Whatever the width of the vectors.
            if (code == 0) first = out;
            // Compares whole buffers, gaps between columns included, so a stray write by one code
            // alone shows up here. In the first round it compares the results with themselves.
            EXPECT_EQ(first, out);
        }
    }
}

TEST(Sweep, BytesAreExact) {
    std::mt19937 random(2);
    const auto fill = [&](std::size_t count) {
        std::vector<std::uint8_t> made(count);
        for (auto& value : made) value = static_cast<std::uint8_t>(random());
        return made;
    };
    for (const Shape& s : kShapes) {
        SCOPED_TRACE(testing::Message() << s);
        const int channels = s.groups * s.out_channels;
        ByteSweep sweep{};
        // Rows are padded to multiples of 8, and the padding of the input holds random bytes like
        // the rest, so a kernel that takes it for border gets wrong sums.
        static_cast<Sweep&>(sweep) = sweep_of(s, 8);
        const std::vector<int> slices = slices_of(s);
        if (s.slices > 1) sweep.slice_index = slices.data();
        const std::ptrdiff_t kernel = std::ptrdiff_t{s.channels} * s.slices * sweep.kernel_size;
        const auto in = fill(static_cast<std::size_t>(s.groups * s.channels * sweep.channel_step));
        const auto weights = fill(static_cast<std::size_t>(channels * kernel));
        sweep.in = in.data();
        // Differs from the zero point below on purpose of the check: a border tap adds (77 - 31) =
        // 46 times its weight, so a border that is skipped changes the sum.
        sweep.border_value = 77;
        sweep.in_zero = 31;
        sweep.weights = {weights.data(), 0, 0, kernel};
        std::vector<std::int32_t> bias, multipliers, zeros;
        std::vector<std::uint32_t> shifts;
        for (int c = 0; c < channels; ++c) {
            bias.push_back(static_cast<std::int32_t>(random() % 20000) - 10000);
            // Zero points of weights differ by channel. The first is 128, and it is the one that
            // all channels share in the round without scales by channel.
            zeros.push_back(c % 3 == 0 ? 128 : static_cast<std::int32_t>(random() % 256));
            shifts.push_back(25 + static_cast<std::uint32_t>(random() % 4));
            // About as large as spreads the sums over all bytes.
            multipliers.push_back(static_cast<std::int32_t>(
                std::ldexp(1.0 / (60 * std::sqrt(double(kernel))), static_cast<int>(shifts.back()))));
        }
        sweep.bias = bias.data();
        for (const bool per_channel : {false, true}) {
            sweep.out_scale = {multipliers.data(), shifts.data(), zeros.data(), per_channel, 100};
            for (int code = 0; code < codes(); ++code) {
                std::vector<std::uint8_t> out(static_cast<std::size_t>(channels * sweep.out_channel_step));
                sweep.out = out.data();
                // The unit of bytes belongs to the code, so the plan and the size of its scratch
                // have to be made for each code.
                const StripPlan plan = plan_strip(sweep, kCodes[code]->byte_unit);
                const Scratch scratch(static_cast<std::size_t>(plan.end));
                kCodes[code]->bytes(sweep, plan, scratch.memory.get());
                int wrong = 0;
                for (int c = 0; c < channels; ++c) {
                    const auto k = static_cast<std::size_t>(per_channel ? c : 0);
                    for (int y = 0; y < sweep.out_height; ++y) {
                        for (int x = 0; x < sweep.out_width; ++x) {
                            std::int64_t sum = bias[static_cast<std::size_t>(c)];
                            each_tap(s, sweep, c, y, x, [&](std::ptrdiff_t at, std::ptrdiff_t weight) {
                                const int value = at < 0 ? sweep.border_value : in[static_cast<std::size_t>(at)];
                                sum += (value - 31) * (weights[static_cast<std::size_t>(weight)] - zeros[k]);
                            });
                            // Half of the divisor turns the shift, which rounds down, into
                            // rounding to the nearest with ties upwards: 2.5 becomes 3 and -2.5
                            // becomes -2.
                            const std::int64_t half = std::int64_t{1} << (shifts[k] - 1);
                            // Needs 64 bits: a multiplier can reach 2^28 / 60, some 4.5 million,
                            // so a sum of a few hundred already takes the product to the limit of
                            // 32 bits. The zero point of the output, 100, is added after rounding
                            // and before the clamp.
                            const std::int64_t scaled = ((sum * multipliers[k] + half) >> shifts[k]) + 100;
                            wrong += std::clamp<std::int64_t>(scaled, 0, 255) !=
                                     out[static_cast<std::size_t>(c * sweep.out_channel_step + y * sweep.out_row_step +
                                                                  x * s.column_step)];
                        }
                    }
                }
                EXPECT_EQ(wrong, 0) << "code " << code << (per_channel ? ", by channel" : "");
            }
        }
    }
}

// Kernels of three values along each axis, in two or three dimensions.
struct Transformed {
    Shape shape;
    // Four entries serve two output slices, each reading three in a row: of -1, 0, 1, 2 the first
    // takes border, 0 and 1, the second 0, 1 and 2. An empty list means two dimensions.
    std::vector<int> slices = {}; // under two slices of outputs; -1 is border
    bool extreme = false;         // the largest sums that bytes can have
};

const Transformed kTransformed[] = {
    {{1, 1, 1, 3, 3, 3, 3}},
    {{1, 5, 7, 9, 13, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1}},
    {{1, 34, 21, 35, 70, 3, 3, 1, 1, 1, 1, 2, 0, 1, 3}},
    {{1, 3, 4, 8, 150, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, Border::kReflect}},
    {{1, 64, 9, 6, 300, 3, 3}},
    {{1, 917, 2, 4, 5, 3, 3}, {}, true},
    {{1, 1, 1, 3, 5, 3, 3}, {0, 1, 2, 3}},
    {{1, 5, 6, 9, 13, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1}, {-1, 0, 1, 2}},
    {{1, 18, 13, 11, 41, 3, 3, 1, 1, 1, 1, 0, 2, 3, 1}, {2, 3, 3, -1}},
    {{1, 6, 9, 26, 66, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, Border::kReplicate}, {0, 0, 1, 2}},
    {{1, 152, 3, 4, 3, 3, 3}, {3, 0, 1, 2}, true},
};

// Picks the plan that fits the kind of kernel; a plan of one kind doesn't serve the other.
void run_on(const SweepCode& code, const FloatSweep& sweep) {
    if (sweep.transformed) {
        const TransformPlan plan = plan_transform(sweep, 1);
        // The temporary scratch lives until the end of the full expression and so through the
        // whole call. Taking its pointer out into a variable first would leave it dangling.
        return code.transformed_floats(sweep, plan, Scratch(static_cast<std::size_t>(plan.end)).memory.get());
    }
    const StripPlan plan = plan_strip(sweep, 1);
    code.floats(sweep, plan, Scratch(static_cast<std::size_t>(plan.end)).memory.get());
}

void run_on(const SweepCode& code, const ByteSweep& sweep) {
    if (sweep.transformed) {
        const TransformPlan plan = plan_transform(sweep, 2);
        return code.transformed_bytes(sweep, plan, Scratch(static_cast<std::size_t>(plan.end)).memory.get());
    }
    const StripPlan plan = plan_strip(sweep, code.byte_unit);
    // The direct plan takes the unit of the code, while the transformed one above takes 2 for
    // either code.
    code.bytes(sweep, plan, Scratch(static_cast<std::size_t>(plan.end)).memory.get());
}

// The largest difference from what direct sums make of the same, slice by slice.
template <class Layer> double difference(const std::vector<int>& slices, Layer direct, Layer transformed) {
    // Both sweeps are taken by value, so the changes made here stay here. The size leaves out
    // groups, as each row of kTransformed has one.
    const std::size_t count = slices.empty() ? 1 : 2,
                      size = static_cast<std::size_t>(direct.out_channels * direct.out_channel_step);
    std::vector<std::remove_pointer_t<decltype(direct.out)>> expected(size * count), got(size * count);
    for (std::size_t z = 0; z < count; ++z) {
        // Moves the window of three slices on by one for each output slice, since a direct sweep
        // makes one slice at a time.
        direct.slice_index = slices.empty() ? nullptr : slices.data() + z;
        direct.out = expected.data() + z * size;
        run_on(kBaseSweepCode, direct);
    }
    // The transformed sweep makes both slices in one run, with the second written one whole slice
    // of outputs after the first, where the expected values lie too.
    transformed.transformed = true;
    transformed.slice_index = slices.data();
    transformed.out_slice_step = slices.empty() ? 0 : static_cast<std::ptrdiff_t>(size);
    transformed.out = got.data();
    double worst = 0;
    for (int code = 0; code < codes(); ++code) {
        // Clears what the code before has written, so that an output left out by this one doesn't
        // pass with the old value.
        std::fill(got.begin(), got.end(), 0);
        run_on(*kCodes[code], transformed);
        for (std::size_t i = 0; i < got.size(); ++i)
            worst = std::max(worst, std::abs(double{1} * got[i] - expected[i]));
    }
    return worst;
}

TEST(Sweep, TransformedKernelsMakeTheSame) {
    std::mt19937 random(3);
    const auto fill = [&](std::size_t count, auto make) {
        std::vector<decltype(make())> made(count);
        std::generate(made.begin(), made.end(), make);
        return made;
    };
    for (const Transformed& c : kTransformed) {
        const Shape& s = c.shape;
        SCOPED_TRACE(testing::Message() << s << (c.slices.empty() ? "" : ", deep"));
        const bool deep = !c.slices.empty();
        Sweep sweep = sweep_of(s, 1);
        // The shapes in the table say one slice; depth comes from the list. A kernel covers 3
        // slices, but each input channel holds 4, so that the window can move.
        sweep.slices = deep ? 3 : 1;
        sweep.channel_step = deep ? 4 * sweep.slice_step : sweep.slice_step;
        const WeightShape shape{1, s.out_channels, s.channels, deep ? 27 : 9};
        const std::ptrdiff_t kernel = std::ptrdiff_t{s.channels} * shape.taps;
        const auto values = static_cast<std::size_t>(s.channels * sweep.channel_step),
                   weight_count = static_cast<std::size_t>(s.out_channels * kernel),
                   outputs = static_cast<std::size_t>(s.out_channels);

        const auto number = [&] { return std::uniform_real_distribution<float>(-1, 1)(random); };
        const auto in = fill(values, number), weights = fill(weight_count, number), bias = fill(outputs, number);
        const auto packed = pack_weights(deep ? kTransformedBlocks3D : kTransformedBlocks, shape, weights.data());
        FloatSweep floats{};
        static_cast<Sweep&>(floats) = sweep;
        floats.in = in.data();
        floats.border_value = 0.25F;
        floats.bias = bias.data();
        // The biases serve as slopes as well; both need one value from -1 to 1 for each output.
        floats.activation = {3, 0, bias.data()};
        floats.weights = {weights.data(), 0, 0, kernel};
        // Copied once all is set, so the two sweeps differ in their weights alone: plain order for
        // the direct one, packed blocks for the other.
        FloatSweep transformed = floats;
        transformed.weights.data = packed.data();
        // Transformed kernels round at other places than direct sums, so floats are held to a
        // bound, 1.6e-4 for 64 channels, and not to equality.
        EXPECT_LT(difference(c.slices, floats, transformed), 2e-5 * std::sqrt(s.channels));

        // In the extreme cases all inputs and weights are 255 and both zero points are 0, so each
        // product is 65025 and none cancels another.
        const auto byte = [&] { return static_cast<std::uint8_t>(c.extreme ? 255 : random()); };
        const auto byte_in = fill(values, byte), byte_weights = fill(weight_count, byte);
        const auto byte_bias = fill(outputs, [&] { return static_cast<std::int32_t>(random() % 20000) - 10000; });
        const std::int32_t weight_zero = c.extreme ? 0 : static_cast<std::int32_t>(random() % 256);
        const std::uint32_t shift = 28;
        // Keeps extreme sums inside a byte, where a clamp would hide errors. For 917 channels
        // there are 8253 weights and the multiplier is 63; the sum of 536,651,325 scales to about
        // 126, and with 100 added gives 226.
        const double largest = c.extreme ? 512 * double(kernel) : 60 * std::sqrt(double(kernel));
        const auto multiplier = static_cast<std::int32_t>(std::ldexp(1 / largest, 28));
        ByteSweep bytes{};
        static_cast<Sweep&>(bytes) = sweep;
        bytes.in = byte_in.data();
        bytes.border_value = 77;
        bytes.in_zero = c.extreme ? 0 : 31;
        bytes.bias = byte_bias.data();
        bytes.weights = {byte_weights.data(), 0, 0, kernel};
        bytes.out_scale = {&multiplier, &shift, &weight_zero, false, 100};
        const auto words = transform_weights(shape, byte_weights.data(), static_cast<std::uint8_t>(weight_zero));
        // In two dimensions the channels are rounded up to a multiple of 4, so 5 become 8 and 917
        // become 920; in three they stay as they are. The true count goes along beside it.
        const TransformedKernels kernels{deep ? 3 : 2, deep ? s.channels : (s.channels + 3) / 4 * 4, s.channels,
                                         s.out_channels};
        std::vector<std::int32_t> pairs(words.size()), starts(outputs);
        pair_inputs(kernels, words.data(), pairs.data());
        // Works from the plain biases and the zero point of the input, so both have to be set
        // before. Its results then take the place of the biases in the transformed sweep alone.
        start_sums(kernels, words.data(), bytes.bias, bytes.in_zero, starts.data());
        ByteSweep paired = bytes;
        paired.pairs = pairs.data();
        paired.bias = starts.data();
        // Sums of bytes are whole numbers and both ways scale them alike, so a single step of
        // difference is an error.
        EXPECT_EQ(difference(c.slices, bytes, paired), 0);
    }
}

// The other side of the extreme cases above, which set the transformed flag without asking and
// must still be exact; with one channel more, the question has to be answered with no.
TEST(Sweep, TransformsBytesOnlyWhereTheirSumsFit) {
    for (const Transformed& c : kTransformed) {
        if (!c.extreme) continue;
        Sweep sweep = sweep_of(c.shape, 1);
        sweep.slices = c.slices.empty() ? 1 : 3;
        // For the flat case, 917 channels of 9 products of 65025, times four, make 2,146,605,300,
        // just below 2^31; with 918 it is 2,148,946,200, just above.
        ++sweep.channels;
        sweep.out_channels = 1000;
        EXPECT_FALSE(transforms_bytes(sweep));
    }
}

} // namespace
} // namespace nyxe::engine
