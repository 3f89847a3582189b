// Kernels run from the pack, with sizes that the local size does not divide, on images and on views of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "ocl/ocl_env.h"
#include "ocl/ocl_mem.h"

namespace {

using namespace nyxe::ocl;

TEST(Launch, InterpolatesTheGainGrid) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);

    // Gains go from 1 in the upper row to 1.25 in the lower one, in all four positions of the cell.
    constexpr int kCols = 101;
    constexpr int kRows = 1007;
    std::vector<float> grid(2 * 4 * kCols, 1.0f);
    std::fill(grid.begin() + 4 * kCols, grid.end(), 1.25f);
    const OclMem table = OclMem::OclMemCreate(*env, 2, 4 * kCols, Elem::kF32);
    table.OclMemWrite(*env, grid.data(), 4 * kCols * sizeof(float));

    const OclMem plane = OclMem::OclMemCreate(*env, 2 * kRows, 4 * kCols, Elem::kF32);
    const OclMem map = plane.viewed_as(*env, kRows, 4 * kCols, Elem::kF32, env->device().buffer_alignment);
    env->launch("Knl_lenshade", "lens_shade_kernel_ocl", {kCols, kRows}, {256, 1}, table, table.pitch, map, map.pitch,
                kCols, kRows, 1.0f / kRows);

    std::vector<float> gains(4 * kCols * kRows);
    map.OclMemRead(*env, gains.data(), 4 * kCols * sizeof(gains[0]));
    ASSERT_EQ(env->status(), CL_SUCCESS);
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kCols; ++x)
            ASSERT_NEAR(gains[4 * (y * kCols + x)], 1024 * (1 + 0.25 * (y + 0.5) / kRows), 2) << x << ' ' << y;
}

TEST(Launch, KeepsTheFirstFailureAndDoesNothingAfterIt) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);
    env->launch("Knl_absent", "absent", {8, 8}, kAnyLocalSize, 0);
    EXPECT_EQ(env->status(), CL_INVALID_KERNEL_NAME);
    EXPECT_FALSE(OclMem::OclMemCreate(*env, 4, 4, Elem::kI16));
    EXPECT_EQ(env->status(), CL_INVALID_KERNEL_NAME);
}

} // namespace
