// NEON intrinsics: the processor's own on arm64, SIMDe's portable form elsewhere. For simple loops OpenCV's universal
// intrinsics or the compiler's own vectoriser do as well.
#pragma once

#if defined(__aarch64__)
#include <arm_neon.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/arm/neon.h>
#endif
