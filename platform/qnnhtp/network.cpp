#include "qnnhtp/network.h"

#include <algorithm>
#include <limits>

#include "qnnhtp/one_thread.h"

namespace platform {
namespace {

using Memory = dnnl::memory;

constexpr float kOne = 65535;

// From `lines` lines of 2 x 2 cells to rows. A cell's upper two samples lie together in it, and so do they in their
// row.
void spread(const float* cells, float* rows, const UpnaLayer& layer, int side, int lines) {
    const int half = 2 * layer.channels, row = half * side;
    const float least = layer.positive ? 0 : -std::numeric_limits<float>::infinity();
    for (int line = 0; line < 2 * lines; ++line) {
        const float* from = cells + static_cast<std::ptrdiff_t>(line / 2) * 2 * row + line % 2 * half;
        float* to = rows + static_cast<std::ptrdiff_t>(line) * row;
        for (int x = 0; x < side; ++x, from += 2 * half, to += half)
            for (int i = 0; i < half; ++i) to[i] = std::max(from[i], least) + (layer.adds ? to[i] : 0);
    }
}

} // namespace

// One tile on its way through the network.
class Network::Run {
public:
    Run(const Network& network, const Job& job, const std::uint16_t* input)
        : network_(network), job_(job), input_(input), stream_(network.engine_) {
        read_input(network.input_);
    }

    // The first row of a result.
    float* at(int result, const TileShape& shape) const {
        return place(result) + shape.row() * static_cast<std::size_t>(network_.edge_);
    }

    void take(const Step& step) {
        const float* source = at(step.route.source, step.from);
        float* target = at(step.route.target, step.to);
        if (step.route.adds_to_input) read_input(step.route.target);
        if (step.first.border > 0) clear_edges(at(step.route.source, step.from), step.from);
        switch (step.layer.kind) {
        case UpnaLayer::kConvolution:
            return step.second.border > 0 ? convolve_twice(step, source, target) : convolve(step, source, target);
        case UpnaLayer::kAverage: return average(step, source, target);
        case UpnaLayer::kDeconvolution: return deconvolve(step, source, target);
        }
    }

private:
    float* place(int result) const {
        return values_of(job_.results) + network_.places_[static_cast<std::size_t>(result)];
    }
    Memory memory(const Memory::desc& desc, const float* values) const {
        return Memory(desc, network_.engine_, const_cast<float*>(values));
    }

    void read_input(int result) const {
        const TileShape shape = network_.shape();
        std::transform(input_, input_ + shape.rows(shape.side), at(result, shape),
                       [](std::uint16_t value) { return static_cast<float>(value) * (1 / kOne); });
    }

    // Beyond the tile there is nothing.
    void clear_edges(float* rows, const TileShape& shape) const {
        const std::size_t edge = shape.row() * static_cast<std::size_t>(network_.edge_);
        std::fill_n(rows - edge, edge, 0.0f);
        std::fill_n(rows + shape.row() * static_cast<std::size_t>(shape.side), edge, 0.0f);
    }

    // `source` starts with the rows before the first that `target` gets.
    void filter(const Filter& filter, const Band& band, const float* source, float* target) {
        band.primitive.execute(stream_, {{DNNL_ARG_SRC, memory(band.source, source)},
                                         {DNNL_ARG_DST, memory(band.target, target)},
                                         {DNNL_ARG_WEIGHTS, filter.weights},
                                         {DNNL_ARG_BIAS, filter.bias},
                                         {DNNL_ARG_SCRATCHPAD, job_.scratch}});
        stream_.wait();
    }

    void convolve(const Step& step, const float* source, float* target) {
        const Filter& first = step.first;
        for (int y = 0; y < step.to.side; y += first.band.rows)
            filter(first, first.band, source + step.from.rows(y - first.border), target + step.to.rows(y));
    }

    // The second layer follows the first one `border` rows behind, so that it may write where the first one reads.
    void convolve_twice(const Step& step, const float* source, float* target) {
        const Filter &first = step.first, &second = step.second;
        const int border = first.border, rows = first.band.rows;
        const TileShape between = {static_cast<int>(first.bias.get_desc().dims()[0]), step.from.side};
        float* window = place(step.route.between);
        const std::ptrdiff_t old = between.rows(2 * border);
        std::fill_n(window, old, 0.0f);
        for (int y = 0; y < step.to.side; y += rows) {
            filter(first, first.band, source + step.from.rows(y - border), window + old);
            filter(second, second.band, window, target + step.to.rows(y - border));
            std::copy_n(window + between.rows(rows), old, window);
        }
        std::fill_n(window + old, between.rows(border), 0.0f);
        filter(second, second.last, window, target + step.to.rows(step.to.side - border));
    }

    void average(const Step& step, const float* source, float* target) {
        const Band& all = step.first.band;
        all.primitive.execute(stream_, {{DNNL_ARG_SRC, memory(all.source, source)},
                                        {DNNL_ARG_DST, memory(all.target, target)},
                                        {DNNL_ARG_SCRATCHPAD, job_.scratch}});
        stream_.wait();
    }

    void deconvolve(const Step& step, const float* source, float* target) {
        float* cells = place(step.route.between);
        const Band& band = step.first.band;
        for (int y = 0; y < step.from.side; y += band.rows) {
            filter(step.first, band, source + step.from.rows(y), cells);
            spread(cells, target + step.to.rows(2 * y), step.layer, step.from.side, band.rows);
        }
    }

    const Network& network_;
    const Job& job_;
    const std::uint16_t* input_;
    dnnl::stream stream_;
};

void Network::run(int job, const std::uint16_t* input, std::uint16_t* output) {
    const OneThread one_thread;
    Run run(*this, jobs_[static_cast<std::size_t>(job)], input);
    for (const Step& step : steps_) run.take(step);
    const float* values = run.at(output_, shape());
    std::transform(values, values + shape().rows(size_), output,
                   [](float value) { return static_cast<std::uint16_t>(std::clamp(value, 0.0f, 1.0f) * kOne + 0.5f); });
}

} // namespace platform
