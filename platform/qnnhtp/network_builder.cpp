// From a blob to steps that are ready to run.
#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>
#include <string>
#include <thread>

#include "qnnhtp/network.h"
#include "qnnhtp/one_thread.h"
#include "qnnhtp/places.h"

namespace platform {
namespace {

using Memory = dnnl::memory;
using dnnl::algorithm;
using dnnl::prop_kind;

constexpr int kLargest = 4096; // sides and channel counts beyond it are damage
constexpr int kLargestKernel = 15;

void require(bool met, const char* what) {
    if (!met) throw std::invalid_argument(std::string("UPNA blob: ") + what);
}

// A 16-bit float's value. Its exponent has another offset, which the product mends, for the smallest numbers too.
float widen(std::uint16_t half) {
    // Shifted by 13, the mantissa and exponent bits land where a 32-bit float has them, and 2^112
    // makes up for the offsets 15 and 127. 0x3C00 becomes 2^-112 and, after the product, 1.
    const float magnitude = std::bit_cast<float>((half & 0x7FFFu) << 13) * 0x1p112f;
    return (half & 0x8000u) != 0 ? -magnitude : magnitude;
}

Memory::desc floats(Memory::dims dims, Memory::format_tag layout) { return {dims, Memory::data_type::f32, layout}; }

// Interleaved channels: the vector units like them as much as any other layout, and input and output have it. Rows that
// follow each other lie together.
Memory::desc rows_of(const TileShape& shape, int rows) {
    return floats({1, shape.channels, rows, shape.side}, Memory::format_tag::nhwc);
}

// As many rows as a core's cache holds beside their results.
int band_of(const TileShape& shape) {
    constexpr std::size_t kFloats = 1 << 16;
    // Halved only while even, so that the result divides the side and bands fill a tile exactly.
    // 32 channels and side 256 make rows of 8192 floats, and 256 goes down to 8, which is 65536
    // floats. An odd side stays whole, however large.
    int rows = shape.side;
    while (rows % 2 == 0 && shape.row() * static_cast<std::size_t>(rows) > kFloats) rows /= 2;
    return rows;
}

} // namespace

// Reads the blob once from front to back: the header, all layers, then the weights of each layer
// in turn. The order of the read calls is therefore the format. A tensor is a number in the blob
// that several layers may write; a result is a piece of the desk's memory that holds a tensor's
// contents for some steps. results_ leads from one to the other and changes as layers are added.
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
        // Tensor 0 is the input at first, and what it holds after the last layer is the output.
        shapes_[0] = {header.channels, header.size};

        layers_.resize(static_cast<std::size_t>(header.layers));
        for (UpnaLayer& layer : layers_) {
            layer = read<UpnaLayer>();
            // Twice the border, as a pair of convolutions reads that far beyond its rows: kernel 3
            // gives 2, kernel 5 gives 4. All layers are looked at before the first call of
            // with_edges(), which needs the final number.
            if (layer.kind == UpnaLayer::kConvolution) network_.edge_ = std::max(network_.edge_, layer.kernel / 2 * 2);
        }
        // Kernel 15 gives 14 and passes, 17 gives 16 and fails. Even kernels are turned away in
        // add() and add_pair().
        require(network_.edge_ <= kLargestKernel, "a layer with impossible numbers");
        results_[0] = network_.input_ = places_.add(0, with_edges(shapes_[0]));
        for (std::size_t i = 0; i < layers_.size(); ++i)
            if (is_pair(i)) {
                add_pair(layers_[i], layers_[i + 1]);
                ++i;
            } else {
                add(layers_[i]);
            }
        require(left_ == 0, "bytes after the last weight");
        // Run::write() takes the output to have the shape of the tile.
        require(shapes_[0] == TileShape{header.channels, header.size}, "output and input differ");
        for (const TileShape& shape : shapes_) require(shape.channels > 0, "a tensor that no layer writes");
        network_.output_ = results_[0];
        // Pairs make one step of two layers, so there are at most header.layers steps and this
        // number lies behind the last of them: no step may reuse the output's memory.
        places_.keep_until(results_[0], header.layers);
        // Places can be given out only now that plan() has told for every step which results it
        // still needs.
        const auto needed = static_cast<Memory::dim>(places_.arrange());
        for (int result = 0; result < places_.count(); ++result) network_.places_.push_back(places_.place(result));
        // The last check of the blob is behind us, so a damaged one has thrown before this start.
        network_.threads_.start();
        for (Desk& desk : network_.desks_) {
            set_up(desk, needed);
            network_.free_desks_.push_back(&desk);
        }
    }

