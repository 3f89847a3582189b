// Operators of the neural engine on the GPU: how much of the speed they reach that their arithmetic, or the memory that
// they must read and write, would allow. All is processor time over all cores, for a GPU that is one.
#include <cmath>
#include <cstdio>
#include <functional>
#include <numeric>

#include "engine/engine.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/layers/resampling.h"
#include "engine/layers/statistics.h"
#include "engine/writer/net_writer.h"
#include "netpack/denoiser_exporter.h"
#include "opencl_probe.h"
#include "processor_time.h"
#include "qnnhtp/network.h"
#include "quietnet/networks.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// Counts in double, starting from 1.0, because the results go into divisions and products of large
// numbers. A shape of 1 x 32 x 512 x 512 x 1 gives 8388608.
double elements(const Shape& shape) { return std::accumulate(shape.begin(), shape.end(), 1.0, std::multiplies<>()); }

// Products and sums of 32-bit floats.
__attribute__((target_clones("avx512f", "default"))) void multiply_and_add(float (&values)[12][16]) {
    // Each step needs the result of the one before, so it cannot be left out or reordered; the 12
    // x 16 independent values keep the arithmetic units filled meanwhile. The values climb from 0
    // towards 1, so they neither overflow nor sink to the tiny numbers that slow a processor down.
    for (int i = 0; i < 1 << 20; ++i)
        for (auto& chain : values)
            for (float& value : chain) value = std::fma(value, 0.999f, 0.001f);
}

// Eight tasks with an array each do 8 x 2^20 x 192, about 1.6 thousand million products. As the
// time is summed over the cores, the result is the speed of one core, in products a millisecond. A
// product with its addition counts as one.
double product_speed() {
    float values[8][12][16] = {};
    const double taken = least_processor_time([&] { parallel_each(8, [&](int i) { multiply_and_add(values[i]); }); });
    return 8.0 * (1 << 20) * 12 * 16 / taken;
}

// Both are measured when the object is made, which takes a while, so main makes one and passes it
// on. They are bytes and products per millisecond.
struct Limits {
    double copies = copy_speed(), products = product_speed();
};

// An operator to measure, as model_of turns it into a net of one layer. Where products stays 0,
// arithmetic sets no limit and measure compares with memory alone. Without a set function the
// layer keeps the parameters the writer gave it.
struct Work {
    std::string name;
    Op type;
    std::vector<Shape> inputs;
    std::function<void(KelN_Layer&)> set = [](KelN_Layer&) {};
    std::vector<Shape> constants = {};
    double products = 0; // for each element of the output
};

// A net on the GPU, ready to run.
class Net {
public:
    // The model moves into the object first, because the net is made from pointers into it and
    // into the workspace, and both must live as long as the net. If the net cannot be made, the
    // exception leaves before there is anything to destroy.
    explicit Net(Model model) : model_(std::move(model)) {
        workspace_.resize(qubo_query_model(model_.image.data(), kWorkspaceSize) + 16);
        if (qubo_create_net(&net_, model_.image.data(), static_cast<std::uint32_t>(model_.image.size()),
                            model_.weights.data(), static_cast<std::uint32_t>(model_.weights.size()), workspace_.data(),
                            static_cast<std::uint32_t>(workspace_.size())) != kNetOk)
            throw std::runtime_error("the GPU takes no network here");
        for (std::uint32_t i = 0; i < net_->inputs.count; ++i)
            qubo_set_input_data(net_, i, buffer(net_->inputs, i, 0.5f));
        // Outputs get their buffers after the inputs, which is what lets output_elements take the
        // last buffer for the output.
        for (std::uint32_t i = 0; i < net_->outputs.count; ++i)
            qubo_set_output_data(net_, i, buffer(net_->outputs, i, 0));
    }
    // Runs before the members are destroyed, so the net goes while its model and buffers still
    // exist. Copies are forbidden since a second object would destroy the same net again.
    ~Net() { qubo_net_destroy(net_); }
    Net(const Net&) = delete;

    void run() const {
        if (qubo_net_run(net_, 0) != kNetOk) throw std::runtime_error("the network does not run");
    }
    double output_elements() const { return static_cast<double>(buffers_.back().size()); }

