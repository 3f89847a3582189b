/*
 * Keeps the log and the system properties in the process's own memory, where tests can reach them.
 * __android_log_print appends to a bounded queue that take_log empties, and set_property fills the
 * map that __system_property_get reads. One mutex guards both containers, so any thread may call
 * in.
 */
#include "android/android_system.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>

#include "android/android_test.h"

namespace {

constexpr std::size_t kLinesKept = 4096;

std::mutex g_lock;

// Callers hold g_lock while they use the reference.
std::deque<platform::LogLine>& lines() {
    static auto& kept = *new std::deque<platform::LogLine>; // threads log until the process has ended
    return kept;
}

std::map<std::string, std::string>& properties() {
    static auto& values = *new std::map<std::string, std::string>;
    return values;
}

} // namespace

int __android_log_print(int priority, const char* tag, const char* format, ...) {
    char text[4096];
    va_list values;
    va_start(values, format);
    // The length is that of the whole text, even where the buffer cuts it: 5000 characters return
    // 5000, but 4095 are kept.
    const int length = std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    // Read once, at the first call; later changes of the variable have no effect.
    static const bool printed = std::getenv("NYXE_LOG") != nullptr;
    const std::lock_guard guard(g_lock);
    if (printed) std::fprintf(stderr, "%s: %s%s", tag, text, std::strchr(text, '\n') != nullptr ? "" : "\n");
    // Makes room first, so the queue never exceeds kLinesKept.
    if (lines().size() == kLinesKept) lines().pop_front();
    lines().push_back({priority, tag, text});
    return length;
}

int __system_property_get(const char* name, char* value) {
    const std::lock_guard guard(g_lock);
    const auto found = properties().find(name);
    const std::string text = found == properties().end() ? "" : found->second;
    // Leaves a byte for the terminator: a value of 100 characters gives 91, and 91 is returned.
    const std::size_t length = std::min<std::size_t>(text.size(), kPropertyValueMax - 1);
    std::memcpy(value, text.data(), length);
    value[length] = '\0';
    return static_cast<int>(length);
}

namespace platform {

std::vector<LogLine> take_log() {
    const std::lock_guard guard(g_lock);
    std::vector<LogLine> taken(lines().begin(), lines().end());
    lines().clear();
    return taken;
}

void set_property(const std::string& name, const std::string& value) {
    const std::lock_guard guard(g_lock);
    if (value.empty())
        properties().erase(name);
    else
        properties()[name] = value;
}

} // namespace platform
