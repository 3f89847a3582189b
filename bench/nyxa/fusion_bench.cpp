// Fusion and tone at 12 megapixels: time, as a ratio to a plain copy of a frame too, and the memory they need.
//   fusion_bench [WIDTH [RUNS]]
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "nyxa/fusion/bracket.h"
#include "timing.h"

using namespace nyxe;

namespace {

// A figure of this process in MiB, such as VmRSS (its memory now) or VmHWM (at most since the last reset).
double memory_mib(const std::string& name) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(name)) return std::stod(line.substr(name.size() + 1)) / 1024;
    return 0;
}

void reset_peak() { std::ofstream("/proc/self/clear_refs") << 5; }

} // namespace

int main(int count, char** arguments) {
    const int width = count > 1 ? std::atoi(arguments[1]) : 4096;
    const int runs = count > 2 ? std::atoi(arguments[2]) : 5;
    test::Bracket bracket(sim::street_scene(width, width * 3 / 4), test::steady_bracket());
    const test::Exposures aligned = bracket.align();
    cv::Mat output(aligned.darker[0].size(), CV_16UC1);
    const double copy = plain_copy(output);

    double prepare = 1e30;
    double fuse = 1e30;
    double memory = 0;
    for (int i = 0; i < runs; ++i) {
        test::Exposures copy_of_them = aligned;
        for (cv::Mat& frame : copy_of_them.darker) frame = frame.clone();
        DarkerExposures darker;
        prepare = std::min(prepare, fastest([&] { darker = bracket.prepare(copy_of_them); }, 1));
        reset_peak();
        const double before = memory_mib("VmRSS");
        const auto run = [&] {
            cv::Mat fused;
            linearfusion_vantoplus(aligned.bracket, darker, bracket.reference(), bracket.tuning(), {}, fused, output);
        };
        fuse = std::min(fuse, fastest(run, 1));
        memory = std::max(memory, memory_mib("VmHWM") - before);
    }
    std::printf("pre-fusion       %6.0f ms, %5.1f x a copy of a frame\n", prepare, prepare / copy);
    std::printf("fusion and tone  %6.0f ms, %5.1f x a copy of a frame\n", fuse, fuse / copy);
    std::printf("extra memory     %6.0f MiB\n", memory);
}
