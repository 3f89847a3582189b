// Captures that no test has thought of: any frames, sizes, metadata and faces that a camera might send by mistake. Each
// gives a code, and a picture once its frames were taken. None leaves anything to the next one.
//
//     soak_test [CAPTURES [FIRST]]    the same number is always the same capture
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iterator>
#include <limits>
#include <random>
#include <thread>

#include "fixture.h"
#include "qnnhtp/qnnhtp_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;
namespace tools = nyxe::tools;

namespace {

class Chance {
public:
    explicit Chance(unsigned seed) : random_(seed) {}
    int below(int end) { return static_cast<int>(random_() % static_cast<unsigned>(end)); }
    bool one_in(int times) { return below(times) == 0; }
    int any() { return static_cast<int>(random_()); }
    template <class Value, std::size_t kCount> Value of(const Value (&values)[kCount]) {
        return values[below(static_cast<int>(kCount))];
    }

private:
    std::mt19937 random_;
};

float odd_value(Chance& chance) {
    using Limits = std::numeric_limits<float>;
    static constexpr float kValues[] = {
        0, 1e-40f, 1e-6f, 0.01f, 0.3f, 2, 1000, 1e9f, -1, Limits::max(), Limits::infinity(), Limits::quiet_NaN()};
    return chance.of(kValues);
}

tools::Capture scene(Chance& chance, unsigned seed) {
    const int width = 528 + 2 * chance.below(200), height = 528 + 2 * chance.below(200);
    sim::CaptureSettings settings = {.depth = 10 + 2 * chance.below(3),
                                     .bayer = chance.below(4),
                                     .padding = chance.one_in(3) ? 2 * chance.below(40) : 0,
                                     .shake = static_cast<float>(chance.below(30)),
                                     .blur = static_cast<float>(chance.one_in(3) ? chance.below(20) : 0),
                                     .seed = seed};
    settings.exposures.resize(static_cast<std::size_t>(4 + chance.below(chance.one_in(4) ? 17 : 4)));
    settings.exposures[0].ev = -4;
    settings.exposures[1].ev = -2;
    std::shuffle(settings.exposures.begin(), settings.exposures.end(), std::mt19937(seed));
    return sim::simulate(chance.one_in(2) ? sim::street_scene(width, height) : sim::portrait_scene(width, height),
                         settings);
}

// What sensors give that are covered, blinded, broken or not read at all.
void spoil_samples(Chance& chance, tools::Capture& capture) {
    const int white = (1 << capture.depth) - 1, kind = chance.below(5), shade = chance.below(white + 1);
    for (tools::CapturedFrame& frame : capture.frames) {
        if (kind == 4) frame.samples = capture.frames[0].samples;
        if (kind == 4 || (kind != 0 && chance.one_in(4))) continue;
        for (std::size_t i = 0; i < frame.samples.size(); ++i)
            frame.samples[i] = static_cast<std::uint16_t>(kind == 0   ? chance.below(white + 1)
                                                          : kind == 1 ? chance.any()
                                                          : kind == 2 ? (i / 16 % 2 != 0 ? white : 0)
                                                                      : shade);
    }
}

void spoil_metadata(Chance& chance, tools::Capture& capture) {
    const bool all = chance.one_in(2);
    const int field = chance.below(9), which = chance.below(static_cast<int>(capture.frames.size()));
    const float value = odd_value(chance);
    for (int i = 0; i < static_cast<int>(capture.frames.size()); ++i) {
        if (!all && i != which) continue;
        tools::CapturedFrame& frame = capture.frames[static_cast<std::size_t>(i)];
        _tag_RAWFrameInfo& info = frame.info;
        switch (field) {
        case 0: frame.ev = value; break;
        case 1: info.shutter = value; break;
        case 2: info.sensorGain = value; break;
        case 3: info.ispGain = value; break;
        case 4: info.adrc_gain = value; break;
        case 5: info.wbGain[chance.below(4)] = value; break;
        case 6: info.blackLevel[chance.below(4)] = static_cast<std::uint32_t>(chance.below(1 << capture.depth)); break;
        case 7: info.luxIndex = static_cast<std::uint32_t>(chance.any()); break;
        default: info.lscTable[chance.below(4)][chance.below(221)] = value;
        }
    }
}

void add_faces(Chance& chance, tools::Capture& capture) {
    const auto place = [&](int side) { return chance.one_in(8) ? chance.any() : chance.below(2 * side) - side / 2; };
    for (int faces = chance.below(6); faces > 0; --faces)
        capture.faces.push_back(
            {place(capture.width), place(capture.height), place(capture.width), place(capture.height)});
    capture.face_rotation = chance.one_in(4) ? chance.any() : 90 * chance.below(4);
}

// Asked a few times, then it has had enough.
int g_questions = 0;
std::int64_t cancel(std::int64_t, std::int64_t, void*) { return --g_questions == 0 ? KEL_NYXE_ERR_CANCELLED : 0; }

struct Picture {
    int result;
    std::vector<std::uint16_t> samples;
    bool operator==(const Picture&) const = default;
};

Picture usual_picture() {
    static const tools::Capture capture = sim::simulate(sim::street_scene(kSmall, kSmall));
    Shot shot(capture);
    const int result = client_run(&shot.client());
    return {result, shot.output()};
}

// What is wrong with the answer to this capture; null when nothing is.
const char* take(unsigned number) {
    static constexpr int kModes[] = {513, 514, 528, 544, 2315, 2330, 2341, 4097, 5376, 5380, 5393, 5404};
    Chance chance(number);
    tools::Capture capture = scene(chance, number);
    capture.camera_mode = chance.of(kModes);
    if (chance.one_in(3)) spoil_samples(chance, capture);
    if (chance.one_in(3)) spoil_metadata(chance, capture);
    if (chance.one_in(3)) add_faces(chance, capture);
    Shot shot(capture);
    ClientCapture& client = shot.client();
    g_questions = chance.one_in(4) ? 1 + chance.below(10) : 0;
    if (g_questions > 0) client.callback = cancel;
    const int result = client_run(&client);

    const __tag_rect& valid = client.rect;
    const bool empty = valid.right <= valid.left || valid.bottom <= valid.top;
    const bool refused = result == KEL_NYXE_ERR_INVALID_PARAM;
    const bool good = result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED;
    if (!good && !refused && result != KEL_NYXE_ERR_CANCELLED) return "an unexpected code";
    if (empty && !refused) return "no picture";
    if (valid.left < 0 || valid.top < 0 || valid.right > client.width || valid.bottom > client.height)
        return "a rectangle beyond the frame";
    if (!empty && *std::ranges::max_element(shot.output()) >= 1 << capture.depth) return "samples above white";
    if (Balance::now() != Balance{}) return "something was left behind";
    return nullptr;
}

long entries(const char* directory) {
    return std::distance(std::filesystem::directory_iterator(directory), std::filesystem::directory_iterator());
}

// The system lists a thread for a little while after it was joined.
bool threads_stay(long usual) {
    constexpr int kTries = 1000;
    for (int i = 0; i < kTries && entries("/proc/self/task") > usual; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return entries("/proc/self/task") > usual;
}

} // namespace

int main(int count, char** words) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    constexpr int kCaptures = 12;
#else
    constexpr int kCaptures = 60;
#endif
    const int captures = count > 1 ? std::atoi(words[1]) : kCaptures, first = count > 2 ? std::atoi(words[2]) : 1;
    platform::set_htp_idle(true); // a network takes longer than the rest of the capture
    const Picture before = usual_picture();
    const long files = entries("/proc/self/fd"), threads = entries("/proc/self/task");
    int faults = 0;
    const auto fault = [&](const char* what) {
        std::fprintf(stderr, "%s\n", what);
        ++faults;
    };
    for (int number = first; number < first + captures; ++number)
        if (const char* wrong = take(static_cast<unsigned>(number))) {
            std::fprintf(stderr, "capture %d: ", number);
            fault(wrong);
        }
    if (usual_picture() != before) fault("a usual capture doesn't give the same picture any more");
    if (entries("/proc/self/fd") != files) fault("files stay open");
    if (threads_stay(threads)) fault("threads stay behind");
    return faults == 0 ? 0 : 1;
}
