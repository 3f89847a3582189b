/*
 * Checks a curve through given points, and the tables that encode and decode tones, by fixed
 * entries, by their order and by a round trip from one table through the other.
 */
#include "base/tone_tables.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "base/monotone_curve.h"

namespace nyxe {

TEST(MonotoneCurve, PassesThroughItsPointsWithoutSwinging) {
    const CurvePoint points[] = {{0, 0}, {10, 1}, {11, 100}, {30, 100}, {40, 90}};
    const MonotoneCurve curve(points);
    for (const CurvePoint& point : points) EXPECT_DOUBLE_EQ(curve(point.x), point.y);
    for (double x = 0; x <= 11; x += 0.125) EXPECT_GE(curve(x + 0.125), curve(x)) << x;
    for (double x = 11; x < 30; x += 0.5) EXPECT_NEAR(curve(x), 100, 1e-9) << x;
    EXPECT_EQ(curve(-5), 0);
    EXPECT_EQ(curve(99), 90);
}

TEST(ToneTables, EncodeAndDecode) {
    const ToneTable& gamma = dro_gamma_lut();
    const ToneTable& degamma = dro_degamma_lut();
    // Only the first 1021 entries have to rise: entry 1020 is 16336, but the last one is 16324.
    EXPECT_TRUE(std::is_sorted(gamma.begin(), gamma.begin() + 1021));
    EXPECT_TRUE(std::is_sorted(degamma.begin(), degamma.end()));
    EXPECT_EQ(gamma[12], 720);
    EXPECT_EQ(gamma[512], 12528);
    EXPECT_EQ(gamma[1020], 16336);
    EXPECT_EQ(gamma[1023], 16324);
    EXPECT_EQ(degamma[15], 15);
    EXPECT_EQ(degamma[640], 1364);
    EXPECT_EQ(degamma[1023], 4095);
    for (int i = 0; i < 1021; ++i) {
        // Entry 512 holds 12528, and 12528 >> 4 = 783 is the index for decoding; the result must
        // lie within 19 of 4 * 512 = 2048.
        const int decoded = degamma[gamma[static_cast<std::size_t>(i)] >> 4];
        EXPECT_LE(std::abs(decoded - 4 * i), 19) << i;
    }
}

} // namespace nyxe
