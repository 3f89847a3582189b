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
    const RAW_HDR aligned = bracket.align();
    cv::Mat output(aligned.height, aligned.width, CV_16UC1);
    const double copy = plain_copy(output);

    double prepare = 1e30;
    double fuse = 1e30;
    double memory = 0;
    for (int i = 0; i < runs; ++i) {
        RAW_HDR hdr = aligned;
        for (cv::Mat& frame : hdr.raws) frame = frame.clone();
        prepare = std::min(prepare, fastest([&] { hdr.pre_linear_fusion(); }, 1));
        int failed = 0;
        reset_peak();
        const double before = memory_mib("VmRSS");
        fuse = std::min(fuse, fastest([&] { hdr.linearfusion_vantoplus(bracket.reference(), output, failed); }, 1));
        memory = std::max(memory, memory_mib("VmHWM") - before);
    }
    std::printf("pre-fusion       %6.0f ms, %5.1f x a copy of a frame\n", prepare, prepare / copy);
    std::printf("fusion and tone  %6.0f ms, %5.1f x a copy of a frame\n", fuse, fuse / copy);
    std::printf("extra memory     %6.0f MiB\n", memory);
}
