// Whether the processor at hand takes the code for newer ones: AVX-512 with its instructions for networks on x86-64,
// dot products of bytes on arm64.
#pragma once

#if defined(__aarch64__)
#include <sys/auxv.h>
#endif

namespace nyxe::engine {

inline bool newer_processor() {
#if defined(__aarch64__)
    constexpr unsigned long kDotProducts = 1UL << 20; // HWCAP_ASIMDDP
    return (getauxval(AT_HWCAP) & kDotProducts) != 0;
#else
    return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
           __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl") &&
           __builtin_cpu_supports("avx512vnni");
#endif
}

} // namespace nyxe::engine