    // Of all kernels but those that carry the data in and out.
    double kernel_time() const {
        // A first run that is not measured keeps one-time preparation out of the result. Of the
        // five that follow, the one with the least sum counts.
        run();
        double best = 1e30;
        for (int repeat = 0; repeat < 5; ++repeat) {
            // Has to be called before each run whose kernels times() is to report.
            opencl_probe::measure_kernels();
            run();
            double sum = 0;
            for (const opencl_probe::KernelTime& time : opencl_probe::times())
                if (!time.kernel.starts_with("kernel_enter") && !time.kernel.starts_with("kernel_leave"))
                    sum += time.milliseconds;
            best = std::min(best, sum);
        }
        return best;
    }

private:
    // Gives the net a pointer into a new buffer. When buffers_ grows, its vectors are moved and
    // keep their memory, so pointers handed out earlier stay valid.
    float* buffer(const KelN_U32Array& list, std::uint32_t index, float value) {
        const auto& shape = net_->at<KelN_IOLayer>(net_->element(list, index)).shape;
        return buffers_.emplace_back(std::accumulate(shape, shape + 5, std::size_t{1}, std::multiplies<>()), value)
            .data();
    }

    Model model_;
    std::vector<std::uint8_t> workspace_;
    std::vector<std::vector<float>> buffers_;
    KelN_Net* net_ = nullptr;
};

Model model_of(const Work& work, bool half) {
    NetWriter writer(kRunnerOpenCl, half);
    std::vector<std::uint32_t> inputs;
    for (const Shape& shape : work.inputs) inputs.push_back(writer.input({shape}));
    const std::uint32_t output = writer.tensor();
    const std::uint32_t layer = writer.layer(work.type, inputs, {&output, 1});
    // The setter sees the general record and treats it as that of its own operator, so it can run
    // once the layer of that type exists.
    work.set(writer.parameters<KelN_Layer>(layer));
    for (const Shape& shape : work.constants)
        writer.constant(layer, {shape}, std::vector<float>(static_cast<std::size_t>(elements(shape)), 0.01f).data());
    writer.output(output);
    return writer.finish();
}

// Compares the time taken with the least time possible, once with 32 and once with 16 bits. A ReLU
// on 8388608 values moves twice as many, 67 million bytes at 32 bits; if a core copies 10 million
// bytes a millisecond, 6.7 ms are needed, and 13.4 ms would be printed as 50%.
void measure(const Work& work, const Limits& limits) {
    std::printf("%-34s", work.name.c_str());
    for (const bool half : {false, true}) {
        const Net net(model_of(work, half));
        double moved = net.output_elements();
        for (const Shape& shape : work.inputs) moved += elements(shape);
        double constants = 0; // which have 32 bits
        for (const Shape& shape : work.constants) constants += elements(shape);
        // Halving the bits halves what inputs and outputs weigh, while the constants are counted
        // with four bytes in both cases.
        const double by_memory = (moved * (half ? 2 : 4) + constants * 4) / limits.copies;
        const double by_products = net.output_elements() * work.products / limits.products;
        const double taken = net.kernel_time();
        // The slower of the two limits is the one that binds, so it gives the percentage and its
        // name is printed.
        std::printf(" %8.2f ms %5.0f%% %s", taken, 100 * std::max(by_memory, by_products) / taken,
                    by_products > by_memory ? "arithmetic" : "memory    ");
    }
    std::printf("\n");
}

// Makes a setter for one kind of record fit Work::set. Nothing checks the cast, so Record must be
// the one that belongs to the operator's type. The setter is captured by value and can therefore
// outlive the function that made it.
template <class Record, class Set> auto with(Set set) {
    return [=](KelN_Layer& layer) { set(reinterpret_cast<Record&>(layer)); };
}

// Products are counted for each element of the output: 16 inputs and a kernel of 3 give 144. A
// transposed convolution has stride x stride times as many output places as input places, so 64
// inputs, a kernel of 2 and a stride of 2 give 64 x 4 / 4 = 64. Taking inputs as double first
// keeps the divisions exact.
template <class Record>
Work convolution(const char* name, Op type, std::uint32_t inputs, std::uint32_t outputs, std::uint32_t side,
                 std::uint32_t kernel, std::uint32_t stride, std::uint32_t groups = 1) {
    const double products = double(inputs) / groups * kernel * kernel / (type == Op::DeConv ? stride * stride : 1);
    return {name,
            type,
            {{1, inputs, side, side, 1}},
            with<Record>([=](Record& conv) {
                conv.channels = outputs;
                conv.groups = groups;
                conv.kernel_h = conv.kernel_w = kernel;
                conv.stride_h = conv.stride_w = stride;
                // The transposed layers keep the padding the writer gave them.
                if (type == Op::Conv)
                    conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = static_cast<int>(kernel / 2);
            }),
            {{outputs, inputs / groups, kernel, kernel, 1}},
            products};
}

