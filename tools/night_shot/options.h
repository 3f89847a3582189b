// What the command line asks for.
#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>

#include "nyxa/merge/merge.h"

namespace nyxe::tools {

class UsageError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

extern const char* const kUsage;

struct Options {
    std::filesystem::path capture;
    std::filesystem::path out;
    int repeat = 1;

    // These lead past the exported functions, straight to the engine.
    bool through_engine = false;
    std::optional<MergeMode> merge; // empty: as the camera mode says
    Methods methods;
    bool only_merge = false;
    int camera_state = 3;
    int ai = 1;
};

Options parse_options(int count, char** arguments);

} // namespace nyxe::tools
