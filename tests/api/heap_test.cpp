// The heap runs out at one allocation of a capture after another. Each time the caller must get a code or a picture,
// and nothing may stay behind. The captures are shared among processes, as allocations fail process-wide.
#include <algorithm>
#include <cstdio>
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
constexpr long kTries = 24; // by each process
#else
constexpr long kTries = 60;
#endif

bool has_picture(int result) { return result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED; }

bool try_allocations(int process, int processes, bool all) {
    platform::set_htp_idle(true); // a network takes longer than the rest of the capture
    // So does finding people, which is left to the sample.
    const sim::Scene scene = all ? sim::street_scene(kSmall, kSmall) : sim::portrait_scene(kSmall, kSmall);
    const nyxe::tools::Capture capture = sim::simulate(scene, {.exposures = {{-4}, {-2}, {}, {}}});
    const auto run = [&](long failing) {
        arm_heap_fault(failing);
        return client_run(&Shot(capture).client());
    };
    run(0); // what the first capture of a process sets up stays
    if (!has_picture(run(0))) return false;
    const long allocations = heap_allocations();
    bool good = allocations > 0;
    const long tries = all ? allocations : std::min(allocations, kTries * processes);
    for (long attempt = process; attempt < tries; attempt += processes) {
        const long call = 1 + attempt * allocations / tries;
        const int result = run(call);
        if ((has_picture(result) || result == KEL_NYXE_ERR_NO_MEMORY) && Balance::now() == Balance{}) continue;
        std::fprintf(stderr, "allocation %ld of %ld failed: result %d\n", call, allocations, result);
        good = false;
    }
    return good;
}

} // namespace

// Any argument asks for all allocations.
int main(int count, char**) {
    const int processes = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, 8);
    for (int i = 0; i < processes; ++i)
        if (fork() == 0) _exit(try_allocations(i, processes, count > 1) ? 0 : 1);
    int status = 0;
    bool good = true;
    while (wait(&status) > 0) good = good && status == 0;
    return good ? 0 : 1;
}
