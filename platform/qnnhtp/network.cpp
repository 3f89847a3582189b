#include "qnnhtp/network.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <string>

#include <omp.h>

namespace platform {
namespace {

using Memory = dnnl::memory;
using dnnl::algorithm;
using dnnl::prop_kind;

constexpr int kLargest = 4096; // sides and channel counts beyond it are damage
constexpr float kOne = 65535;

void require(bool met, const char* what) {
    if (!met) throw std::invalid_argument(std::string("UPNA blob: ") + what);
}

// A 16-bit float's value. Its exponent has another offset, which the product mends, for the smallest numbers too.
float widen(std::uint16_t half) {
    const float magnitude = std::bit_cast<float>((half & 0x7FFFu) << 13) * 0x1p112f;
    return (half & 0x8000u) != 0 ? -magnitude : magnitude;
}

Memory::desc floats(Memory::dims dims, Memory::format_tag layout) { return {dims, Memory::data_type::f32, layout}; }

struct Shape {
    int channels = 0; // 0: nothing written yet
    int side = 0;

    bool operator==(const Shape&) const = default;
    // Interleaved channels: the vector units like them as much as any other layout, and input and output have it.
    Memory::desc desc() const { return floats({1, channels, side, side}, Memory::format_tag::nhwc); }
};

std::size_t floats_in(const Shape& shape) { return std::size_t{1} * shape.channels * shape.side * shape.side; }

// Keeps the library's work on the calling thread, which must hold when a layer is planned and when it runs: the three
// jobs are all the threads we take, and whoever works beside them keeps the other cores.
class OneThread {
public:
    OneThread() : before_(omp_get_max_threads()) { omp_set_num_threads(1); }
    ~OneThread() { omp_set_num_threads(before_); }
    OneThread(const OneThread&) = delete;
    OneThread& operator=(const OneThread&) = delete;

private:
    int before_;
};

float* values_of(const Memory& memory) { return static_cast<float*>(memory.get_data_handle()); }

// From cells of 2 x 2 to rows. A cell's upper two samples lie together in it, and so do they in their row.
void spread(const float* cells, float* rows, const UpnaLayer& layer, int side) {
    const int half = 2 * layer.channels, row = half * side;
    const float least = layer.positive ? 0 : -std::numeric_limits<float>::infinity();
    for (int line = 0; line < 2 * side; ++line) {
        const float* from = cells + static_cast<std::ptrdiff_t>(line / 2) * 2 * row + line % 2 * half;
        float* to = rows + static_cast<std::ptrdiff_t>(line) * row;
        for (int x = 0; x < side; ++x, from += 2 * half, to += half)
            for (int i = 0; i < half; ++i) to[i] = std::max(from[i], least) + (layer.adds ? to[i] : 0);
    }
}

// Where the results of layers lie in a job's memory. Those that are never needed at the same time share a place.
class Places {
public:
    // Of a result that layer `step` writes. Sizes and places count floats.
    int add(int step, std::size_t size) {
        constexpr std::size_t kLine = 16;
        size = (size + kLine - 1) / kLine * kLine;
        results_.push_back({step, step, size, 0});
        return static_cast<int>(results_.size()) - 1;
    }
    void keep_until(int result, int step) { at(result).last = std::max(at(result).last, step); }

    // Gives the largest results the first choice. Returns how much there is to hold.
    std::size_t arrange() {
        std::vector<Result*> placed, left;
        for (Result& result : results_) left.push_back(&result);
        std::stable_sort(left.begin(), left.end(), [](const Result* a, const Result* b) { return a->size > b->size; });
        std::size_t end = 0;
        for (Result* result : left) {
            for (const Result* other : placed) // from the lowest place up
                if (result->meets(*other)) result->place = other->place + other->size;
            placed.insert(std::upper_bound(placed.begin(), placed.end(), result,
                                           [](const Result* a, const Result* b) { return a->place < b->place; }),
                          result);
            end = std::max(end, result->place + result->size);
        }
        return end;
    }
    int count() const { return static_cast<int>(results_.size()); }
    std::size_t place(int result) const { return results_[static_cast<std::size_t>(result)].place; }

private:
    struct Result {
        int first, last; // steps
        std::size_t size, place;

        bool meets(const Result& other) const {
            return first <= other.last && other.first <= last && place < other.place + other.size &&
                   other.place < place + size;
        }
    };
    Result& at(int result) { return results_[static_cast<std::size_t>(result)]; }

    std::vector<Result> results_;
};

} // namespace

class Network::Builder {
public:
    Builder(Network& network, const void* blob, std::int64_t bytes)
        : network_(network), at_(static_cast<const std::uint8_t*>(blob)), left_(bytes), stream_(network.engine_) {}