std::vector<Work> operators() {
    // These are pointers to functions, which carry no default arguments, so the number of groups
    // has to be written out in the list below.
    const auto conv = convolution<KelN_ConvLayer>;
    const auto deconv = convolution<KelN_DeConvLayer>;
    const Shape maps{1, 32, 512, 512, 1}, quarter{1, 32, 256, 256, 1}, channels{1, 32, 1, 1, 1};
    // A kernel of 0 stands for a mean over the whole plane. It is then stored as 1, so that no
    // size or stride is 0, and the global flag says what is meant. The stride equals the kernel,
    // so windows do not overlap.
    const auto pool = [](std::uint32_t kernel, std::uint32_t method) {
        return with<KelN_PoolingLayer>([=](KelN_PoolingLayer& layer) {
            layer.kernel_h = layer.kernel_w = layer.stride_h = layer.stride_w = std::max(kernel, 1u);
            layer.global = kernel == 0;
            layer.method = method;
        });
    };
    // The numbers index the shape: 1 is the channels, 2 and 3 are the rows and columns. The list
    // is copied into the setter, which runs after this function has returned.
    const auto sum_over = [](std::vector<int> axes) {
        return with<KelN_ReductionLayer>([=](KelN_ReductionLayer& reduction) {
            reduction.operation = KelN_ReductionLayer::kSum;
            for (const int axis : axes) reduction.reduces[axis] = 1;
        });
    };
    return {
        conv("convolution 3 x 3, 16 to 16", Op::Conv, 16, 16, 512, 3, 1, 1),
        conv("convolution 3 x 3, 64 to 64", Op::Conv, 64, 64, 128, 3, 1, 1),
        conv("convolution 3 x 3 / 2", Op::Conv, 32, 32, 256, 3, 2, 1),
        conv("convolution 1 x 1", Op::Conv, 64, 64, 256, 1, 1, 1),
        conv("convolution 5 x 5", Op::Conv, 32, 32, 128, 5, 1, 1),
        conv("convolution 3 x 3, 4 groups", Op::Conv, 64, 64, 128, 3, 1, 4),
        conv("convolution 3 x 3 by channel", Op::Conv, 64, 64, 256, 3, 1, 64),
        conv("convolution 5 x 5 / 2 by channel", Op::Conv, 64, 64, 256, 5, 2, 64),
        deconv("transposed 2 x 2 / 2", Op::DeConv, 64, 64, 128, 2, 2, 1),
        deconv("transposed 4 x 4 / 2", Op::DeConv, 32, 32, 128, 4, 2, 1),
        deconv("transposed 4 x 4 / 4", Op::DeConv, 32, 32, 64, 4, 4, 1),
        {"inner product, 4096 to 1000",
         Op::InnerProduct,
         {{8, 64, 8, 8, 1}},
         with<KelN_InnerProductLayer>([](KelN_InnerProductLayer& p) {
             // Each of the 8 items in the batch is read as 64 x 8 x 8 = 4096 numbers, which is
             // also the second size of the weights and the number of products for an output.
             p.channels = 1000;
             p.height = p.width = 1;
         }),
         {{1000, 4096, 1, 1, 1}},
         4096},
        {"matrices of 512 x 512", Op::MatMul, {{1, 4, 512, 512, 1}, {1, 4, 512, 512, 1}}, [](KelN_Layer&) {}, {}, 512},
        {"sum of two", Op::Eltwise, {maps, maps}, with<KelN_EltwiseLayer>([](KelN_EltwiseLayer& sum) {
             sum.method = KelN_EltwiseLayer::kSum;
         })},
        {"channels times their factors", Op::Eltwise, {maps, channels}},
        {"ReLU", Op::ReLU, {maps}},
        {"sigmoid", Op::Sigmoid, {maps}},
        {"hard-swish", Op::HardSwish, {maps}},
        {"softmax over channels", Op::Softmax, {maps}, with<KelN_SoftmaxLayer>([](KelN_SoftmaxLayer& softmax) {
             softmax.axis = kC;
         })},
        {"concatenation", Op::Concat, {quarter, quarter}, with<KelN_ConcatLayer>([](KelN_ConcatLayer& concat) {
             concat.axis = kC;
         })},
        {"average 2 x 2 / 2", Op::Pooling, {maps}, pool(2, kAverage)},
        {"maximum 3 x 3 / 3", Op::Pooling, {maps}, pool(3, kMaximum)},
        {"average of planes", Op::Pooling, {maps}, pool(0, kAverage)},
        {"instance normalisation", Op::InstanceNorm, {maps}},
        {"sum over channels", Op::Reduction, {maps}, sum_over({1})},
        {"sum over planes", Op::Reduction, {maps}, sum_over({2, 3})},
        {"channels last", Op::Permute, {maps}},
        {"columns become rows", Op::Transpose, {maps}, with<KelN_TransposeLayer>([](KelN_TransposeLayer& transpose) {
             const std::uint32_t order[] = {0, 1, 3, 2};
             std::copy_n(order, 4, transpose.order);
         })},
        {"depth to space", Op::Depth2Space, {maps}, with<KelN_Depth2SpaceLayer>([](KelN_Depth2SpaceLayer& blocks) {
             blocks.block = 2;
         })},
        {"bilinear to twice the size",
         Op::ResizeBilinear,
         {quarter},
         with<KelN_ResizeBilinearLayer>([](KelN_ResizeBilinearLayer& resize) {
             resize.half_pixels = 1;
             resize.height = resize.width = 512;
         })},
        {"nearest to twice the size", Op::UpSample, {quarter}},
    };
}

