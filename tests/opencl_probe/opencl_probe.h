// An OpenCL library that passes every call on to the real one, counts the calls and the memory, lets one of them fail
// and measures kernels.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace opencl_probe {

// Counts anew. The call with this number, 1 being the next one, fails as if the device had run out of resources;
// 0: none does. Objects are released all the same. A device that is lost fails at all calls that follow, too.
void fail_call(int number, bool lost = false);
int calls();

// Whether launches with a local size are refused, as drivers do that want it to divide the global size.
void refuse_groups(bool refuse);

// Whether the device says that it shares no addresses with the processor.
void hide_shared_memory(bool hide);

// Whether whoever reads or writes more than a few bytes behind a buffer made from now on ends the process.
void guard_buffers(bool guard);

// Lets the device name another maker and further extensions. What only that maker's driver knows is noted, and kept
// from the real one. Empty texts: the device says what it is.
void pretend(const std::string& maker, const std::string& extensions = {});
// The properties of the last context and of the last queue, without the 0 at their end.
std::vector<long> context_properties();
std::vector<long> queue_properties();

// Contexts, queues, programs, kernels, buffers and images that were made and not yet released.
int objects();

// The most bytes that buffers took together since fail_call().
std::size_t peak_memory();

struct KernelTime {
    std::string kernel;
    int launches;
    double milliseconds; // of processor time over all cores, for all launches
};

// Measures from now on, one kernel at a time, until times() is asked.
void measure_kernels();
std::vector<KernelTime> times();

} // namespace opencl_probe
