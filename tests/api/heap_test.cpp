// The heap runs out at one allocation of a capture after another, and has room again right after. Each time there must
// be a picture, if only of a single frame; it must be corrected, and nothing may stay behind. The captures are shared
// among processes, as allocations fail process-wide.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

#include "fixture.h"
#include "heap_fault.h"
#include "qnnhtp/qnnhtp_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;

namespace {

// A capture makes thousands of allocations, most of them in the same few loops. This many are tried unless all of them
// are asked for.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr long kTries = 120;
#else
constexpr long kTries = 340;
#endif

// The allocation at which the run first asks its caller. Around it the frames are sorted and corrected, and a picture
// that fails there is the hardest to save: all of these are tried.
long g_asked = 0;
constexpr long kBefore = 100;
constexpr long kAfter = 40;
// Without a GPU the engine has started and the run begins with these.
constexpr long kStart = 48;

std::int64_t note_asked(std::int64_t, std::int64_t, void*) {
    if (g_asked == 0) g_asked = heap_allocations();
    return 0;
}

bool has_picture(int result) { return result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED; }

// Light at the four places of the Bayer cell, summed up over the valid part.
std::array<double, 4> colours(const ClientCapture& client) {
    std::array<double, 4> sums{};
    const auto* samples = static_cast<const std::uint16_t*>(client.output);
    for (int y = client.rect.top; y < client.rect.bottom; ++y)
        for (int x = client.rect.left; x < client.rect.right; ++x)
            sums[static_cast<std::size_t>(y % 2 * 2 + x % 2)] += samples[y * client.pitch / 2 + x];
    return sums;
}

// A black level that is still there, or a gain map in place of a picture, makes red and blue too strong.
bool same_colours(const std::array<double, 4>& a, const std::array<double, 4>& b) {
    constexpr double kTolerance = 0.15;
    const auto differ = [&](std::size_t place) {
        return std::abs(a[place] / a[1] - b[place] / b[1]) > kTolerance * b[place] / b[1];
    };
    return !differ(0) && !differ(3);
}

// Memory is short before the first capture has set anything up, and stays so until the context is gone.
bool closes_without_memory() {
    void* handle = nullptr;
    const bool started =
        KEL_NYXE_Init(&handle, 513, 3, kSmall, kSmall) == KEL_NYXE_OK && KEL_NYXE_PreProcess(handle) == KEL_NYXE_OK;
    arm_heap_fault(1, std::numeric_limits<long>::max());
    KEL_NYXE_Uninit(&handle);
    arm_heap_fault(0);
    return started && Balance::now() == Balance{};
}

bool try_allocations(int process, int processes, bool all) {
    if (!closes_without_memory()) return false;
    platform::set_htp_idle(true); // a network takes longer than the rest of the capture
    // So does finding people, which is left to the sample.
    const sim::Scene scene = all ? sim::street_scene(kSmall, kSmall) : sim::portrait_scene(kSmall, kSmall);
    const nyxe::tools::Capture capture = sim::simulate(scene, {.exposures = {{-4}, {-2}, {}, {}}});
    std::array<double, 4> seen{}; // in what the last run wrote
    bool promised = false;        // the rectangle says that there is a picture
    const auto run = [&](long failing) {
        Shot shot(capture);
        ClientCapture& client = shot.client();
        client.callback = note_asked;
        arm_heap_fault(failing);
        const int result = client_run(&client);
        seen = colours(client);
        promised = client.rect.right > client.rect.left;
        return result;
    };
    run(0); // what the first capture of a process sets up stays
    g_asked = 0;
    if (!has_picture(run(0))) return false;
    const long allocations = heap_allocations();
    const std::array<double, 4> expected = seen;
    bool good = allocations > 0;
    const auto try_call = [&](long call) {
        const int result = run(call);
        const bool wrote = seen[1] > 0;
        if (wrote && promised && (has_picture(result) || result == KEL_NYXE_ERR_NO_MEMORY) &&
            same_colours(seen, expected) && Balance::now() == Balance{})
            return;
        std::fprintf(stderr, "allocation %ld of %ld failed: result %d, colours %.3f %.3f, expected %.3f %.3f\n", call,
                     allocations, result, seen[0] / seen[1], seen[3] / seen[1], expected[0] / expected[1],
                     expected[3] / expected[1]);
        good = false;
    };
    for (long call = 1 + process / 2; call <= kStart; call += (processes + 1) / 2) try_call(call);
    const long first = std::max(g_asked - kBefore, 1L);
    const long last = g_asked + kAfter;
    for (long call = first + process; call <= last; call += processes) try_call(call);
    const long tries = all ? allocations : std::min(allocations, kTries);
    for (long attempt = process; attempt < tries; attempt += processes)
        if (const long call = 1 + attempt * allocations / tries; call < first || call > last) try_call(call);
    return good;
}

} // namespace

// Any argument asks for all allocations.
int main(int count, char**) {
    const int processes = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, 8);
    for (int i = 0; i < processes; ++i)
        if (fork() == 0) {
            if (i % 2 != 0) setenv("OCL_ICD_VENDORS", "/nowhere", 1); // phones without a GPU run out of memory as well
            _exit(try_allocations(i, processes, count > 1) ? 0 : 1);
        }
    int status = 0;
    bool good = true;
    while (wait(&status) > 0) good = good && status == 0;
    return good ? 0 : 1;
}
