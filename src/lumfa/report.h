// What a run tells the log when its caller wants to know.
#pragma once

#include <chrono>

#include "lumfa/lumfa.h"

namespace nyxe::lumfa {

// Writes a line for each step that ends, with the milliseconds since the first began.
class StepTimes {
public:
    StepTimes(const md& record, const char* indent)
        : indent_((record.verbose & kLumfaTellTimes) != 0 ? indent : nullptr) {}

    void end(const char* name);

private:
    const char* indent_;
    int step_ = 0;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

void tell_record(const md& record);
void tell_gain(const md& record);
void tell_crop(const md& record);
void tell_reference(const md& record);
void tell_brightening(const md& record, double gain);

} // namespace nyxe::lumfa