    void build() {
        const auto header = read<UpnaHeader>();
        require(std::memcmp(header.magic, "UPNA", 4) == 0 && header.version == 1, "not one of this version");
        require(header.size > 0 && header.size <= kLargest && header.channels > 0 && header.channels <= kLargest &&
                    header.tensors > 0 && header.tensors <= kLargest && header.layers > 0 && header.layers <= kLargest,
                "sizes out of range");
        network_.size_ = header.size;
        network_.channels_ = header.channels;
        shapes_.resize(static_cast<std::size_t>(header.tensors));
        results_.resize(shapes_.size());
        shapes_[0] = {header.channels, header.size};
        results_[0] = network_.input_ = places_.add(0, floats_in(shapes_[0]));

        std::vector<UpnaLayer> layers(static_cast<std::size_t>(header.layers));
        for (UpnaLayer& layer : layers) layer = read<UpnaLayer>();
        for (const UpnaLayer& layer : layers) add(layer);
        require(left_ == 0, "bytes after the last weight");
        require(shapes_[0] == Shape{header.channels, header.size}, "output and input differ");
        for (const Shape& shape : shapes_) require(shape.channels > 0, "a tensor that no layer writes");
        network_.output_ = results_[0];
        places_.keep_until(results_[0], header.layers);
        const auto needed = static_cast<Memory::dim>(places_.arrange());
        for (int result = 0; result < places_.count(); ++result) network_.places_.push_back(places_.place(result));
        for (Job& job : network_.jobs_) {
            job.results = Memory(floats({needed}, Memory::format_tag::a), network_.engine_);
            job.scratch = Memory({{std::max<Memory::dim>(scratch_, 1)}, Memory::data_type::u8, Memory::format_tag::a},
                                 network_.engine_);
        }
    }

private:
    template <class T> T read() {
        require(left_ >= static_cast<std::int64_t>(sizeof(T)), "cut short");
        T value;
        std::memcpy(&value, at_, sizeof value);
        at_ += sizeof value;
        left_ -= static_cast<std::int64_t>(sizeof value);
        return value;
    }

    // Weights in the blob's plain order.
    Memory read_weights(const Memory::desc& desc) {
        Memory weights(desc, network_.engine_);
        const std::size_t count = desc.get_size() / sizeof(float);
        require(left_ / 2 >= static_cast<std::int64_t>(count), "cut short");
        for (std::size_t i = 0; i < count; ++i) values_of(weights)[i] = widen(read<std::uint16_t>());
        return weights;
    }

    Memory arranged(Memory weights, const Memory::desc& wanted) {
        if (weights.get_desc() == wanted) return weights;
        Memory result(wanted, network_.engine_);
        dnnl::reorder(weights, result).execute(stream_, weights, result);
        stream_.wait();
        return result;
    }

    dnnl::primitive_attr attributes(const UpnaLayer& layer) const {
        dnnl::post_ops after;
        if (layer.positive) after.append_eltwise(1, algorithm::eltwise_relu, 0, 0);
        if (layer.adds) after.append_sum();
        dnnl::primitive_attr result;
        result.set_post_ops(after);
        result.set_scratchpad_mode(dnnl::scratchpad_mode::user); // one for each job, so that they can run at once
        return result;
    }

    void add(const UpnaLayer& layer) {
        const int tensors = static_cast<int>(shapes_.size());
        require(layer.from >= 0 && layer.from < tensors && layer.to >= 0 && layer.to < tensors &&
                    layer.from != layer.to && layer.channels > 0 && layer.channels <= kLargest,
                "a layer with impossible numbers");
        const Shape from = shapes_[static_cast<std::size_t>(layer.from)];
        require(from.channels > 0, "a layer that reads what none has written");
        Shape to = {layer.channels, from.side};
        if (layer.kind == UpnaLayer::kAverage) to.side /= 2;
        if (layer.kind == UpnaLayer::kDeconvolution) to.side *= 2;
        require(to.side > 0 && to.side <= kLargest, "a layer with impossible numbers");
        Shape& target = shapes_[static_cast<std::size_t>(layer.to)];
        require(target == to || (target.channels == 0 && !layer.adds), "tensors that change their shape");
        target = to;
        const int step = static_cast<int>(network_.steps_.size());
        const int source = results_[static_cast<std::size_t>(layer.from)];
        int& result = results_[static_cast<std::size_t>(layer.to)];
        if (!layer.adds) result = places_.add(step, floats_in(to));
        places_.keep_until(source, step);
        places_.keep_until(result, step);
        route_ = {source, result, result};

        switch (layer.kind) {
        case UpnaLayer::kConvolution: return add_convolution(layer, from, to);
        case UpnaLayer::kAverage: return add_average(layer, from, to);
        case UpnaLayer::kDeconvolution: return add_deconvolution(layer, from, to);
        }
        require(false, "an unknown kind of layer");
    }

