// Hints to the compiler about loops.
#pragma once

// Before a loop whose steps do not depend on each other, whatever the pointers in it may look like. Clang finds that
// out while the loop runs.
#ifdef __clang__
#define NYXE_INDEPENDENT_STEPS
#else
#define NYXE_INDEPENDENT_STEPS _Pragma("GCC ivdep")
#endif
