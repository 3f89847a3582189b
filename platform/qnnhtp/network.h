// Runs the networks of "UPNA" blobs on the CPU.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include <dnnl.hpp>

#include "qnnhtp/upna.h"

namespace platform {

class Network {
public:
    static constexpr int kJobs = 3;

    // Throws std::invalid_argument for a blob that is damaged or not a blob at all.
    Network(const void* blob, std::int64_t bytes);

    int size() const { return size_; }
    int channels() const { return channels_; }

    // Each job may run on a thread of its own. Samples are interleaved, 65535 stands for 1.
    void run(int job, const std::uint16_t* input, std::uint16_t* output);

private:
    // The results that a layer works on, by their number. What a deconvolution makes goes to `cells` before it is
    // spread.
    struct Route {
        int source, target, cells;
    };
    struct Step {
        UpnaLayer layer;
        int side; // of what it reads
        dnnl::memory::desc source;
        dnnl::memory::desc target;
        Route route;
        dnnl::primitive primitive;
        dnnl::memory weights; // empty for layers without
        dnnl::memory bias;
    };
    struct Job {
        dnnl::memory results; // of the layers
        dnnl::memory scratch;
    };

    class Builder;

    dnnl::engine engine_{dnnl::engine::kind::cpu, 0};
    int size_ = 0;
    int channels_ = 0;
    std::vector<Step> steps_;
    std::vector<std::size_t> places_; // of the results, in floats
    int input_ = 0;
    int output_ = 0;
    std::array<Job, kJobs> jobs_;
};

} // namespace platform
