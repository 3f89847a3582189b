#include "qnnhtp/network.h"

#include <algorithm>
#include <atomic>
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
    Run(Network& network, const std::uint16_t* input) : network_(network), input_(input), desk_(take_desk(network)) {
        const TileShape shape = network.shape();
        share(shape.side, [&](Core&, int y) { read_input(network.input_, y, 1); });
    }

    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;
    ~Run() {
        {
            const std::lock_guard guard(network_.lock_);
            network_.free_desks_.push_back(&desk_);
        }
        network_.freed_.notify_one();
    }

    void take(const Step& step) {
        if (step.filter.border > 0) clear_edges(at(step.route.source, step.from, 0), step.from);
        const int rows = step.layer.kind == UpnaLayer::kDeconvolution ? step.from.side : step.to.side;
        share(rows / step.band.rows, [&](Core& core, int band) { take(step, core, band * step.band.rows); });
    }

    void write(std::uint16_t* output) const {
        const TileShape shape = network_.shape();
        share(shape.side, [&](Core&, int y) {
            const float* values = at(network_.output_, shape, y);
            std::transform(values, values + shape.row(), output + shape.rows(y), [](float value) {
                return static_cast<std::uint16_t>(std::clamp(value, 0.0f, 1.0f) * kOne + 0.5f);
            });
        });
    }

private:
    static Desk& take_desk(Network& network) {
        std::unique_lock guard(network.lock_);
        network.freed_.wait(guard, [&] { return !network.free_desks_.empty(); });
        Desk* const desk = network.free_desks_.back();
        network.free_desks_.pop_back();
        return *desk;
    }

    float* at(int result, const TileShape& shape, int row) const {
        return values_of(desk_.results) + network_.places_[static_cast<std::size_t>(result)] +
               shape.rows(network_.edge_ + row);
    }
    Memory memory(const Memory::desc& desc, const float* values) const {
        return Memory(desc, network_.engine_, const_cast<float*>(values));
    }

    // Calls body(core, index) for 0..count, on as many threads as there are cores.
    template <class Body> void share(int count, const Body& body) const {
        std::atomic<int> next = 0;
        const auto work = [&](int begin, int end) {
            const OneThread one_thread;
            for (int core = begin; core < end; ++core)
                for (int index = next++; index < count; index = next++)
                    body(desk_.cores[static_cast<std::size_t>(core)], index);
        };
        network_.threads_.run(
            static_cast<int>(desk_.cores.size()), 1,
            [](void* shared, int begin, int end) { (*static_cast<decltype(work)*>(shared))(begin, end); },
            const_cast<void*>(static_cast<const void*>(&work)));
    }

    void read_input(int result, int first, int rows) const {
        const TileShape shape = network_.shape();
        std::transform(input_ + shape.rows(first), input_ + shape.rows(first + rows), at(result, shape, first),
                       [](std::uint16_t value) { return static_cast<float>(value) * (1 / kOne); });
    }

    // Beyond the tile there is nothing.
    void clear_edges(float* rows, const TileShape& shape) const {
        const std::size_t edge = shape.row() * static_cast<std::size_t>(network_.edge_);
        std::fill_n(rows - edge, edge, 0.0f);
        std::fill_n(rows + shape.rows(shape.side), edge, 0.0f);
    }

    void take(const Step& step, Core& core, int row) const {
        const auto [source, target, adds_to_input] = step.route;
        if (adds_to_input) read_input(target, row, step.band.rows);
        switch (step.layer.kind) {
        case UpnaLayer::kConvolution:
            return make(step, core, at(source, step.from, row - step.filter.border), at(target, step.to, row));
        case UpnaLayer::kAverage: return make(step, core, at(source, step.from, 2 * row), at(target, step.to, row));
        case UpnaLayer::kDeconvolution:
            make(step, core, at(source, step.from, row), values_of(core.cells));
            spread(values_of(core.cells), at(target, step.to, 2 * row), step.layer, step.from.side, step.band.rows);
        }
    }

    void make(const Step& step, Core& core, const float* source, float* target) const {
        step.band.primitive.execute(core.stream, {{DNNL_ARG_SRC, memory(step.band.source, source)},
                                                  {DNNL_ARG_DST, memory(step.band.target, target)},
                                                  {DNNL_ARG_WEIGHTS, step.filter.weights},
                                                  {DNNL_ARG_BIAS, step.filter.bias},
                                                  {DNNL_ARG_SCRATCHPAD, core.scratch}});
        core.stream.wait();
    }

    Network& network_;
    const std::uint16_t* input_;
    Desk& desk_;
};

void Network::run(const std::uint16_t* input, std::uint16_t* output) {
    Run run(*this, input);
    for (const Step& step : steps_) run.take(step);
    run.write(output);
}

} // namespace platform