    void add_convolution(const UpnaLayer& layer, const Shape& from, const Shape& to) {
        require(layer.kernel > 0 && layer.kernel < 16 && layer.kernel % 2 == 1, "a layer with impossible numbers");
        convolve(layer, from, to, layer.kernel, attributes(layer));
    }

    // Every sample becomes a cell of 2 x 2 samples: a convolution makes the cells, spread() puts them into their rows.
    void add_deconvolution(const UpnaLayer& layer, const Shape& from, const Shape& to) {
        route_.cells = places_.add(static_cast<int>(network_.steps_.size()), floats_in(to));
        convolve(layer, from, {4 * to.channels, from.side}, 1, attributes({}));
    }

    void convolve(const UpnaLayer& layer, const Shape& from, const Shape& to, int kernel,
                  const dnnl::primitive_attr& how) {
        const Memory::dims sizes = {to.channels, from.channels, kernel, kernel};
        const Memory::dim border = kernel / 2;
        const Memory::desc bias = floats({to.channels}, Memory::format_tag::a);
        const dnnl::convolution_forward::desc desc(prop_kind::forward_inference, algorithm::convolution_direct,
                                                   from.desc(), floats(sizes, Memory::format_tag::any), bias, to.desc(),
                                                   {1, 1}, {border, border}, {border, border});
        const dnnl::convolution_forward::primitive_desc chosen(desc, how, network_.engine_);
        const Memory weights = arranged(read_weights(floats(sizes, Memory::format_tag::oihw)), chosen.weights_desc());
        keep(layer, from, to, dnnl::convolution_forward(chosen), chosen.scratchpad_desc(), weights, read_weights(bias));
    }

    void add_average(const UpnaLayer& layer, const Shape& from, const Shape& to) {
        require(from.side % 2 == 0 && from.channels == to.channels && !layer.positive && !layer.adds,
                "a layer with impossible numbers");
        const dnnl::pooling_forward::desc desc(prop_kind::forward_inference, algorithm::pooling_avg_exclude_padding,
                                               from.desc(), to.desc(), {2, 2}, {2, 2}, {0, 0}, {0, 0});
        const dnnl::pooling_forward::primitive_desc chosen(desc, attributes(layer), network_.engine_);
        keep(layer, from, to, dnnl::pooling_forward(chosen), chosen.scratchpad_desc(), {}, {});
    }

    void keep(const UpnaLayer& layer, const Shape& from, const Shape& to, const dnnl::primitive& primitive,
              const Memory::desc& scratch, const Memory& weights, const Memory& bias) {
        scratch_ = std::max(scratch_, static_cast<Memory::dim>(scratch.get_size()));
        network_.steps_.push_back({layer, from.side, from.desc(), to.desc(), route_, primitive, weights, bias});
    }

    Network& network_;
    const std::uint8_t* at_;
    std::int64_t left_;
    dnnl::stream stream_;
    std::vector<Shape> shapes_; // of the tensors
    std::vector<int> results_;  // what the tensors hold at this step
    Places places_;
    Route route_ = {}; // of this step
    Memory::dim scratch_ = 0;
};

Network::Network(const void* blob, std::int64_t bytes) {
    require(blob != nullptr && bytes > 0, "nothing there");
    const OneThread one_thread;
    Builder(*this, blob, bytes).build();
}

void Network::run(int job, const std::uint16_t* input, std::uint16_t* output) {
    const OneThread one_thread;
    const Job& own = jobs_[static_cast<std::size_t>(job)];
    const int count = size_ * size_ * channels_;
    const auto at = [&](int result) { return values_of(own.results) + places_[static_cast<std::size_t>(result)]; };
    const auto memory = [&](const Memory::desc& desc, int result) { return Memory(desc, engine_, at(result)); };
    float* values = at(input_);
    for (int i = 0; i < count; ++i) values[i] = static_cast<float>(input[i]) * (1 / kOne);

    dnnl::stream stream(engine_);
    for (const Step& step : steps_) {
        std::unordered_map<int, Memory> arguments = {{DNNL_ARG_SRC, memory(step.source, step.route.source)},
                                                     {DNNL_ARG_DST, memory(step.target, step.route.cells)},
                                                     {DNNL_ARG_SCRATCHPAD, own.scratch}};
        if (step.weights) {
            arguments[DNNL_ARG_WEIGHTS] = step.weights;
            arguments[DNNL_ARG_BIAS] = step.bias;
        }
        step.primitive.execute(stream, arguments);
        if (step.layer.kind != UpnaLayer::kDeconvolution) continue;
        stream.wait();
        spread(at(step.route.cells), at(step.route.target), step.layer, step.side);
    }
    stream.wait();
    values = at(output_);
    for (int i = 0; i < count; ++i)
        output[i] = static_cast<std::uint16_t>(std::clamp(values[i], 0.0f, 1.0f) * kOne + 0.5f);
}

} // namespace platform
