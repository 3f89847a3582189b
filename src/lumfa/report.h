// What a run tells the log when its caller wants to know.
#pragma once

#include <chrono>

#include "lumfa/lumfa.h"

namespace nyxe::lumfa {

// Writes down the record as the run begins, and each stage as it ends.
class Report {
public:
    explicit Report(const md& record);

    void end_stage(const char* name);

private:
    std::uint32_t verbose_;
    int stage_ = 0;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

} // namespace nyxe::lumfa
