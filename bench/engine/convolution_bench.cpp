// The engine's convolutions against oneDNN's, both on one thread: every layer of the denoiser and of the network that
// finds people, and 64 to 64 channels at 128 x 128.
#include <omp.h>

#include <cstring>
#include <dnnl.hpp>
#include <random>
#include <span>
#include <vector>

#include "engine/core/catalogue.h"
#include "engine/engine.h"
#include "engine/layers/convolution.h"
#include "engine/writer/net_writer.h"
#include "timing.h"

namespace nyxe::engine {
namespace {

// A layer's shape as both libraries are given it. Size is the side of the square input. Layers of
// the same shape are timed once and weighted by repeats in the totals.
struct Layer {
    int repeats; // in the network
    int inputs, outputs, size, kernel, stride = 1, groups = 1;
    bool transposed = false;

    // Half the kernel keeps the size at stride 1 when the kernel is odd: 1 gives 0, 3 gives 1 and
    // 5 gives 2.
    int pad() const { return transposed ? 0 : kernel / 2; }
    // For an input of 320, a kernel of 3 and a stride of 2 this is (320 + 2 - 3) / 2 + 1 = 160,
    // with the division rounding down. The transposed form holds without padding where kernel and
    // stride are equal, as they are in the tables below.
    int out_size() const { return transposed ? size * stride : (size + 2 * pad() - kernel) / stride + 1; }
    // A plain convolution sums over the kernel at each place of the output, a transposed one
    // spreads each place of the input, so the places are counted on different sides. With groups
    // an output sees inputs / groups channels. The denoiser's first layer has 512 x 512 x 4 x 16 x
    // 9, about 151 million products.
    double products() const {
        const double places = transposed ? double(size) * size : double(out_size()) * out_size();
        return places * inputs / groups * outputs * kernel * kernel;
    }
};

// The sides shrink from 512 to 64, and the transposed layers at the end double them again.
constexpr Layer kDenoiser[] = {
    {1, 4, 16, 512, 3},
    {6, 16, 16, 512, 3},
    {1, 16, 4, 512, 3},
    {1, 16, 32, 256, 3},
    {4, 32, 32, 256, 3},
    {1, 32, 64, 128, 3},
    {4, 64, 64, 128, 3},
    {2, 64, 64, 64, 3},
    {1, 64, 64, 64, 2, 2, 1, true},
    {1, 64, 32, 128, 2, 2, 1, true},
    {1, 32, 16, 256, 2, 2, 1, true},
};

// Where groups equals the number of channels, each channel is filtered alone. Such layers have few
// products for the memory they touch, so their speed in products is not to be compared with that
// of the others.
constexpr Layer kPeople[] = {
    {1, 3, 16, 320, 3, 2},
    {3, 16, 16, 160, 1},
    {1, 16, 16, 160, 3, 2, 16},
    {1, 16, 16, 160, 3, 1, 16},
    {2, 16, 16, 80, 1},
    {1, 16, 72, 80, 1},
    {1, 72, 72, 80, 3, 2, 72},
    {1, 16, 16, 80, 3, 1, 16},
    {1, 24, 16, 80, 1},
    {1, 72, 24, 40, 1},
    {1, 24, 88, 40, 1},
    {1, 88, 88, 40, 3, 1, 88},
    {1, 88, 24, 40, 1},
    {1, 24, 96, 40, 1},
    {1, 96, 96, 40, 5, 2, 96},
    {1, 24, 24, 40, 3, 1, 24},
    {1, 24, 24, 40, 1},
    {1, 128, 24, 40, 1},
    {3, 96, 32, 20, 1},
    {2, 32, 96, 20, 1},
    {2, 96, 96, 20, 5, 1, 96},
    {3, 32, 128, 20, 1},
    {2, 128, 128, 20, 5, 1, 128},
    {2, 128, 32, 20, 1},
    {1, 16, 16, 160, 2, 2, 1, true},
};

constexpr Layer kSingle[] = {{1, 64, 64, 128, 3}};

// The layer as a net of its own. What it takes beside the layer, to copy its input and output, is measured apart.
double time_engine(const Layer& l, bool bytes) {
    // A fixed seed gives the same weights in each run of the program.
    std::mt19937 random(1);
    NetWriter writer;
    TensorForm in{{1, std::uint32_t(l.inputs), std::uint32_t(l.size), std::uint32_t(l.size), 1}, bytes ? kU8 : kF32};
    in.zero_point = bytes ? 128 : 0;
    TensorForm out = in;
    const std::uint32_t input = writer.input(in), output = writer.tensor(out);
    const auto type = l.transposed ? KelN_OpType::DeConv : KelN_OpType::Conv;
    const std::uint32_t layer = writer.layer(type, std::array{input}, std::array{output});
    // The records of both kinds of convolution have the same field names but are different types,
    // so one generic function fills either.
    const auto set = [&](auto& conv) {
        conv.groups = std::uint32_t(l.groups);
        conv.channels = std::uint32_t(l.outputs);
        conv.kernel_h = conv.kernel_w = std::uint32_t(l.kernel);
        conv.stride_h = conv.stride_w = std::uint32_t(l.stride);
        conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = l.pad();
        conv.has_bias = 1;
        conv.multiplier = 1 << 30;
        conv.shift = 41;
    };
    if (l.transposed) {
        set(writer.parameters<KelN_DeConvLayer>(layer));
    } else {
        set(writer.parameters<KelN_ConvLayer>(layer));
    }
    // Outputs come first, then the inputs that one output sees. For 72 channels in 72 groups with
    // a kernel of 3 this is 72 x 1 x 3 x 3, or 648 numbers, which is also what the vector below
    // holds.
    const TensorForm kernel{{std::uint32_t(l.outputs), std::uint32_t(l.inputs / l.groups), std::uint32_t(l.kernel),
                             std::uint32_t(l.kernel), 1},
                            bytes ? kU8 : kF32,
                            kPlanar,
                            1,
                            bytes ? 128 : 0};
    std::vector<float> numbers(std::size_t(l.outputs) * l.inputs / l.groups * l.kernel * l.kernel);
    for (float& value : numbers) value = std::uniform_real_distribution<float>(-1, 1)(random);
    std::vector<std::uint8_t> small(numbers.size());
    for (auto& value : small) value = std::uint8_t(random());
    writer.constant(layer, kernel, bytes ? static_cast<const void*>(small.data()) : numbers.data());
    // Zeros of 32 bits serve both kinds of net, since a float with all bits zero is 0.
    const std::vector<std::uint32_t> bias(std::size_t(l.outputs));
    writer.constant(layer, {{std::uint32_t(l.outputs), 1, 1, 1, 1}, bytes ? kI32 : kF32}, bias.data());
    writer.output(output);
    Model model = writer.finish();

    KelN_Net* net = nullptr;
    // The workspace belongs to the caller. It must stay in place, like the model, until the net is
    // destroyed at the end.
    const std::uint32_t workspace_size = qubo_query_model(model.image.data(), kWorkspaceSize);
    std::vector<std::uint8_t> workspace(workspace_size);
    // A net that cannot be made gives NAN instead of ending the program. It spreads into the
    // totals of compare, so a sum with a layer missing cannot pass for a real one.
    if (qubo_create_net(&net, model.image.data(), std::uint32_t(model.image.size()), model.weights.data(),
                        std::uint32_t(model.weights.size()), workspace.data(), workspace_size) != kNetOk)
        return NAN;
    std::vector<float> from(std::size_t(l.inputs) * l.size * l.size, 0.5f);
    std::vector<float> to(std::size_t(l.outputs) * l.out_size() * l.out_size());
    qubo_set_input_data(net, 0, from.data());
    qubo_set_output_data(net, 0, to.data());
    // One run of the whole net fills the layer's input and shows that the net works. Afterwards
    // the operator in the middle is called directly, which leaves the copies at both ends out of
    // the time.
    if (qubo_net_run(net, 0) != kNetOk) return NAN;
    const LayerCall call{*net, net->element(net->middle, 0)};
    const KelN_OpEnvClass* environment = find_environment_class(call);
    // An operator without a scratch_bytes function still gets 64 bytes, so the pointer handed to
    // it is valid.
    std::vector<std::byte> scratch(environment->scratch_bytes != nullptr ? environment->scratch_bytes(call) + 64 : 64);
    const double taken = fastest([&] { environment->run(OperatorCall{call, 0, scratch.data()}); }, 15);
    qubo_net_destroy(net);
    return taken;
}

// The counterpart of time_engine: the same shapes and the same 15 repeats, so that the two least
// times can be divided by each other.
double time_onednn(const Layer& l, bool bytes) {
    using namespace dnnl;
    using Type = memory::data_type;
    const dnnl::engine cpu(dnnl::engine::kind::cpu, 0);
    stream queue(cpu);
    // Lets oneDNN pick the memory layouts that suit it. The memory is then made from the layouts
    // that the finished description names, so no conversion is needed and none is timed.
    const auto any = memory::format_tag::any;
    const memory::dim pad = l.pad(), in_group = l.inputs / l.groups, out_group = l.outputs / l.groups;
    // With groups oneDNN wants a fifth dimension in front and counts both channels within a group:
    // 72 channels in 72 groups become 72 x 1 x 1 x 3 x 3.
    const memory::dims kernel = l.groups > 1 ? memory::dims{l.groups, out_group, in_group, l.kernel, l.kernel}
                                             : memory::dims{l.outputs, l.inputs, l.kernel, l.kernel};
    const memory::desc in({1, l.inputs, l.size, l.size}, bytes ? Type::u8 : Type::f32, any);
    const memory::desc weights(kernel, bytes ? Type::s8 : Type::f32, any);
    const memory::desc bias({l.outputs}, bytes ? Type::s32 : Type::f32, memory::format_tag::x);
    const memory::desc out({1, l.outputs, l.out_size(), l.out_size()}, bytes ? Type::u8 : Type::f32, any);
    primitive_attr scales;
    if (bytes) scales.set_output_scales(0, {0.01f});
    const auto measure = [&](const auto& description, auto&& work) {
        const memory a(description.src_desc(), cpu), w(description.weights_desc(), cpu),
            b(description.bias_desc(), cpu), o(description.dst_desc(), cpu);
        return fastest(
            [&] {
                work.execute(queue, {{DNNL_ARG_SRC, a}, {DNNL_ARG_WEIGHTS, w}, {DNNL_ARG_BIAS, b}, {DNNL_ARG_DST, o}});
                // execute may return before the work is done, so the wait belongs inside the timed
                // part.
                queue.wait();
            },
            15);
    };
    const memory::dims strides{l.stride, l.stride}, pads{pad, pad};
    if (l.transposed) {
        const deconvolution_forward::primitive_desc made({prop_kind::forward_inference, algorithm::deconvolution_direct,
                                                          in, weights, bias, out, strides, pads, pads},
                                                         scales, cpu);
        return measure(made, deconvolution_forward(made));
    }
    const convolution_forward::primitive_desc made(
        {prop_kind::forward_inference, algorithm::convolution_direct, in, weights, bias, out, strides, pads, pads},
        scales, cpu);
    return measure(made, convolution_forward(made));
}

// Ratios above 1 speak for the engine in the oneDNN column, and for bytes over floats in the last
// one.
void compare(const char* name, std::span<const Layer> layers) {
    std::printf("%s\n%30s %10s %8s %7s %10s %7s\n", name, "", "floats ms", "GMA/s", "oneDNN", "bytes ms", "faster");
    double floats = 0, others = 0, bytes = 0, worst = 1e9;
    for (const Layer& l : layers) {
        const double own = time_engine(l, false), small = time_engine(l, true), other = time_onednn(l, false);
        // Products divided by milliseconds and by a million are thousand millions a second: 604
        // million products in 10 ms are 60.4.
        std::printf("%d x %3d to %3d, %3d, %dx%d/%d%s%-6s %10.3f %8.1f %7.2f %10.3f %7.2f\n", l.repeats, l.inputs,
                    l.outputs, l.size, l.kernel, l.kernel, l.stride, l.groups > 1 ? " dw" : "   ",
                    l.transposed ? " up" : "", own, l.products() / own / 1e6, other / own, small, own / small);
        // Weighted by how often the layer occurs, so the last line stands for all the convolutions
        // of a network rather than for the rows of the table.
        floats += l.repeats * own;
        others += l.repeats * other;
        bytes += l.repeats * small;
        // The layer that does worst against oneDNN, whatever its share of the time. The total
        // could hide it.
        worst = std::min(worst, other / own);
    }
    std::printf("%-30s %10.3f %8s %7.2f %10.3f %7.2f   least %.2f\n\n", "all", floats, "", others / floats, bytes,
                floats / bytes, worst);
}

} // namespace
} // namespace nyxe::engine

int main() {
    using namespace nyxe::engine;
    // Must come before the first layer runs, so that all times below are for one thread.
    omp_set_num_threads(1);
    std::puts("oneDNN: our speed over its speed, for floats. faster: bytes over floats.\n");
    compare("64 to 64 channels", kSingle);
    compare("Denoiser, a tile of 512 x 512", kDenoiser);
    compare("Network that finds people, 320 x 320", kPeople);
}
