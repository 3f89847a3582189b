// Kernels run from the pack, with sizes that the local size does not divide, on images and on views of them.
#include <gtest/gtest.h>

#include <vector>

#include "ocl/ocl_env.h"
#include "ocl/ocl_mem.h"

namespace {

using namespace nyxe::ocl;

TEST(Launch, InterpolatesTheGainGrid) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);

    // Two columns, one row twice: gains go from 1 to 1.25 along the row, in all four positions of the cell.
    const std::vector<float> grid = {1, 1, 1, 1, 1.25, 1.25, 1.25, 1.25, 1, 1, 1, 1, 1.25, 1.25, 1.25, 1.25};
    const OclMem table = OclMem::OclMemCreate(*env, 2, 8, Elem::kF32);
    table.OclMemWrite(*env, grid.data(), 8 * sizeof(float));

    constexpr int kCols = 101;
    constexpr int kRows = 7;
    const OclMem plane = OclMem::OclMemCreate(*env, 4 * kRows, 4 * kCols, Elem::kI16);
    const OclMem map = plane.viewed_as(*env, kRows, 4 * kCols, Elem::kI16, env->device().buffer_alignment);
    env->launch("Knl_lenshade", "lens_shade_kernel_ocl", {kCols, kRows}, {256, 1}, table, table.pitch, map, map.pitch,
                kCols, kRows, 1.0f / kCols, 1.0f / kRows, 0, 0);

    std::vector<std::int16_t> gains(4 * kCols * kRows);
    map.OclMemRead(*env, gains.data(), 4 * kCols * sizeof(gains[0]));
    ASSERT_EQ(env->status(), CL_SUCCESS);
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kCols; ++x)
            ASSERT_NEAR(gains[4 * (y * kCols + x)], 1024 * (1 + 0.25 * (x + 0.5) / kCols), 2) << x << ' ' << y;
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
