// What each stage's plain method is worth beside the one that captures take: means over twenty simulated captures, in
// which all other stages stay as they are.
//     methods_bench [--size WxH]
// The columns: dB of noise less than in the single frame, the share of the finest detail that is kept, how much of the
// picture is further off than the single frame, in percent, and the milliseconds of the whole capture.
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "base/median.h"
#include "night_shot/shot.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

namespace nyxe::sim {
namespace {

struct Way {
    const char* name;
    tools::Options options;
};

std::vector<Way> ways() {
    std::vector<Way> ways = {{"captures", {}}};
    const auto add = [&](const char* name, Method Methods::*stage) {
        ways.push_back({name, {}});
        ways.back().options.methods.*stage = Method::kPlain;
    };
    add("frame choice", &Methods::frame_choice);
    add("camera motion", &Methods::camera_motion);
    add("warp", &Methods::warp);
    add("calming", &Methods::calming);
    add("ghosts", &Methods::ghosts);
    add("sharpening", &Methods::sharpening);
    add("fusion", &Methods::fusion);
    add("tone", &Methods::tone);
    for (const auto& [name, merge] : {std::pair{"MF", MergeMode::kMf},
                                      {"VANTO", MergeMode::kVanto},
                                      {"LUMFA", MergeMode::kLumfa},
                                      {"GPU", MergeMode::kPlexo}}) {
        ways.push_back({name, {}});
        ways.back().options.merge = merge;
        ways.push_back(ways.back());
        ways.back().name = "  plain";
        ways.back().options.methods.merge = Method::kPlain;
    }
    ways.push_back({"all plain", {}});
    ways.back().options.methods = plain_methods(3);
    ways.push_back({"all plain, state 1", {}});
    ways.back().options.methods = plain_methods(1);
    ways.back().options.camera_state = 1;
    return ways;
}

std::vector<SimulatedCapture> captures(cv::Size size) {
    std::vector<SimulatedCapture> captures;
    std::uint32_t seed = 500;
    for (const char* name : {"street", "room", "dusk", "portrait"})
        for (const float gain : {2.0f, 8.0f, 16.0f, 32.0f, 64.0f}) {
            Scene scene = drawn_scene(name, size.width, size.height)->dimmed(std::exp2(1 - std::log2(gain) / 2));
            if (++seed % 2 == 0) scene.movers = passers_by(scene, 0.06f);
            CaptureSettings settings;
            settings.exposures = {{-4}, {-2}, {}, {}, {}, {}, {}};
            settings.sensor_gain = gain;
            settings.seed = seed;
            captures.push_back(simulate(scene, settings));
        }
    return captures;
}

void print_row(const Way& way, const std::vector<SimulatedCapture>& captures) {
    double gain = 0, detail = 0, worse = 0;
    std::vector<double> times;
    for (const SimulatedCapture& capture : captures) {
        SimulatedCapture frames = capture;
        tools::Shot shot = tools::shoot_with_engine(frames, way.options);
        if (shot.samples.empty() || shot.record.reference < 0) {
            std::printf("%-20s no picture, result %d\n", way.name, shot.result);
            return;
        }
        frames = capture; // the run has used them up
        const _tag_RAWImage single = frames.records()[static_cast<std::size_t>(shot.record.reference)];
        const PictureScore found = score({{shot.samples.data(), capture.width, capture.height}, 0}, picture(single),
                                         capture.truth(shot.record.reference), &shot.rect);
        gain += found.gain;
        detail += found.detail;
        worse += found.worse;
        times.push_back(shot.milliseconds);
    }
    const auto count = static_cast<double>(captures.size());
    std::printf("%-20s %5.1f %5.2f %5.1f %6.0f\n", way.name, gain / count, detail / count, 100 * worse / count,
                median(times));
    std::fflush(stdout);
}

} // namespace
} // namespace nyxe::sim

int main(int count, char** arguments) {
    cv::Size size(1536, 1152);
    if (count == 3 && std::strcmp(arguments[1], "--size") == 0)
        std::sscanf(arguments[2], "%dx%d", &size.width, &size.height);
    const std::vector<nyxe::sim::SimulatedCapture> captures = nyxe::sim::captures(size);
    nyxe::sim::SimulatedCapture first = captures[0]; // the first run of a process takes longer
    nyxe::tools::shoot_with_engine(first, {});
    std::printf("%-20s %5s %5s %5s %6s\n", "", "dB", "kept", "worse", "ms");
    for (const nyxe::sim::Way& way : nyxe::sim::ways()) print_row(way, captures);
}
