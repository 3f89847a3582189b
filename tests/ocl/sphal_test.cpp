// On a phone the driver comes through the platform's support library, or not at all.
#include <gtest/gtest.h>

#include "ocl/device.h"

extern "C" int sphal_loads;
extern "C" bool sphal_finds_driver;

namespace {

using namespace nyxe::ocl;

TEST(DriverThroughThePlatform, WorksAndIsGivenBack) {
    sphal_finds_driver = true;
    {
        const auto api = load_library();
        ASSERT_NE(api, nullptr);
        EXPECT_EQ(sphal_loads, 1);
        EXPECT_TRUE(choose_device(*api));
    }
    EXPECT_EQ(sphal_loads, 0);
}

TEST(DriverThroughThePlatform, IsNotLookedForElsewhere) {
    sphal_finds_driver = false;
    EXPECT_EQ(load_library(), nullptr);
    EXPECT_EQ(sphal_loads, 1);
}

} // namespace
