#include "base/bayer.h"

#include <gtest/gtest.h>

namespace nyxe {

TEST(Bayer, ChannelsAndPositionsOfTheFourOrders) {
    using Cell = std::array<int, 4>;
    EXPECT_EQ(bayer_channels(ZBP_RGGB), (Cell{kRed, kGreenOnRed, kGreenOnBlue, kBlue}));
    EXPECT_EQ(bayer_channels(ZBP_GRBG), (Cell{kGreenOnRed, kRed, kBlue, kGreenOnBlue}));
    EXPECT_EQ(bayer_channels(ZBP_GBRG), (Cell{kGreenOnBlue, kBlue, kRed, kGreenOnRed}));
    EXPECT_EQ(bayer_channels(ZBP_BGGR), (Cell{kBlue, kGreenOnBlue, kGreenOnRed, kRed}));
    for (int order = 0; order < 4; ++order)
        for (int channel = 0; channel < 4; ++channel)
            EXPECT_EQ(bayer_channels(order)[bayer_positions(order)[channel]], channel);
}

TEST(Bayer, GainsFollowTheirColour) {
    const float rgb[3] = {2, 1, 1.5};
    EXPECT_EQ(bayer_spread(rgb, ZBP_GBRG), (std::array<float, 4>{1, 1.5, 2, 1}));
}

} // namespace nyxe