private:
    // Must follow the last layer, because scratch_ and between_ are the largest needs of all
    // steps. hardware_concurrency() may give 0 when it does not know; one core is made then.
    void set_up(Desk& desk, Memory::dim needed) const {
        const dnnl::engine& engine = network_.engine_;
        desk.results = Memory(floats({needed}, Memory::format_tag::a), engine);
        for (unsigned core = 0; core < std::max(std::thread::hardware_concurrency(), 1u); ++core)
            desk.cores.push_back({dnnl::stream(engine),
                                  Memory({{scratch_}, Memory::data_type::u8, Memory::format_tag::a}, engine),
                                  Memory(floats({between_}, Memory::format_tag::a), engine)});
    }

    template <class T> T read() {
        require(left_ >= static_cast<std::int64_t>(sizeof(T)), "cut short");
        T value;
        // Copied byte by byte, as the place in the blob need not be aligned for T.
        std::memcpy(&value, at_, sizeof value);
        at_ += sizeof value;
        left_ -= static_cast<std::int64_t>(sizeof value);
        return value;
    }

    // Weights in the blob's plain order.
    Memory read_weights(const Memory::desc& desc) {
        Memory weights(desc, network_.engine_);
        const std::size_t count = desc.get_size() / sizeof(float);
        // Each weight takes 2 bytes in the blob and 4 in memory. Checking all of them here spares
        // a start on a tensor that cannot be completed.
        require(left_ / 2 >= static_cast<std::int64_t>(count), "cut short");
        for (std::size_t i = 0; i < count; ++i) values_of(weights)[i] = widen(read<std::uint16_t>());
        return weights;
    }

    Memory arranged(Memory weights, const Memory::desc& wanted) {
        if (weights.get_desc() == wanted) return weights;
        Memory result(wanted, network_.engine_);
        dnnl::reorder(weights, result).execute(stream_, weights, result);
        // The caller drops the plain weights and uses the result at once, so the reorder must be
        // complete.
        stream_.wait();
        return result;
    }

    dnnl::primitive_attr attributes(const UpnaLayer& layer) const {
        dnnl::post_ops after;
        // The order counts: the new value is cut at zero first and then added to what the target
        // holds, just as spread() does it.
        if (layer.positive) after.append_eltwise(1, algorithm::eltwise_relu, 0, 0);
        if (layer.adds) after.append_sum();
        dnnl::primitive_attr result;
        result.set_post_ops(after);
        result.set_scratchpad_mode(dnnl::scratchpad_mode::user); // one for each core, so that they can run at once
        return result;
    }

    std::size_t with_edges(const TileShape& shape) const {
        return shape.row() * static_cast<std::size_t>(shape.side + 2 * network_.edge_);
    }

    // Whether the next layer alone reads what this one writes, and sees as many rows around each. Then a few rows at a
    // time can go through both, and what is between them is never there as a whole.
    bool is_pair(std::size_t index) const {
        if (index + 1 >= layers_.size()) return false;
        const UpnaLayer &first = layers_[index], &second = layers_[index + 1];
        // The first layer may not add, since its target is never there as a whole. Kernel 1 is
        // left out because its border is 0, and Run takes a second border above 0 as the sign of a
        // pair. Tensor 0 is left out because it may be the output.
        if (first.kind != UpnaLayer::kConvolution || second.kind != UpnaLayer::kConvolution || first.adds ||
            first.kernel != second.kernel || first.kernel < 3 || second.from != first.to || first.to == 0)
            return false;
        const auto uses = [&](const UpnaLayer& layer) {
            return layer.from == first.to || (layer.to == first.to && layer.adds);
        };
        for (std::size_t i = index + 2; i < layers_.size(); ++i) {
            // Asked before the break below, so that a layer which adds to the tensor counts as a
            // reader. A plain write ends the search: later layers see the new contents.
            if (uses(layers_[i])) return false;
            if (layers_[i].to == first.to) break;
        }
        return true;
    }

    struct Shapes {
        TileShape from, to;
    };

    // What the layer reads, and what its tensor holds from now on.
    Shapes follow(const UpnaLayer& layer) {
        const int tensors = static_cast<int>(shapes_.size());
        require(layer.from >= 0 && layer.from < tensors && layer.to >= 0 && layer.to < tensors &&
                    layer.from != layer.to && layer.channels > 0 && layer.channels <= kLargest,
                "a layer with impossible numbers");
        const TileShape from = shapes_[static_cast<std::size_t>(layer.from)];
        require(from.channels > 0, "a layer that reads what none has written");
        TileShape to = {layer.channels, from.side};
        if (layer.kind == UpnaLayer::kAverage) to.side /= 2;
        if (layer.kind == UpnaLayer::kDeconvolution) to.side *= 2;
        require(to.side > 0 && to.side <= kLargest, "a layer with impossible numbers");
        TileShape& target = shapes_[static_cast<std::size_t>(layer.to)];
        // A tensor keeps the shape of its first write, and a layer cannot add to one that has not
        // been written.
        require(target == to || (target.channels == 0 && !layer.adds), "tensors that change their shape");
        target = to;
        return {from, to};
    }

    // Where the next step reads and writes. What is added to the input is added to a fresh copy of it, so that nobody
    // must keep the first one that long. So is what two layers add to their source: other cores still read it.
    Route plan(int from, const UpnaLayer& last, const TileShape& to) {
        const int step = static_cast<int>(network_.steps_.size());
        const int source = results_[static_cast<std::size_t>(from)];
        int& result = results_[static_cast<std::size_t>(last.to)];
        const int before = result;
        // A plain layer gets a new result, as does one that adds to the input or to its own
        // source. Any other sum goes straight into the result that is there, and then start equals
        // target and Run copies nothing.
        if (!last.adds || before == network_.input_ || before == source) result = places_.add(step, with_edges(to));
        places_.keep_until(source, step);
        // Holds the target for this step even if no later one reads it.
        places_.keep_until(result, step);
        return {source, result, !last.adds ? result : before == network_.input_ ? Route::kTile : before};
    }

    void add(const UpnaLayer& layer) {
        const auto [from, to] = follow(layer);
        Step step = {layer, from, {}, to, 0, {}, {}, {}};
        switch (layer.kind) {
        case UpnaLayer::kConvolution:
            // An odd kernel has kernel / 2 rows and columns on each side of its middle, so the
            // side stays the same.
            require(layer.kernel > 0 && layer.kernel % 2 == 1, "a layer with impossible numbers");
            step.first = filter(from, to, layer.kernel, attributes(layer), band_of(to));
            break;
        case UpnaLayer::kAverage: step.first.band = average(layer, from, to); break;
        case UpnaLayer::kDeconvolution: {
            // Every sample becomes a cell of 2 x 2 samples: a convolution makes the cells, spread() puts them into
            // their rows.
            step.between = {4 * to.channels, from.side};
            // Built without the cut at zero and the sum, which spread() carries out when the
            // samples are in their rows. The target does not have the layout of the cells, so the
            // library could not add to it here.
            step.first = filter(from, step.between, 1, attributes({}), band_of(step.between));
            need_between(step.between, step.first.band.rows);
            break;
        }
        default: require(false, "an unknown kind of layer");
        }
        step.rows = step.first.band.rows;
        // plan() takes the number of steps so far as this step's number, so it must come before
        // the push.
        step.route = plan(layer.from, layer, to);
        network_.steps_.push_back(std::move(step));
    }

    void add_pair(const UpnaLayer& first, const UpnaLayer& second) {
        // One check is enough: is_pair() has made sure that both kernels are equal.
        require(first.kernel % 2 == 1, "a layer with impossible numbers");
        const auto [from, between] = follow(first);
        const TileShape to = follow(second).to;
        const int rows = band_of(between);
        Step step = {second, from, between, to, 0, {}, {}, {}};
        // The first layer's weights lie before the second's in the blob, so these two lines cannot
        // change places.
        step.first = filter(from, between, first.kernel, attributes(first), rows);
        step.second = filter(between, to, second.kernel, attributes(second), rows);
        // Room for the window in convolve_twice(): the new rows and those kept from the band
        // before.
        need_between(between, rows + 2 * step.first.border);
        // Each core begins with rows that its neighbour makes as well: parts are large, but enough for all.
        constexpr int kParts = 16;
        // A part must be a multiple of `rows`, the stride of convolve_twice(), and divide the
        // side. Side 512 with 4 rows gives max(8, 32) = 32, thus 16 parts; with 64 rows it gives
        // 128, thus 4. If `rows` is the whole side, a single part is left.
        step.rows = std::min(std::max(2 * rows, to.side / kParts), to.side);
        while (to.side % step.rows != 0) step.rows += rows;
        // Joins the first layer's source to the second one's target. The tensor between them gets
        // no result; is_pair() has seen that nobody reads it before it is written again.
        step.route = plan(first.from, second, to);
        network_.steps_.push_back(std::move(step));
    }

    Filter filter(const TileShape& from, const TileShape& to, int kernel, const dnnl::primitive_attr& how, int rows) {
        const Memory::dims sizes = {to.channels, from.channels, kernel, kernel};
        const Memory plain = read_weights(floats(sizes, Memory::format_tag::oihw));
        Filter result;
        result.border = kernel / 2;
        result.bias = read_weights(floats({to.channels}, Memory::format_tag::a));
        // Leaves the layout of the weights to the library for the first primitive. rows_at_once()
        // then stores the choice here, so that the lead is built for the same layout and one copy
        // of the weights serves both.
        Memory::desc layout = floats(sizes, Memory::format_tag::any);
        const auto rows_at_once = [&](int count) {
            // The source has `border` more rows above and below, which Run must have in memory, so
            // the padding is 0 in height. To the left and right the library pads with `border`
            // zeros itself.
            const Memory::desc source = rows_of(from, count + 2 * result.border), target = rows_of(to, count);
            const dnnl::convolution_forward::desc desc(prop_kind::forward_inference, algorithm::convolution_direct,
                                                       source, layout, result.bias.get_desc(), target, {1, 1},
                                                       {0, result.border}, {0, result.border});
            const dnnl::convolution_forward::primitive_desc chosen(desc, how, network_.engine_);
            layout = chosen.weights_desc();
            need_scratch(chosen.scratchpad_desc());
            return Band{count, source, target, dnnl::convolution_forward(chosen)};
        };
        result.band = rows_at_once(rows);
        if (result.border > 0) result.lead = rows_at_once(2 * result.border);
        // Must come after the primitives, when `layout` is no longer open.
        result.weights = arranged(plain, layout);
        return result;
    }

    Band average(const UpnaLayer& layer, const TileShape& from, const TileShape& to) {
        // An odd side would leave a last row and column without a partner. The cut at zero and the
        // sum are refused, so attributes() adds just the scratchpad mode.
        require(from.side % 2 == 0 && from.channels == to.channels && !layer.positive && !layer.adds,
                "a layer with impossible numbers");
        const int rows = band_of(to);
        // `rows` counts target rows, and each takes two of the source; Run::take() therefore reads
        // from 2 * row.
        const Memory::desc source = rows_of(from, 2 * rows), target = rows_of(to, rows);
        const dnnl::pooling_forward::desc desc(prop_kind::forward_inference, algorithm::pooling_avg_exclude_padding,
                                               source, target, {2, 2}, {2, 2}, {0, 0}, {0, 0});
        const dnnl::pooling_forward::primitive_desc chosen(desc, attributes(layer), network_.engine_);
        need_scratch(chosen.scratchpad_desc());
        return {rows, source, target, dnnl::pooling_forward(chosen)};
    }

    void need_between(const TileShape& shape, int rows) {
        // A core works on one step at a time, so one buffer of the largest size serves all of
        // them.
        between_ = std::max(between_, static_cast<Memory::dim>(shape.rows(rows)));
    }
    void need_scratch(const Memory::desc& scratch) {
        scratch_ = std::max(scratch_, static_cast<Memory::dim>(scratch.get_size()));
    }

    Network& network_;
    const std::uint8_t* at_;
    std::int64_t left_;
    dnnl::stream stream_;
    std::vector<UpnaLayer> layers_;
    std::vector<TileShape> shapes_; // of the tensors
    std::vector<int> results_;      // what the tensors hold at this step
    Places places_;
    Memory::dim scratch_ = 1; // bytes that each core needs
    Memory::dim between_ = 1; // floats, of the same
};

Network::Network(const void* blob, std::int64_t bytes) {
    require(blob != nullptr && bytes > 0, "nothing there");
    const OneThread one_thread;
    // Weights are widened into memory of their own and the builder ends with this statement, so
    // the caller may release the blob once the constructor returns.
    Builder(*this, blob, bytes).build();
}

} // namespace platform
