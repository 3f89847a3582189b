/*
 * Takes a tile of 16-bit samples through the prepared steps as floats and turns the last result
 * back into samples. Each call has a Run, which holds one desk (the result buffers and what each
 * core needs for itself) from its constructor to its destructor, and waits if none is free. Steps
 * follow each other strictly, while the rows of one step are shared out among the cores. Steps,
 * places and weights are only read here, so calls can share them; the list of free desks is what
 * the lock guards.
 */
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
    // A maximum with minus infinity changes nothing, so one loop serves layers with and without
    // the cut at zero.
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

    // The edges are cleared once, before the cores start, because neighbouring parts read them at
    // the same time. `step.rows` must divide `rows`, or the last rows would be left out.
    void take(const Step& step) {
        if (step.first.border > 0) clear_edges(at(step.route.source, step.from, 0), step.from);
        const int rows = step.layer.kind == UpnaLayer::kDeconvolution ? step.from.side : step.to.side;
        share(rows / step.rows, [&](Core& core, int part) { take(step, core, part * step.rows); });
    }

    void write(std::uint16_t* output) const {
        const TileShape shape = network_.shape();
        share(shape.side, [&](Core&, int y) {
            const float* values = at(network_.output_, shape, y);
            std::transform(values, values + shape.row(), output + shape.rows(y), [](float value) {
                // The half rounds to the nearest: 1 becomes 65535.5 and is cut to 65535, so the
                // clamped value cannot overflow.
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

    // `row` may run from -edge_ to beyond the side, as each result has edge_ spare rows before and
    // behind it.
    float* at(int result, const TileShape& shape, int row) const {
        return values_of(desk_.results) + network_.places_[static_cast<std::size_t>(result)] +
               shape.rows(network_.edge_ + row);
    }
    Memory memory(const Memory::desc& desc, const float* values) const {
        return Memory(desc, network_.engine_, const_cast<float*>(values));
    }

    // Calls body(core, index) for 0..count, on as many threads as there are cores.
    template <class Body> void share(int count, const Body& body) const {
        // A core fetches its next index when it is done with the last one. No order holds between
        // indices, so a body must not need what another index makes.
        std::atomic<int> next = 0;
        const auto work = [&](int begin, int end) {
            const OneThread one_thread;
            for (int core = begin; core < end; ++core)
                for (int index = next++; index < count; index = next++)
                    body(desk_.cores[static_cast<std::size_t>(core)], index);
        };
        // `work` and `next` live in this frame and are passed by address: run() has to be finished
        // with them when it returns.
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

    // The same for some rows, of which `first` may lie above the tile and the last one below it.
    static void clear_outside(float* rows, const TileShape& shape, int first, int count) {
        // With side 8 and 2 rows, first = -1 clears the upper one and first = 7 the lower one.
        const int above = std::clamp(-first, 0, count), below = std::clamp(first + count - shape.side, 0, count);
        std::fill_n(rows, shape.rows(above), 0.0f);
        std::fill_n(rows + shape.rows(count - below), shape.rows(below), 0.0f);
    }

    void take(const Step& step, Core& core, int row) const {
        const auto [source, target, start] = step.route;
        float* const to = at(target, step.to, row);
        // Fills the target with what the layer's sum is added to. If `start` is the target itself,
        // either it holds that already or nothing is added.
        if (start == Route::kTile)
            read_input(target, row, step.rows);
        else if (start != target)
            std::copy_n(at(start, step.to, row), step.to.rows(step.rows), to);
        switch (step.layer.kind) {
        case UpnaLayer::kConvolution:
            if (step.second.border > 0) return convolve_twice(step, core, row);
            return make(step.first, step.first.band, core, at(source, step.from, row - step.first.border), to);
        case UpnaLayer::kAverage: return make(step.first, step.first.band, core, at(source, step.from, 2 * row), to);
        case UpnaLayer::kDeconvolution:
            make(step.first, step.first.band, core, at(source, step.from, row), values_of(core.between));
            // `row` counts source rows here, and each gives two of the target: part row 4 is
            // written from row 8 on.
            spread(values_of(core.between), at(target, step.to, 2 * row), step.layer, step.from.side, step.rows);
        }
    }

    // A few rows at a time go through both layers. The second one sees `border` rows more on each side, of which some
    // come from the rows before.
    void convolve_twice(const Step& step, Core& core, int first_row) const {
        const Filter &first = step.first, &second = step.second;
        const TileShape& between = step.between;
        const int border = first.border, rows = first.band.rows;
        // The window holds 2 * border rows kept from before, then `rows` new ones. With border 1,
        // rows 4 and first_row 8, the lead makes rows 7 and 8 from source rows 6 to 9, the band
        // adds 9 to 12, and the second layer makes 8 to 11. Rows 11 and 12 then move to the front.
        float *window = values_of(core.between), *next = window + between.rows(2 * border);
        make(first, first.lead, core, at(step.route.source, step.from, first_row - 2 * border), window);
        // Rows outside the tile must be zero for the second layer, but the first one gives them
        // its bias and what it sees of the tile.
        clear_outside(window, between, first_row - border, 2 * border);
        for (int y = first_row; y < first_row + step.rows; y += rows) {
            make(first, first.band, core, at(step.route.source, step.from, y), next);
            clear_outside(next, between, y + border, rows);
            make(second, second.band, core, window, at(step.route.target, step.to, y));
            std::copy_n(window + between.rows(rows), between.rows(2 * border), window);
        }
    }

    void make(const Filter& filter, const Band& band, Core& core, const float* source, float* target) const {
        band.primitive.execute(core.stream, {{DNNL_ARG_SRC, memory(band.source, source)},
                                             {DNNL_ARG_DST, memory(band.target, target)},
                                             {DNNL_ARG_WEIGHTS, filter.weights},
                                             {DNNL_ARG_BIAS, filter.bias},
                                             {DNNL_ARG_SCRATCHPAD, core.scratch}});
        // The next call reads this target or reuses the scratch memory, so the work must be
        // finished here.
        core.stream.wait();
    }

    Network& network_;
    // Needed after the first read too: steps that start from the tile read it again.
    const std::uint16_t* input_;
    Desk& desk_;
};

void Network::run(const std::uint16_t* input, std::uint16_t* output) {
    Run run(*this, input);
    for (const Step& step : steps_) run.take(step);
    // The output is written after the last read of the input, so both may be the same memory.
    run.write(output);
}

} // namespace platform
