/*
 * Checks which messages reach the log and how thrown exceptions become result codes. setLogLevel
 * returns the level it replaces, which the log tests put back at their end because the level is
 * global. platform::take_log hands over the lines and empties the log, so each check first takes
 * away what earlier code left there.
 */
#include "base/log.h"

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "base/guard.h"

using namespace PRAX_qv;

TEST(Log, PrintsWhatTheGlobalLevelAdmits) {
    const int before = setLogLevel(1);
    platform::take_log();
    logPrint(2, "hidden");
    logPrint(1, "frames=%d", 7);
    logPrint(kWarning, "blurred");
    // Level 0 still admits messages of level 0, as the last call shows, while kWarning, printed at
    // level 1, is now dropped.
    setLogLevel(0);
    logPrint(kWarning, "hidden, as phones are quiet");
    logInfo(-1, "POINT1");
    logPrint(0, "always");
    const auto lines = platform::take_log();
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].text, "QV/INFO: frames=7\n");
    EXPECT_EQ(lines[0].tag, "QV");
    EXPECT_EQ(lines[1].text, "QV/WARNING: blurred\n");
    EXPECT_EQ(lines[2].text, "QV/VERBOSE: always\n");
    setLogLevel(before);
}

TEST(Log, CutsLongMessages) {
    const int before = setLogLevel(1);
    platform::take_log();
    logPrint(0, "%s", std::string(2000, 'x').c_str());
    EXPECT_LE(platform::take_log().at(0).text.size(), 1023u);
    setLogLevel(before);
}

TEST(Guard, TellsMemoryFromFaultsAndLogsBoth) {
    const struct {
        int (*body)();
        int result;
    } cases[] = {
        {[]() -> int { throw std::bad_alloc(); }, KEL_NYXE_ERR_NO_MEMORY},
        {[]() -> int { throw cv::Exception(cv::Error::StsNoMem, "", "", "", 0); }, KEL_NYXE_ERR_NO_MEMORY},
        {[]() -> int { throw cv::Exception(cv::Error::StsAssert, "size differs", "", "", 0); }, nyxe::kInternalError},
        {[]() -> int { throw 7; }, nyxe::kInternalError},
        {[]() -> int { return 14; }, 14},
    };
    for (const auto& [body, result] : cases) {
        platform::take_log();
        EXPECT_EQ(nyxe::guarded(body), result);
        // Only the body that returns normally logs nothing, and its 14 comes through unchanged.
        EXPECT_EQ(platform::take_log().size(), result == 14 ? 0u : 1u);
    }
}
