// A whole 12-megapixel capture: the time of every stage, and the memory that the run takes beyond the caller's frames.
// Then as a camera takes them: the first capture of a context, and the others one after the other.
//     capture_bench [MERGE [REPEATS [AI [CAMERA_STATE ...]]]]
// MERGE is mf, lumfa or gpu; AI is 0 without the denoiser, 1 with it. Several camera states take turns, so that other
// work on the machine burdens them alike.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include <malloc.h>
#include <sys/resource.h>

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

struct Best {
    std::map<std::string, double> stages; // the fastest run of each, in milliseconds
    double peak = 0;                      // MiB
};

void run(const nyxe::sim::SimulatedCapture& original, const nyxe::tools::Options& options, Best& best) {
    nyxe::tools::Capture capture = original;
    const double before = memory("VmRSS");
    reset_peak();
    const nyxe::tools::Shot shot = nyxe::tools::shoot_with_engine(capture, options);
    const double output = static_cast<double>(shot.samples.size()) * 2 / (1 << 20);
    best.peak = std::max(best.peak, memory("VmHWM") - before - output);
    std::map<std::string, double> stages = {{"total", shot.milliseconds}};
    for (const nyxe::StageTime& time : shot.record.stages) stages[time.stage] += time.milliseconds;
    for (const auto& [stage, taken] : stages) {
        const auto [fastest, first] = best.stages.try_emplace(stage, taken);
        fastest->second = std::min(fastest->second, taken);
    }
    if (shot.result != 0) std::printf("result %d\n", shot.result);
}

void add_frames(void* context, nyxe::tools::Capture& capture) {
    for (std::size_t i = 0; i < capture.frames.size(); ++i) {
        _tag_RAWInputList list = {};
        list.camera_state = 3;
        list.index = static_cast<std::uint32_t>(i);
        list.count = static_cast<std::uint32_t>(capture.frames.size());
        list.frames[0] = capture.descriptor(static_cast<int>(i));
        list.ev[0] = capture.frames[i].ev;
        KEL_NYXE_AddOneInputInfo(context, &capture.frames[i].info, &list);
    }
}

// In MiB.
double plane_size(const nyxe::tools::Capture& capture) { return 2.0 * capture.width * capture.height / (1 << 20); }

void run_as_camera(const nyxe::sim::SimulatedCapture& original, int captures) {
    const double before_all = memory("VmRSS");
    void* context = nullptr;
    int result = KEL_NYXE_Init(&context, original.camera_mode, 3, original.width, original.height);
    if (result == KEL_NYXE_OK) result = KEL_NYXE_PreProcess(context);
    std::vector<std::uint16_t> samples;
    for (int i = 0; i < captures && result == KEL_NYXE_OK; ++i) {
        nyxe::tools::Capture capture = original;
        _tag_RAWInputList output = {};
        output.camera_state = 3;
        output.count = 1;
        output.frames[0] = nyxe::tools::output_image(capture, samples);
        add_frames(context, capture);
        const double frames = plane_size(capture) * static_cast<double>(capture.frames.size() + 1);
        reset_peak();
        __tag_rect valid = {};
        rusage before, after;
        getrusage(RUSAGE_SELF, &before);
        const auto start = std::chrono::steady_clock::now();
        result = KEL_NYXE_Process(context, nullptr, &output, nullptr, 0, &valid, nullptr, nullptr, 0, 0);
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        getrusage(RUSAGE_SELF, &after);
        std::printf("capture %d of a context: result %d, %.0f ms, %.0f MiB at most, %.0f afterwards, %ld new pages\n",
                    i + 1, result, taken.count(), memory("VmHWM") - before_all - frames,
                    memory("VmRSS") - before_all - frames, after.ru_minflt - before.ru_minflt);
    }
    KEL_NYXE_PostProcess(context);
    KEL_NYXE_Uninit(&context);
}

} // namespace

int main(int count, char** arguments) {
    using namespace nyxe;
    mallopt(M_MMAP_THRESHOLD,
            1 << 20); // gives large blocks back at once, so that every run starts from the same memory
    const std::string merge = count > 1 ? arguments[1] : "mf";
    const int repeats = count > 2 ? std::atoi(arguments[2]) : 3;
    tools::Options options;
    options.through_engine = true;
    options.merge = merge == "gpu" ? MergeMode::kPlexo : merge == "lumfa" ? MergeMode::kLumfa : MergeMode::kMf;
    options.ai = count > 3 ? std::atoi(arguments[3]) : 1;
    std::map<int, Best> states;
    for (int i = 4; i < count; ++i) states[std::atoi(arguments[i])];
    if (states.empty()) states[3];

    const sim::SimulatedCapture original = sim::simulate(sim::street_scene(4096, 3072));
    run_as_camera(original, repeats); // first, so that its memory is that of a fresh process
    for (int i = 0; i < repeats; ++i)
        for (auto& [state, best] : states) {
            options.camera_state = state;
            run(original, options, best);
        }
    for (const auto& [state, best] : states) {
        std::printf("camera state %d\n", state);
        for (const auto& [stage, taken] : best.stages) std::printf("    %-14s %8.1f ms\n", stage.c_str(), taken);
        std::printf("    %-14s %8.0f MiB\n", "memory", best.peak);
    }
}
