#include "base/convert.h"

#include <gtest/gtest.h>

namespace nyxe {

TEST(Convert, RoundingAndSaturation) {
    EXPECT_EQ(truncate<int>(-1.9), -1);
    EXPECT_EQ(round_half_away<int>(-2.5), -3);
    EXPECT_EQ(truncate<std::uint16_t>(-1.0), 0);
    EXPECT_EQ(truncate<std::uint16_t>(1e30), 65535);
    EXPECT_EQ(truncate<int>(std::nan("")), 0);
    EXPECT_EQ(truncate<int>(-INFINITY), std::numeric_limits<int>::min());
    EXPECT_EQ(saturate<std::uint8_t>(300), 255);
    EXPECT_EQ(saturate<std::int16_t>(40000u), 32767);
}

TEST(Convert, GainsThatCannotBeUsedCountAsOne) {
    for (const float gain : {0.0f, -2.0f, INFINITY, NAN}) EXPECT_EQ(usable_gain(gain), 1.0f);
    EXPECT_EQ(usable_gain(1.9f), 1.9f);
}

} // namespace nyxe
