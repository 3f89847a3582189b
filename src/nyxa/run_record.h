// How a run went. For the host program, tests and benchmarks; the library does not export it.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

enum class Ending {
    kNoPicture, // cancelled or refused: the output holds nothing of use
    kFallback,  // the reference frame alone, corrected
    kMerged,    // the merged burst, without the darker exposures
    kFused
};

struct StageTime {
    const char* stage;
    double milliseconds;
};

struct RunRecord {
    Ending ending = Ending::kNoPicture;
    int reference = -1;            // the frame that the picture stands on, counted in capture order from 0
    cv::Mat portrait;              // the mask of people that the run used, small; empty without faces
    std::vector<StageTime> stages; // in the order in which they ran
    double milliseconds = 0;       // of the whole run
};

// While it lives, every run on its thread leaves its record here. They don't nest.
class RunObserver {
public:
    RunObserver() { current_ = this; }
    ~RunObserver() { current_ = nullptr; }
    RunObserver(const RunObserver&) = delete;
    RunObserver& operator=(const RunObserver&) = delete;

    static RunObserver* of_this_thread() { return current_; }

    RunRecord record;

private:
    static inline thread_local RunObserver* current_ = nullptr;
};

} // namespace nyxe
