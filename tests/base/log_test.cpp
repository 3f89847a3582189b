#include "base/log.h"

#include <gtest/gtest.h>

#include "android/android_test.h"

using namespace PRAX_qv;

TEST(Log, PrintsWhatTheGlobalLevelAdmits) {
    const int before = setLogLevel(1);
    platform::take_log();
    logPrint(2, "hidden");
    logPrint(1, "frames=%d", 7);
    setLogLevel(0);
    logInfo(-1, "POINT1");
    logPrint(0, "always");
    const auto lines = platform::take_log();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].text, "QV/INFO: frames=7\n");
    EXPECT_EQ(lines[0].tag, "QV");
    EXPECT_EQ(lines[1].text, "QV/VERBOSE: always\n");
    setLogLevel(before);
}

TEST(Log, CutsLongMessages) {
    const int before = setLogLevel(1);
    platform::take_log();
    logPrint(0, "%s", std::string(2000, 'x').c_str());
    EXPECT_LE(platform::take_log().at(0).text.size(), 1023u);
    setLogLevel(before);
}
