// A whole 12-megapixel capture: the time of every stage, and the memory that the run takes beyond the caller's frames.
// Arguments: mf, lumfa or gpu for the merge, how often to run, and the camera state.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <string>

#include <malloc.h>

#include "night_shot/shot.h"
#include "simulator/capture.h"

namespace {

// In MiB, by its name in the process's status.
double memory(const char* name) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(name)) return std::atof(line.c_str() + std::strlen(name) + 1) / 1024;
    return 0;
}

void reset_peak() { std::ofstream("/proc/self/clear_refs") << 5; }

} // namespace

int main(int count, char** arguments) {
    using namespace nyxe;
    mallopt(M_MMAP_THRESHOLD,
            1 << 20); // gives large blocks back at once, so that every run starts from the same memory
    const std::string merge = count > 1 ? arguments[1] : "mf";
    const int repeats = count > 2 ? std::atoi(arguments[2]) : 3;
    tools::Options options;
    options.through_engine = true;
    options.camera_state = count > 3 ? std::atoi(arguments[3]) : 3;
    options.merge = merge == "gpu" ? MergeMode::kPlexo : merge == "lumfa" ? MergeMode::kLumfa : MergeMode::kMfImpl;

    const sim::SimulatedCapture original = sim::simulate(sim::street_scene(4096, 3072));
    std::map<std::string, double> fastest;
    double peak = 0;
    for (int i = 0; i < repeats; ++i) {
        tools::Capture capture = original;
        const double before = memory("VmRSS");
        reset_peak();
        const tools::Shot shot = tools::shoot_with_engine(capture, options);
        const double output = static_cast<double>(shot.samples.size()) * 2 / (1 << 20);
        peak = std::max(peak, memory("VmHWM") - before - output);
        std::map<std::string, double> stages = {{"total", shot.milliseconds}};
        for (const StageTime& time : shot.record.stages) stages[time.stage] += time.milliseconds;
        for (const auto& [stage, taken] : stages) {
            const auto [best, first] = fastest.try_emplace(stage, taken);
            best->second = std::min(best->second, taken);
        }
        if (shot.result != 0) std::printf("result %d\n", shot.result);
    }
    for (const auto& [stage, taken] : fastest) std::printf("%-14s %8.1f ms\n", stage.c_str(), taken);
    std::printf("%-14s %8.0f MiB\n", "memory", peak);
}
