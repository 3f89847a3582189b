// Fusion and tone at 12 megapixels: time, as a ratio to a plain copy of a frame too, and the memory they need.
//   fusion_bench [WIDTH [RUNS]]
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>

#include "nyxa/HDRFusion/bracket.h"
#include "timing.h"

using namespace nyxe;

namespace {

double peak_mib() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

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
    for (int i = 0; i < runs; ++i) {
        RAW_HDR hdr = aligned;
        for (cv::Mat& frame : hdr.raws) frame = frame.clone();
        prepare = std::min(prepare, fastest([&] { hdr.pre_linear_fusion(); }, 1));
        int failed = 0;
        fuse = std::min(fuse, fastest([&] { hdr.linearfusion_vantoplus(bracket.reference(), output, failed); }, 1));
    }
    std::printf("pre-fusion       %6.0f ms, %5.1f x a copy of a frame\n", prepare, prepare / copy);
    std::printf("fusion and tone  %6.0f ms, %5.1f x a copy of a frame\n", fuse, fuse / copy);
    std::printf("peak memory      %6.0f MiB with the simulated capture\n", peak_mib());
}
