// Kernels run from the pack, with sizes that the local size does not divide, on images and on views of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "ocl/fastest_group.h"
#include "ocl/ocl_env.h"
#include "ocl/ocl_mem.h"
#include "plexo/kernel_records.h"

namespace {

using namespace nyxe::ocl;
using nyxe::plexo::shape_of;

TEST(Launch, InterpolatesTheGainGrid) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);

    // Gains go from 1 in the upper row to 1.25 in the lower one, in all four positions of the cell.
    constexpr int kCols = 101;
    constexpr int kRows = 1007;
    // Two rows of kCols cells with four floats each; the lower row starts at 4 * kCols.
    std::vector<float> grid(2 * 4 * kCols, 1.0f);
    std::fill(grid.begin() + 4 * kCols, grid.end(), 1.25f);
    const OclMem table = OclMem::OclMemCreate(*env, 2, 4 * kCols, Elem::kF32);
    table.OclMemWrite(*env, grid.data(), 4 * kCols * sizeof(float));

    // Twice the rows that the view takes, which leaves room to spare for any padding the alignment
    // asks for.
    const OclMem plane = OclMem::OclMemCreate(*env, 2 * kRows, 4 * kCols, Elem::kF32);
    const OclMem map = plane.viewed_as(*env, kRows, 4 * kCols, Elem::kF32, env->device().buffer_alignment);
    env->launch("Knl_lenshade", "lens_shade_kernel_ocl", {kCols, kRows}, {256, 1}, table, shape_of(table, 4), map,
                shape_of(map, 4), 1.0f / kRows);

    std::vector<float> gains(4 * kCols * kRows);
    map.OclMemRead(*env, gains.data(), 4 * kCols * sizeof(gains[0]));
    // The environment keeps its first failure, so one check here covers the creation, the launch
    // and the read.
    ASSERT_EQ(env->status(), CL_SUCCESS);
    // Row y is sampled at its middle and 1024 stands for a gain of 1: row 0 should hold about
    // 1024.13 and row 1006 about 1279.87.
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kCols; ++x)
            ASSERT_NEAR(gains[4 * (y * kCols + x)], 1024 * (1 + 0.25 * (y + 0.5) / kRows), 2) << x << ' ' << y;
}

TEST(Launch, WaitsForTheOtherQueueWhereItIsTold) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);
    constexpr int kCols = 4096;
    constexpr int kRows = 1024;
    const OclMem from = OclMem::OclMemCreate(*env, kRows, kCols, Elem::kU8);
    const OclMem to = OclMem::OclMemCreate(*env, kRows, kCols, Elem::kU8);
    const auto copy = [&](const OclMem& source, const OclMem& copied) {
        constexpr int kBorder = 0;
        env->launch("Knl_CopyMakeBorder", "copy", {kCols, kRows}, {32, 8}, source, shape_of(source), copied,
                    shape_of(copied), kBorder);
    };
    std::vector<std::uint8_t> values(kCols * kRows);
    for (std::uint8_t round = 1; round <= 5; ++round) {
        // A new value each round, so what an earlier round left behind does not count as right.
        std::fill(values.begin(), values.end(), round);
        from.OclMemWrite(*env, values.data(), kCols);
        copy(from, to);
        // The copy back goes through the second queue and reads what the first queue writes.
        // Without the wait it could start before that copy has finished.
        env->choose_queue(1);
        env->wait_for_other_queue();
        copy(to, from);
        env->choose_queue(0);
        env->wait_for_other_queue();
        from.OclMemRead(*env, values.data(), kCols);
        EXPECT_EQ(std::count(values.begin(), values.end(), round), kCols * kRows);
        // Clears the target, so that a copy back that runs too early in the next round brings
        // zeros and the count falls short.
        std::ranges::fill(values, 0);
        to.OclMemWrite(*env, values.data(), kCols);
    }
    EXPECT_EQ(env->status(), CL_SUCCESS);
}

TEST(Launch, KeepsTheFirstFailureAndDoesNothingAfterIt) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);
    env->launch("Knl_absent", "absent", {8, 8}, kAnyLocalSize, 0);
    EXPECT_EQ(env->status(), CL_INVALID_KERNEL_NAME);
    // After a failure a creation returns an empty OclMem and leaves the status at the first error.
    EXPECT_FALSE(OclMem::OclMemCreate(*env, 4, 4, Elem::kI16));
    EXPECT_EQ(env->status(), CL_INVALID_KERNEL_NAME);
}

// A device whose items like to be eight in a row and two above each other.
TEST(Launch, FindsTheFastestGroup) {
    struct Device {
        WorkSize global;
        int largest;
        std::uint64_t usual; // nanoseconds
        WorkSize best;
    };
    // The second device allows 8 items, so 8x2 is too large; 4x2 takes 110 and beats 8x1 with 111.
    // The third is 5 wide, which leaves 4 as the best width. The fourth needs 50 by its usual
    // choice, less than the 100 that a group takes at best, so all zeros come back: no group is to
    // be set.
    for (const Device& device : {Device{{64, 16, 4}, 256, 1000, {8, 2, 1}}, Device{{64, 16, 4}, 8, 1000, {4, 2, 1}},
                                 Device{{5, 16, 4}, 256, 1000, {4, 2, 1}}, Device{{64, 16, 4}, 256, 50, {0, 0, 0}}}) {
        // Zero at the wanted side and growing with the ratio: for 8, a side of 4 or 16 gives 1,
        // and 2 gives 3.
        const auto distance = [](int side, int wanted) {
            return static_cast<std::uint64_t>(std::max(side, wanted) / std::min(side, wanted) - 1);
        };
        const std::optional<WorkSize> found = fastest_group([&](WorkSize size) {
            KernelTiming taken{device.usual, device.global, device.largest};
            // A width of 0 asks for the driver's own choice, which takes the usual time. The
            // weights 10, 11 and 12 differ so that near misses in different directions do not tie.
            if (size.x > 0)
                taken.nanoseconds =
                    100 + distance(size.x, 8) * 10 + distance(size.y, 2) * 11 + distance(size.z, 1) * 12;
            EXPECT_TRUE(size.measured);
            EXPECT_LE(size.x * size.y * size.z, device.largest);
            taken.refused = size.x == 16; // as fast as the usual choice, which it got
            return std::optional(taken);
        });
        ASSERT_TRUE(found);
        EXPECT_TRUE(found->x == device.best.x && found->y == device.best.y && found->z == device.best.z)
            << found->x << ' ' << found->y << ' ' << found->z;
    }
    // Runs up to a width of 3 are timed here, yet one run without a timing makes the whole search
    // return nothing.
    EXPECT_FALSE(fastest_group([](WorkSize size) {
        return size.x < 4 ? std::optional(KernelTiming{1000, {64, 1, 1}, 64}) : std::nullopt;
    })) << "a run failed";
}

} // namespace
