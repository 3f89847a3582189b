// The phone maker's runtime for networks on the tensor processor.
#pragma once

#include <cstdint>

// A tensor of interleaved 16-bit values.
struct HtpTensor {
    std::uint32_t height;
    std::uint32_t width;
    std::uint32_t channels;
    std::uint32_t bytesPerValue;
    std::uint32_t bytes;
    std::uint32_t unused;
    void* data;
    std::uint64_t reserved;
};
static_assert(sizeof(HtpTensor) == 40);

extern "C" {

// Process-wide, counted. 0 means ready.
int KelHtpInit(std::int64_t, std::int64_t, std::int64_t, std::int64_t);
int KelHtpUninit(std::int64_t);

// Makes a model from its blob. All return 0 for success.
int KelHtpModelCreate(void** model, std::int32_t reserved, const void* blob, std::int64_t bytes, std::int32_t priority);

// Runs a model; up to three jobs (0..2) may run at once on one model.
int KelHtpModelExecute(void* model, const HtpTensor* inputs, std::int32_t inputCount, HtpTensor* outputs,
                       std::int32_t outputCount, std::int32_t job, std::int32_t priority);
int KelHtpModelDestroy(void** model, std::int32_t priority);
}
