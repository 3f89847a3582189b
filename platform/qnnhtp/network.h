// Runs the networks of "UPNA" blobs on the CPU.
#pragma once

#include <array>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

#include <dnnl.hpp>

#include "base/loop_threads.h"
#include "qnnhtp/upna.h"

namespace platform {

struct TileShape {
    int channels = 0; // 0: nothing written yet
    int side = 0;

    bool operator==(const TileShape&) const = default;
    std::size_t row() const { return std::size_t{1} * channels * side; } // in floats
    std::ptrdiff_t rows(int count) const { return static_cast<std::ptrdiff_t>(row()) * count; }
};

class Network {
public:
    // Throws std::invalid_argument for a blob that is damaged or not a blob at all.
    Network(const void* blob, std::int64_t bytes);

    int size() const { return size_; }
    int channels() const { return channels_; }

    // All cores share a tile. Samples are interleaved, 65535 stands for 1.
    void run(const std::uint16_t* input, std::uint16_t* output);

private:
    // Some rows that are made at once. What a convolution sees around them must lie before and behind them in memory.
    struct Band {
        int rows = 0;
        dnnl::memory::desc source, target;
        dnnl::primitive primitive;
    };
    struct Filter {
        int border = 0; // rows that it sees above and below each
        dnnl::memory weights, bias;
        Band band;
        Band lead; // of 2 * border rows
    };
    // The results that a step works on, by their number.
    struct Route {
        static constexpr int kTile = -1;

        int source, target;
        int start; // what the target holds at first: itself, another result or the tile
    };
    // A layer, or two convolutions that run together: then `layer` is the second one.
    struct Step {
        UpnaLayer layer;
        TileShape from, between, to;
        int rows = 0; // that a core makes at a time, of the source in a deconvolution, else of the target
        Route route;
        Filter first, second;
    };
    // What one of those who share a step needs for itself.
    struct Core {
        dnnl::stream stream;
        dnnl::memory scratch;
        dnnl::memory between; // rows on their way to the target
    };

    // The memory of one tile at work.
    struct Desk {
        dnnl::memory results; // of the layers
        std::vector<Core> cores;
    };

    TileShape shape() const { return {channels_, size_}; }
    static float* values_of(const dnnl::memory& memory) { return static_cast<float*>(memory.get_data_handle()); }

    class Builder;
    class Run;

    dnnl::engine engine_{dnnl::engine::kind::cpu, 0};
    int size_ = 0;
    int channels_ = 0;
    int edge_ = 0; // rows of zeros that every result may need above and below
    std::vector<Step> steps_;
    std::vector<std::size_t> places_; // of the results, in floats
    int input_ = 0;
    int output_ = 0;

    static constexpr int kDesks = 2; // with a single one the cores would wait for each other after every layer
    std::array<Desk, kDesks> desks_;
    std::vector<Desk*> free_desks_;
    std::mutex lock_; // guards the free ones
    std::condition_variable freed_;
    nyxe::LoopThreads threads_;
};

} // namespace platform
