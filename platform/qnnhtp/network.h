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
    struct Step {
        UpnaLayer layer;
        int side; // of what it reads
        dnnl::primitive primitive;
        dnnl::memory weights; // empty for layers without
        dnnl::memory bias;
    };
    struct Job {
        std::vector<dnnl::memory> tensors;
        dnnl::memory cells; // what a deconvolution makes, before it is spread
        dnnl::memory scratch;
    };

    class Builder;

    dnnl::engine engine_{dnnl::engine::kind::cpu, 0};
    int size_ = 0;
    int channels_ = 0;
    std::vector<Step> steps_;
    std::array<Job, kJobs> jobs_;
};

} // namespace platform
