// How long kernels take, by the device's own clock.
#include <algorithm>

#include "ocl/fastest_group.h"
#include "ocl/ocl_env.h"

namespace nyxe::ocl {

// The profiling queue is made on the first call and kept for later ones. If it cannot be made, the
// method leaves before timing_ is set, so no measurement begins.
void OclEnv::start_timing() {
    if (timed_queue_ == nullptr) {
        cl_int status = CL_SUCCESS;
        timed_queue_ = api_->clCreateCommandQueue(context_, device_.id, CL_QUEUE_PROFILING_ENABLE, &status);
        if (timed_queue_ == nullptr) return report("clCreateCommandQueue", status);
    }
    finish(); // what comes now may need what the other queues still make
    taken_ = {};
    timing_ = true;
}

// The last commands must end before the total is handed out. Without a running measurement nothing
// is waited for, and the total gathered last is returned again.
KernelTiming OclEnv::stop_timing() {
    if (timing_)
        if (const cl_int status = api_->clFinish(timed_queue_); status != CL_SUCCESS) report("clFinish", status);
    timing_ = false;
    return taken_;
}

// Collects limits that suit every kernel of the measurement: the widest work on each axis and the
// smallest of the group limits. Works of 640 x 1 and 320 x 480 give 640 x 480, which neither
// kernel had.
void OclEnv::note_choices(cl_kernel kernel, WorkSize global) {
    taken_.global = {std::max(taken_.global.x, global.x), std::max(taken_.global.y, global.y),
                     std::max(taken_.global.z, global.z)};
    // The cap keeps the cast to int in range. Zero in taken_.largest_group means that no kernel
    // was noted yet, so a limit of zero is reported and not stored.
    const auto most = static_cast<int>(std::min<std::size_t>(largest_group(kernel), INT32_MAX));
    if (most == 0) return report("clGetKernelWorkGroupInfo", CL_INVALID_VALUE);
    taken_.largest_group = taken_.largest_group == 0 ? most : std::min(taken_.largest_group, most);
}

void OclEnv::add_time(cl_event event) {
    cl_ulong start = 0, end = 0;
    const auto ask = [&](cl_profiling_info what, cl_ulong& time) {
        return api_->clGetEventProfilingInfo(event, what, sizeof(time), &time, nullptr);
    };
    // Names the call that status came from, for the report below.
    const char* operation = "clWaitForEvents";
    // The device has both times only once the command is complete, so the wait comes before the
    // questions.
    cl_int status = api_->clWaitForEvents(1, &event);
    if (status == CL_SUCCESS) {
        operation = "clGetEventProfilingInfo";
        status = ask(CL_PROFILING_COMMAND_START, start);
        if (status == CL_SUCCESS) status = ask(CL_PROFILING_COMMAND_END, end);
    }
    if (status != CL_SUCCESS) report(operation, status);
    if (const cl_int released = api_->clReleaseEvent(event); released != CL_SUCCESS) report("clReleaseEvent", released);
    taken_.nanoseconds += end - start;
}

namespace {

// The next larger group: the first side doubles; once it exceeds the work, it begins anew and the next side doubles.
bool next_group(WorkSize& group, WorkSize global) {
    // For work of 4 x 2 x 1, the groups after 1 x 1 x 1 are 2 x 1, 4 x 1, 1 x 2, 2 x 2 and 4 x 2;
    // then the third side exceeds its limit and the result is false.
    group.x *= 2;
    if (group.x <= global.x) return true;
    group.x = 1;
    group.y *= 2;
    if (group.y <= global.y) return true;
    group.y = 1;
    group.z *= 2;
    return group.z <= global.z;
}

} // namespace

// The first measurement, with kUsual, gives the time to beat as well as the limits of the search.
// A failed measurement at any point ends the search without a result.
std::optional<WorkSize> fastest_group(const std::function<std::optional<KernelTiming>(WorkSize)>& measure) {
    constexpr WorkSize kUsual = {0, 0, 0, true};
    const std::optional<KernelTiming> first = measure(kUsual);
    if (!first || first->largest_group == 0) return std::nullopt;
    WorkSize best = kUsual;
    std::uint64_t least = first->nanoseconds;
    WorkSize group = {1, 1, 1, true};
    do {
        // The product is taken in 64 bits so that three large sides cannot overflow. In a do-while
        // loop, continue still runs the condition, so the next group is reached.
        if (std::int64_t{group.x} * group.y * group.z > first->largest_group) continue;
        // Who is faster must be so twice: others disturb what is measured.
        std::uint64_t taken = 0;
        // The slower run counts. Against 900, runs of 850 and 880 win with 880, while a first run
        // of 905 makes the second needless. A refused group is given the time to beat and so
        // loses.
        for (int run = 0; run < 2 && taken < least; ++run) {
            const std::optional<KernelTiming> one = measure(group);
            if (!one) return std::nullopt;
            taken = one->refused ? least : std::max(taken, one->nanoseconds);
        }
        if (taken >= least) continue;
        least = taken;
        best = group;
    } while (next_group(group, first->global));
    return best;
}

} // namespace nyxe::ocl
