/*
 * Adds control points to a curve from 0 to 1023, has it written out as a table of 1024 entries,
 * and checks those entries.
 */
#include "nyxa/tone/spline_curve.h"

#include <algorithm>
#include <array>

#include <gtest/gtest.h>

namespace nyxe {

using Table = std::array<std::uint16_t, 1024>;

TEST(SplineCurve, IdentityUntilAPointIsAdded) {
    SplineCurve curve(1023);
    Table table;
    curve.buildLut(table.data());
    for (std::size_t i = 0; i < 1024; ++i) ASSERT_EQ(table[i], i);

    // x 2 and x 1021 lie 2 from an end, so the y of that end comes back and the table stays the
    // identity.
    EXPECT_EQ(curve.addPoint(2, 500).y, 0);
    EXPECT_EQ(curve.addPoint(1021, 5).y, 1023);
    curve.buildLut(table.data());
    for (std::size_t i = 0; i < 1024; ++i) ASSERT_EQ(table[i], i);
}

TEST(SplineCurve, BendsSmoothlyThroughItsPoints) {
    SplineCurve curve(1023);
    curve.addPoint(512, 614);
    Table table;
    curve.buildLut(table.data());
    EXPECT_EQ(table[0], 0);
    EXPECT_EQ(table[512], 614);
    EXPECT_EQ(table[1023], 1023);
    EXPECT_TRUE(std::is_sorted(table.begin(), table.end()));
    // Rounding alone can shift this second difference by up to 2, which is 4 times 0.5.
    for (std::size_t i = 2; i < 1024; ++i) EXPECT_LE(std::abs(table[i] - 2 * table[i - 1] + table[i - 2]), 2) << i;
}

TEST(SplineCurve, ClampsWhatSwingsBeyondTheRange) {
    SplineCurve curve(1023);
    curve.addPoint(598, 100);
    // At 2 from the point at 598, the older y of 100 comes back, not 700.
    EXPECT_EQ(curve.addPoint(600, 700).y, 100);
    curve.addPoint(800, 1020);
    Table table;
    curve.buildLut(table.data());
    EXPECT_EQ(*std::min_element(table.begin(), table.end()), 0);
    EXPECT_EQ(*std::max_element(table.begin(), table.end()), 1023);
    EXPECT_EQ(table[598], 100);
}

} // namespace nyxe
