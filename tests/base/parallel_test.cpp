#include "base/parallel.h"

#include <atomic>
#include <stdexcept>
#include <vector>

#include <gtest/gtest.h>

namespace nyxe {

TEST(Parallel, VisitsEveryRowOnce) {
    std::vector<int> visits(10001);
    parallel_rows(10001, 4096, [&](int y) { ++visits[y]; });
    EXPECT_EQ(visits, std::vector<int>(10001, 1));
    parallel_rows(0, 100, [&](int) { FAIL(); });
}

TEST(Parallel, HandsExceptionsToTheCaller) {
    EXPECT_THROW(parallel_each(100,
                               [](int i) {
                                   if (i == 42) throw std::runtime_error("row");
                               }),
                 std::runtime_error);
}

} // namespace nyxe
