// Sums with transformed kernels against direct ones, on each kind of processor that this machine can stand for. The
// numbers of channels that decide between them for bytes come from here.
#include <cstdio>
#include <vector>

#include "engine/cpu/convolution/processor.h"
#include "engine/cpu/convolution/strip.h"
#include "timing.h"

namespace nyxe::engine {
namespace {

struct Layer {
    int inputs, outputs, size;
    bool deep; // three dimensions, for two slices of outputs
};

constexpr Layer kLayers[] = {
    {8, 8, 64, false},     {16, 16, 128, false},  {32, 32, 128, false}, {64, 64, 128, false}, {128, 128, 64, false},
    {192, 192, 64, false}, {256, 256, 16, false}, {4, 4, 64, true},     {8, 8, 64, true},     {16, 16, 64, true},
    {32, 32, 64, true},    {48, 48, 32, true},    {64, 64, 64, true},   {128, 128, 16, true},
};

// Describes the geometry that floats and bytes share. Steps count elements, not bytes, so one
// description serves both.
Sweep sweep_of(const Layer& layer) {
    Sweep sweep{};
    sweep.channels = layer.inputs;
    sweep.out_channels = layer.outputs;
    sweep.height = sweep.width = sweep.out_height = sweep.out_width = layer.size;
    sweep.row_step = sweep.out_row_step = layer.size;
    sweep.slice_step = sweep.out_slice_step = std::ptrdiff_t{layer.size} * layer.size;
    sweep.slices = layer.deep ? 3 : 1;
    // Two output slices, each from three neighbouring input slices, need four: 0 to 2 and 1 to 3.
    // With a size of 64 a slice has 4096 elements and a deep channel 16384.
    sweep.channel_step = sweep.slice_step * (layer.deep ? 4 : 1);
    sweep.out_channel_step = sweep.slice_step * (layer.deep ? 2 : 1);
    if (!layer.deep) sweep.out_slice_step = 0;
    // One row and column of border keep the size under a 3 x 3 kernel: 64 + 2 - 3 + 1 = 64.
    sweep.top = sweep.left = 1;
    sweep.taps = kernel_taps(3, 3);
    sweep.kernel_size = 9;
    return sweep;
}

// How many times faster the transformed kernels are.
template <class Kind, class Direct, class Transformed>
double gain(Kind sweep, int unit, const Direct& direct, const Transformed& transformed) {
    // The direct code starts at entry z: its first output slice reads 0, 1, 2 and its second 1, 2,
    // 3.
    static constexpr int kSlices[] = {0, 1, 2, 3};
    const StripPlan strip = plan_strip(sweep, unit);
    // Four-byte outputs are the floats; the bytes take the other plan.
    const TransformPlan tiles = plan_transform(sweep, sizeof(*sweep.out) == 4 ? 1 : 2);
    // Both ways use the same scratch memory, one after the other, so it has to hold the larger
    // plan.
    std::vector<std::byte> scratch(static_cast<std::size_t>(std::max(strip.end, tiles.end)));
    // The direct code makes one output slice per call, the transformed code both at once. The loop
    // makes the two do equal work.
    const double plain = fastest([&] {
        for (int z = 0; z < (sweep.slices == 1 ? 1 : 2); ++z) {
            Kind slice = sweep;
            slice.slice_index = sweep.slices == 1 ? nullptr : kSlices + z;
            direct(slice, strip, scratch.data());
        }
    });
    // The sweep came by value, so this doesn't reach the caller.
    sweep.slice_index = kSlices;
    return plain / fastest([&] { transformed(sweep, tiles, scratch.data()); });
}

// Prints two columns, floats and bytes, without ending the line, so that main can put a second
// processor's columns beside them.
void compare(const Layer& layer, const SweepCode& code) {
    const Sweep sweep = sweep_of(layer);
    // Weights in the kernel of one output: for 8 inputs and three slices, 9 x 3 x 8 = 216.
    const std::ptrdiff_t kernel = std::ptrdiff_t{9} * sweep.slices * layer.inputs;
    const auto inputs = static_cast<std::size_t>(layer.inputs * sweep.channel_step),
               outputs = static_cast<std::size_t>(layer.outputs * sweep.out_channel_step);
    // Leaves 64 weights for each pair of channels, more than the 27 of a 3 x 3 x 3 kernel, as the
    // same array serves both ways.
    const std::vector<float> in(inputs), weights(static_cast<std::size_t>(layer.inputs * layer.outputs) * 64);
    std::vector<float> out(outputs);
    FloatSweep floats{};
    // Copies only the shared base; the fields that floats add stay zero until they are set below.
    static_cast<Sweep&>(floats) = sweep;
    floats.in = in.data();
    floats.out = out.data();
    floats.weights = {weights.data(), 0, 0, kernel};
    std::printf("%8.2f", gain(floats, 1, code.floats, code.transformed_floats));

    const std::vector<std::uint8_t> byte_in(inputs), byte_weights(weights.size());
    const std::vector<std::int32_t> pairs(weights.size());
    std::vector<std::uint8_t> byte_out(outputs);
    // The sweep keeps the addresses of these three, so they must live until gain() returns.
    const std::int32_t multiplier = 1 << 20, zero = 120;
    const std::uint32_t shift = 31;
    ByteSweep bytes{};
    static_cast<Sweep&>(bytes) = sweep;
    bytes.in = byte_in.data();
    bytes.out = byte_out.data();
    bytes.weights = {byte_weights.data(), 0, 0, kernel};
    bytes.pairs = bytes.bias = pairs.data();
    bytes.out_scale = {&multiplier, &shift, &zero, false, 0};
    std::printf("%8.2f", gain(bytes, code.byte_unit, code.bytes, code.transformed_bytes));
}

} // namespace
} // namespace nyxe::engine

int main() {
    using namespace nyxe::engine;
    std::printf("%20s%16s%16s\n%20s%8s%8s%8s%8s\n", "", "any processor", "newer ones", "", "floats", "bytes", "floats",
                "bytes");
    for (const Layer& layer : kLayers) {
        std::printf("%s %3d to %3d, %4d", layer.deep ? "3D" : "2D", layer.inputs, layer.outputs, layer.size);
        compare(layer, kBaseSweepCode);
        // Without a newer processor the last two columns stay empty.
        if (newer_processor()) compare(layer, kNewerSweepCode);
        std::puts("");
    }
}
