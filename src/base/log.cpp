/*
 * Formats printf-style messages in buffers of 1024 bytes, which cut longer ones, and hands them to
 * the Android log. logPrint and logInfo obey the global level and pass through write_line and
 * logFatal, so Android files them under info priority and their own level shows only in the text.
 * Notices, failed assertions and reported errors ignore the level.
 */
#include "base/log.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "android/android_system.h"

namespace PRAX_qv {

namespace {

constexpr int kMessageSize = 1024;
constexpr char kTag[] = "QV";
constexpr const char* kLevelNames[] = {"VERBOSE", "INFO", "DEBUG", "WARNING", "ERROR"};

// Atomic because threads may log while another sets it; relaxed order is enough, since no other
// data depends on it.
std::atomic<int> g_level{kInfo};

// The prefix shares logFatal's buffer, so a message that filled its own loses its end here.
void write_line(const char* name, const char* message) { logFatal(0, "%s/%s: %s\n", kTag, name, message); }

} // namespace

void logPrint(int level, const char* format, ...) {
    const int global = g_level.load(std::memory_order_relaxed);
    // At 1, info passes, debug (2) does not, and warnings do; at 0, warnings and errors stop as
    // well.
    if (level >= kWarning ? global == 0 : level > global) return;
    char message[kMessageSize];
    va_list values;
    va_start(values, format);
    std::vsnprintf(message, sizeof message, format, values);
    va_end(values);
    write_line(kLevelNames[std::clamp(level, 0, 4)], message);
}

void logInfo(int level, const char* format, ...) {
    const int global = g_level.load(std::memory_order_relaxed);
    // Warnings get no exception here: at 1, a level of 3 is dropped.
    if (global == 0 || level > global) return;
    char message[kMessageSize];
    va_list values;
    va_start(values, format);
    std::vsnprintf(message, sizeof message, format, values);
    va_end(values);
    write_line(kLevelNames[kInfo], message);
}

void notice(const char* format, ...) {
    char message[kMessageSize];
    va_list values;
    va_start(values, format);
    std::vsnprintf(message, sizeof message, format, values);
    va_end(values);
    __android_log_print(kAndroidLogWarning, kTag, "%s", message);
}

void logFatal(int flags, const char* format, ...) {
    char text[kMessageSize];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    if ((flags & 1) == 0) {
        __android_log_print(kAndroidLogInfo, kTag, "%s", text);
        return;
    }
    // abort need not flush the streams, so all output goes out before it.
    __android_log_print(kAndroidLogError, kTag, "%s", text);
    std::fflush(stdout);
    std::fflush(stderr);
    std::fputs(text, stderr);
    std::fflush(stderr);
    errno = ENOTRECOVERABLE;
    std::abort();
}

int setLogLevel(int level) { return g_level.exchange(level, std::memory_order_relaxed); }

void assertion_failed(const char* expression, const char* function, const char* file, int line) {
    __android_log_print(kAndroidLogError, kTag, "Assert occurs: %s, at %s:%s:%d: ", expression, function, file, line);
    std::abort();
}

void report_error(const char* error, const char* function, const char* file, int line, const char* format, ...) {
    char message[kMessageSize];
    va_list values;
    va_start(values, format);
    std::vsnprintf(message, sizeof message, format, values);
    va_end(values);
    __android_log_print(kAndroidLogError, kTag, "Error occurs (%s) at %s:%s:%d: %s", error, function, file, line,
                        message);
}

} // namespace PRAX_qv
