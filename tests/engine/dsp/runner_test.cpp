#include "qubo/qubo_test.h"
#include <gtest/gtest.h>
TEST(A, B) { EXPECT_EQ(platform::live_dsp_nets(), 0); }
