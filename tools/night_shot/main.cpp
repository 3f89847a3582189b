// Puts a capture folder through the library and writes the picture, the same picture from a single frame, and how the
// run went.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>
#include <string>

#include <nlohmann/json.hpp>
#include <opencv2/imgcodecs.hpp>

#include "base/mat.h"
#include "base/result.h"
#include "capture/folder.h"
#include "night_shot/render.h"
#include "night_shot/shot.h"

namespace nyxe::tools {
namespace {

std::string describe(int result) {
    switch (result) {
    case KEL_NYXE_ERR_INVALID_PARAM: return "the library refuses this capture";
    case KEL_NYXE_ERR_NO_MEMORY: return "memory ran out";
    case KEL_NYXE_ERR_NOT_READY: return "the engine did not start";
    case kUnavailable: return "this build or device has no such module";
    default: return "the library failed";
    }
}

const char* name(Ending ending) {
    switch (ending) {
    case Ending::kFused: return "fused";
    case Ending::kMerged: return "merged";
    case Ending::kFallback: return "fallback";
    default: return "nothing";
    }
}

// Takes a copy, because nth_element reorders it. The list must not be empty. An even count gives
// the upper of the two middle values: 10, 20, 30, 40 give 30.
double median(std::vector<double> values) {
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// A stage that ran several times in one run counts with its sum.
nlohmann::ordered_json milliseconds(const std::vector<Shot>& shots) {
    // The map sorts its stages by name, so this list keeps them as they first appeared, with the
    // total in front.
    std::vector<std::string> order = {"total"};
    std::map<std::string, std::vector<double>> times;
    for (std::size_t run = 0; run < shots.size(); ++run) {
        const auto add = [&](const std::string& stage, double taken) {
            if (std::find(order.begin(), order.end(), stage) == order.end()) order.push_back(stage);
            // Makes one place per run, filled with 0. A stage that ran for 8 ms in one of three
            // runs thus has 0, 8, 0 and a median of 0.
            times[stage].resize(shots.size());
            times[stage][run] += taken;
        };
        add("total", shots[run].milliseconds);
        for (const StageTime& time : shots[run].record.stages) add(time.stage, time.milliseconds);
    }
    nlohmann::ordered_json json;
    for (const std::string& stage : order) json[stage] = median(times[stage]);
    return json;
}

// The most memory that the process ever held, in MiB.
double peak_memory() {
    // The kernel gives the figure in KiB: a line with 524288 kB becomes 512, as stod skips the
    // blanks before the number and stops at the unit. Without such a line the result is 0.
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

void write_file(const std::filesystem::path& path, const char* data, std::size_t size) {
    std::ofstream file(path, std::ios::binary);
    // The flush brings out an error of the buffered data here; in the destructor it would pass
    // unnoticed.
    if (!file.write(data, static_cast<std::streamsize>(size)) || !file.flush())
        throw CaptureError(path.string() + ": cannot be written");
}

void write_png(const std::filesystem::path& path, const cv::Mat& picture) {
    if (!cv::imwrite(path.string(), picture)) throw CaptureError(path.string() + ": cannot be written");
}

// Pictures, mask and rectangle come from the last run, the times from all of them. `shots` must
// hold at least one.
void write_results(const Options& options, std::vector<Shot>& shots, double memory) {
    Shot& shot = shots.back();
    std::filesystem::create_directories(options.out);
    // Read once more, because the run has used up the samples of its own capture.
    Capture capture = read_capture(options.capture);
    // Keeps the index inside the burst whatever the record holds: with 8 frames, -1 becomes 0 and
    // 9 becomes 7.
    const int reference = std::clamp(shot.record.reference, 0, static_cast<int>(capture.frames.size()) - 1);
    _tag_RAWImage single = capture.records()[static_cast<std::size_t>(reference)];

    write_file(options.out / "night-shot.raw", reinterpret_cast<const char*>(shot.samples.data()),
               2 * shot.samples.size());
    // Only a header over shot.samples, without a copy.
    const cv::Mat output(capture.height, capture.width, CV_16UC1, shot.samples.data());
    // Both pictures are developed with the white balance of the reference frame, so they can be
    // compared.
    write_png(options.out / "night-shot.png", develop(output, capture.depth, capture.bayer, single.awb_gain));
    // Must come before develop, which expects black at 0.
    correct_single_frame(single, capture.lens_shading());
    write_png(options.out / "single-frame.png", develop(as_mat(single), capture.depth, capture.bayer, single.awb_gain));

    const std::filesystem::path portrait = options.out / "portrait-mask.png";
    // Removing a file that is not there is no error. Without this step, a run that yields no mask
    // would leave the old one beside its own results.
    std::filesystem::remove(portrait); // of an earlier capture
    if (!shot.record.portrait.empty()) write_png(portrait, shot.record.portrait);

    const nlohmann::ordered_json json = {{"result", shot.result},
                                         {"ended", name(shot.record.ending)},
                                         {"rect", {shot.rect.left, shot.rect.top, shot.rect.right, shot.rect.bottom}},
                                         {"depth", capture.depth},
                                         {"blackLevel", 0},
                                         {"reference", reference},
                                         {"milliseconds", milliseconds(shots)},
                                         {"peakMemoryMiB", memory}};
    const std::string text = json.dump(2) + "\n";
    write_file(options.out / "result.json", text.data(), text.size());
}

// Runs the capture as often as asked and stops at the first failure, before anything is written.
// parse_options lets no count below 1 through, so write_results finds a shot.
int run(const Options& options) {
    std::vector<Shot> shots;
    for (int i = 0; i < options.repeat; ++i) {
        Capture capture = read_capture(options.capture); // anew for each run, which uses up the frames
        // Only the last picture is written, so the one before is emptied; its record and time stay
        // for the medians.
        if (i > 0) shots.back().samples = {};
        shots.push_back(options.through_engine ? shoot_with_engine(capture, options) : shoot_exported(capture));
        const int result = shots.back().result;
        // A picture that was merged but not fused counts as a success and is written like the
        // others.
        if (result != KEL_NYXE_OK && result != KEL_NYXE_MERGED_NOT_FUSED) {
            std::fprintf(stderr, "night_shot: %s (result %d)\n", describe(result).c_str(), result);
            return 1;
        }
    }
    // The peak is read before write_results starts, so reading the capture again and developing
    // the pictures do not count in it.
    write_results(options, shots, peak_memory());
    return 0;
}

} // namespace
} // namespace nyxe::tools

int main(int count, char** arguments) {
    // Help is given only when it is the sole argument; elsewhere parse_options treats --help as an
    // unknown option.
    if (count == 2 && std::strcmp(arguments[1], "--help") == 0) return std::puts(nyxe::tools::kUsage), 0;
    // Errors in the command line, in reading the capture and in writing the results all arrive
    // here as exceptions and end with status 1.
    try {
        return nyxe::tools::run(nyxe::tools::parse_options(count, arguments));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "night_shot: %s\n", error.what());
        return 1;
    }
}