// The denoiser's network, beside the tensor processor's stand-in.
void compare_networks() {
    constexpr std::uint32_t kSide = 512;
    const std::span<const std::uint8_t> blob = quietnet::network(11);
    platform::Network other(blob.data(), blob.size());
    std::vector<std::uint16_t> from(kSide * kSide * 4, 20000), to(from.size());
    // Processor time over all cores, like the GPU's below, so that the number of threads does not
    // decide the comparison.
    const double reference = least_processor_time([&] { other.run(from.data(), to.data()); }, 10);
    std::printf("\ndenoiser, a tile of 512 x 512: oneDNN %.0f ms", reference);
    const tools::Graph graph(tools::DenoiserExporter(blob, kSide).model(), {});
    // The graph is made once and packed for each width of number, so both nets compute the same
    // network.
    for (const bool half : {false, true}) {
        const Net net(tools::pack(graph, {.runner = kRunnerOpenCl, .half = half}).model);
        // Times the whole run, with carrying the data in and out, whereas measure leaves those
        // kernels out. The least of ten also passes over a slow first run.
        const double taken = least_processor_time([&] { net.run(); }, 10);
        // The factor is the GPU's time over the reference, so above 1 the GPU is slower.
        std::printf(", GPU with %d bits %.0f ms (%.2f x)", half ? 16 : 32, taken, taken / reference);
    }
    std::printf("\n");
}

} // namespace
} // namespace nyxe::engine

// gpu_bench [WORD]: only what contains the word
int main(int count, char** words) try {
    using namespace nyxe::engine;
    // An empty word is found in each name, so without an argument all operators and the networks
    // are measured.
    const std::string wanted = count > 1 ? words[1] : "";
    const Limits limits;
    std::printf("a core copies %.1f GB/s and does %.1f thousand million products a second\n\n", 1e-6 * limits.copies,
                1e-6 * limits.products);
    std::printf("%-34s %11s %-16s %11s of the possible\n", "", "32 bits", " of the possible", "16 bits");
    for (const Work& work : operators())
        if (work.name.find(wanted) != std::string::npos) measure(work, limits);
    // Asks whether "denoiser" contains the word, so a part such as "noise" selects it too.
    if (std::string("denoiser").find(wanted) != std::string::npos) compare_networks();
    return 0;
} catch (const std::exception& problem) {
    // Reached when Net throws, for instance because no network can be made on this machine. Lines
    // already printed remain, and the exit code tells of the failure.
    std::fprintf(stderr, "%s\n", problem.what());
    return 1;
}
