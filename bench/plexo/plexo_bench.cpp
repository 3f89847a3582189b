// The GPU merge of a 12-megapixel burst, kernel by kernel, beside what a plain copy would take to move the same bytes.
// Both are processor time over all cores, which other programs disturb less than the clock on the wall.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "opencl_probe.h"
#include "plexo/plexo.h"
#include "processor_time.h"

namespace {

// A made-up burst is merged again and again, and the least time of each kernel is set beside the
// time that copying its bytes would take. Burst holds the frames and fills in the parameters; main
// initialises the merge once, runs two merges a round, one for the whole time and one for the
// kernels, and releases it before measuring the copy. The whole time is read from a steady clock
// that starts after the frames are filled.
constexpr int kWidth = 4096;
constexpr int kHeight = 3072;
constexpr int kFrames = 6;
constexpr int kRepeats = 5;

// Bytes that a kernel must read and write, for each pixel of the frame. Kernels on the small pyramids are left out.
const std::map<std::string, double> kTraffic = {
    {"Knl_Luminary", 4.5},    {"Knl_PPG_InterG", 4}, {"Knl_PPG_InterBR0", 10},    {"Knl_CalGrayImg", 0.75},
    {"Knl_BoxC2", 4},         {"Knl_warp_diff", 4},  {"Knl_Box0_7x7_step1", 1.5}, {"Knl_Box0_7x7_step2", 2},
    {"Knl_Box_7x7_step1", 2}, {"Knl_Fusion_1", 4},   {"Knl_Box_7x7_step2", 2.5},  {"Knl_Fusion_25", 14.5},
    {"Knl_Normalize", 12},
};

double milliseconds_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// The parameters get bare pointers into samples_ and lens_, so a Burst has to live as long as a
// merge may use them.
class Burst {
public:
    Burst() : samples_(kFrames, std::vector<std::uint16_t>(kWidth * kHeight)) {
        std::fill(lens_.begin(), lens_.end(), 1.2f);
    }

    int merge(nyxe::plexo_param& plexo) {
        // The frames are written anew before each merge, so that every one starts from the same
        // samples, whatever the last left in the buffers.
        for (int i = 0; i < kFrames; ++i) {
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    samples_[i][y * kWidth + x] = static_cast<std::uint16_t>(1500 + (x + 2 * i) * y % 4093);
            // The stride is in bytes: 8192 for 4096 samples of 16 bits.
            plexo.inputImages[i] = {KEL_NYXE_RAW14, kWidth, kHeight, {}, {2 * kWidth}};
            plexo.inputImages[i].planes[0] = reinterpret_cast<std::uint8_t*>(samples_[i].data());
        }
        plexo.frameCount = kFrames;
        std::ranges::fill(plexo.blackLevel, 1024u);
        plexo.sensorGain = 16;
        plexo.lscEnable = true;
        // Columns times rows must match the size of lens_, 17 * 13 = 221 values. All planes share
        // that one table.
        plexo.lscCols = 17;
        plexo.lscRows = 13;
        for (const float*& plane : plexo.lscGains) plane = lens_.data();
        for (int& fd : plexo.fds) fd = 1; // in place
        const auto start = std::chrono::steady_clock::now();
        const int result = nyxe::plexo_process(&plexo);
        milliseconds = milliseconds_since(start);
        return result;
    }

    double milliseconds = 0;

private:
    std::vector<std::vector<std::uint16_t>> samples_;
    std::vector<float> lens_ = std::vector<float>(17 * 13);
};

} // namespace

int main() {
    nyxe::plexo_param plexo;
    const auto start = std::chrono::steady_clock::now();
    if (const int result = nyxe::plexo_initialize(&plexo, 0); result != 0) {
        std::fprintf(stderr, "No GPU merge here: %d\n", result);
        return 1;
    }
    std::printf("initialise %.0f ms\n", milliseconds_since(start));

    Burst burst;
    double whole = 1e9;
    std::map<std::string, opencl_probe::KernelTime> best;
    for (int repeat = 0; repeat < kRepeats; ++repeat) {
        if (const int result = burst.merge(plexo); result != 0) {
            std::fprintf(stderr, "The merge failed: %d\n", result);
            return 1;
        }
        // The whole time is taken from the round's first merge, before measure_kernels is called
        // in that round.
        whole = std::min(whole, burst.milliseconds);
        opencl_probe::measure_kernels();
        burst.merge(plexo);
        for (const opencl_probe::KernelTime& time : opencl_probe::times()) {
            // emplace leaves an entry that is already there alone, so the first round fills the
            // table and later ones replace only what they beat. The entry is replaced as a whole,
            // which keeps the launches and the time from the same merge.
            const auto [entry, added] = best.emplace(time.kernel, time);
            if (!added && time.milliseconds < entry->second.milliseconds) entry->second = time;
        }
    }
    nyxe::plexo_uninitialize(&plexo);

    const double speed = nyxe::copy_speed();
    std::printf("%d frames of %d x %d: %.0f ms\n", kFrames, kWidth, kHeight, whole);
    std::printf("GPU memory: %.0f MiB, with four of the frames\n",
                static_cast<double>(opencl_probe::peak_memory()) / (1 << 20));
    // The speed is in bytes per millisecond, so 2e7 is printed as 20.0 GB/s.
    std::printf("copy: %.1f GB/s read and written a core\n\n", speed * 1e-6);
    std::printf("%-42s %8s %10s %10s %8s\n", "kernel", "launches", "ms each", "copy ms", "share");
    for (const auto& [name, time] : best) {
        const double each = time.milliseconds / time.launches;
        const auto traffic = kTraffic.find(name);
        std::printf("%-42s %8d %10.2f", name.c_str(), time.launches, each);
        if (traffic != kTraffic.end()) {
            // Traffic is per launch, like the time beside it. At 4 bytes a pixel a launch moves
            // about 50.3 million bytes; with 2e7 bytes per millisecond a copy takes 2.52 ms, and a
            // kernel that needs 5.03 ms shows 50 %. Kernels without an entry leave both columns
            // empty.
            const double copy = traffic->second * kWidth * kHeight / speed;
            std::printf(" %10.2f %7.0f%%", copy, 100 * copy / each);
        }
        std::printf("\n");
    }
    return 0;
}
