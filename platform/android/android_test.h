// What tests may do with the Android stand-in.
#pragma once

#include <string>
#include <vector>

namespace platform {

struct LogLine {
    int priority;
    std::string tag;
    std::string text;
};

// Returns the lines logged since the last call and forgets them. The oldest are dropped beyond a few thousand.
std::vector<LogLine> take_log();

// An empty value removes the property.
void set_property(const std::string& name, const std::string& value);

} // namespace platform
