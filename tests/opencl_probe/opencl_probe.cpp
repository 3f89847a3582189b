/*
 * Defines OpenCL entry points that count calls, can make a chosen one fail, and otherwise hand
 * over to the real functions in libOpenCL.so.1. Tests steer it through the functions of
 * opencl_probe at the end, before the code under test runs, and read the counts afterwards. On the
 * way it tracks live objects, buffer memory and kernel times, and can refuse work groups, hide
 * shared memory, guard buffers or pretend another maker. Switches and counters are atomic, and
 * memory and times have a mutex; the disguise has no lock and is for tests with one thread.
 */
#include "opencl_probe.h"

// Has to precede cl.h. Version 200 declares shared memory and clCreateCommandQueueWithProperties,
// and the next macro keeps clCreateCommandQueue usable without a warning.
#define CL_TARGET_OPENCL_VERSION 200
#define CL_USE_DEPRECATED_OPENCL_1_2_APIS
#include <CL/cl.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>
#include <mutex>

#include <dlfcn.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// Calls since the last fail_call(), failed ones included.
std::atomic<int> call_count = 0;
// Calls are numbered from 1, so 0 matches none.
std::atomic<int> failing_call = 0;

// When set, the calls after failing_call fail too.
std::atomic<bool> device_lost = false;

// Decides the fate of one call and must run once per entry, or later calls get other numbers.
// After fail_call(3, false) call 3 fails and call 4 works again; after fail_call(3, true) call 4
// and all that follow fail as well. The atomic increment gives each thread a number of its own, so
// two threads cannot both be call 3.
bool fails() {
    const int call = ++call_count;
    return call == failing_call || (device_lost && call > failing_call);
}

// Objects created and not yet released. Creation raises it and release lowers it, so a balanced
// run ends where it began.
std::atomic<int> object_count = 0;
std::atomic<bool> groups_refused = false;
std::atomic<bool> buffers_guarded = false;
std::atomic<bool> shared_memory_hidden = false;

// The comparison adds 1 for a real object and 0 for null, so a creation that the driver refused is
// not counted.
template <class Object> Object counted(Object object) {
    object_count += object != nullptr;
    return object;
}
// Chosen over the template for void*. A mapping is ended by an unmap, which does not lower the
// count, so counting it would look like a leak.
void* counted(void* mapped) { return mapped; }

// Looks the name up in the library's own handle, since a plain reference would lead back to the
// function defined here. The handle is opened once per function type and never closed; repeated
// dlopen calls give the same library.
template <class Function> Function real(const char* name) {
    static void* const library = dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_LOCAL);
    return reinterpret_cast<Function>(dlsym(library, name));
}

// Adds up the sizes of live buffers and remembers the highest sum. The mutex guards the other
// three members, and each method takes it.
class Memory {
public:
    void add(cl_mem buffer, std::size_t size) {
        const std::lock_guard lock(mutex_);
        sizes_[buffer] = size;
        now_ += size;
        peak_ = std::max(peak_, now_);
    }
    void remove(cl_mem object) {
        const std::lock_guard lock(mutex_);
        const auto found = sizes_.find(object);
        // These were never added, and a part shares the storage of its parent, so nothing is
        // subtracted.
        if (found == sizes_.end()) return; // an image or a part of a buffer
        now_ -= found->second;
        sizes_.erase(found);
    }
    std::size_t peak() {
        const std::lock_guard lock(mutex_);
        return peak_;
    }
    // The new peak starts from what is still alive, not from 0: with 3 MB held after a peak of 10
    // MB it becomes 3 MB.
    void restart() {
        const std::lock_guard lock(mutex_);
        peak_ = now_;
    }

private:
    std::mutex mutex_;
    std::map<cl_mem, std::size_t> sizes_;
    std::size_t now_ = 0;
    std::size_t peak_ = 0;
};

Memory& memory() {
    static Memory instance;
    return instance;
}

// Memory that ends where pages begin which nobody may touch. It stays for the rest of the process.
void* guarded_memory(std::size_t size) {
    constexpr std::size_t kAlignment = 128;
    constexpr std::size_t kGuard = 16 << 20; // kernels that go astray go by whole planes
    const auto page = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    // Rounds up to whole pages: with pages of 4096 bytes, a size of 5000 takes 8192.
    const std::size_t used = (size + page - 1) / page * page;
    auto* const start = static_cast<char*>(
        mmap(nullptr, used + kGuard, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
    // Any access behind the used pages now ends the process at the spot, instead of quietly
    // changing other data.
    mprotect(start + used, kGuard, PROT_NONE);
    // Pushes the block towards the guard as far as the alignment lets it. For 5000 bytes in 8192
    // it starts at 3072 and ends 120 bytes before the guard; the gap stays below 128, so a smaller
    // overrun can go unnoticed.
    return start + (used - size) / kAlignment * kAlignment;
}

// An empty maker means no disguise. The two lists hold the properties last asked for while in
// disguise.
struct Disguise {
    std::string maker, extensions;
    std::vector<long> context, queue;
};

Disguise& disguise() {
    static Disguise instance;
    return instance;
}

// Only in disguise: other tests have several threads.
template <class Property> void note(std::vector<long> Disguise::*member, const Property* properties) {
    if (disguise().maker.empty()) return;
    std::vector<long>& list = disguise().*member;
    list.clear();
    // OpenCL property lists are names and values in turn, closed by a zero. They are stored flat,
    // without that zero; a null list leaves the result empty.
    for (; properties != nullptr && *properties != 0; ++properties) list.push_back(static_cast<long>(*properties));
}

// A launch gets just the kernel's handle, so names are noted at creation and looked up when
// timing. Times are keyed by name, so kernels of the same name add up in one entry.
struct Measurement {
    std::mutex mutex;
    bool running = false;
    std::map<cl_kernel, std::string> names;
    std::map<std::string, opencl_probe::KernelTime> times;
};

Measurement& measurement() {
    static Measurement instance;
    return instance;
}

} // namespace

#define REAL(name) real<decltype(&name)>(#name)

// Answers with a status.
#define PASS(name, parameters, arguments)                                                                              \
    cl_int name parameters { return fails() ? CL_OUT_OF_RESOURCES : REAL(name) arguments; }

// Has its effect even when it fails: what was released is gone, and nothing runs any more.
#define PASS_ALWAYS(name, parameters, arguments)                                                                       \
    cl_int name parameters {                                                                                           \
        const cl_int status = REAL(name) arguments;                                                                    \
        return fails() ? CL_OUT_OF_RESOURCES : status;                                                                 \
    }

// Counts and releases first and lets fails() pick just the answer, so a test that makes a release
// fail still sees the object gone.
#define PASS_RELEASE(name, type)                                                                                       \
    cl_int name(type object) {                                                                                         \
        --object_count;                                                                                                \
        const cl_int status = REAL(name)(object);                                                                      \
        return fails() ? CL_OUT_OF_RESOURCES : status;                                                                 \
    }

// Answers with an object and puts the status where `status` points.
#define PASS_CREATION(type, name, parameters, arguments)                                                               \
    type name parameters {                                                                                             \
        if (!fails()) return counted(REAL(name) arguments);                                                            \
        if (status != nullptr) *status = CL_OUT_OF_RESOURCES;                                                          \
        return nullptr;                                                                                                \
    }

extern "C" {

// Parameters and arguments travel in parentheses, since their commas would otherwise split them
// into several macro arguments.
PASS(clGetPlatformIDs, (cl_uint entries, cl_platform_id* ids, cl_uint* count), (entries, ids, count))
PASS(clGetDeviceIDs, (cl_platform_id platform, cl_device_type type, cl_uint entries, cl_device_id* ids, cl_uint* count),
     (platform, type, entries, ids, count))
cl_int clGetDeviceInfo(cl_device_id device, cl_device_info what, size_t size, void* value, size_t* needed) {
    if (fails()) return CL_OUT_OF_RESOURCES;
    // The answer of a driver from before OpenCL 2.0, which does not know this query.
    if (shared_memory_hidden && what == CL_DEVICE_SVM_CAPABILITIES) return CL_INVALID_VALUE;
    const Disguise& now = disguise();
    if (now.maker.empty() || (what != CL_DEVICE_VENDOR && what != CL_DEVICE_VERSION && what != CL_DEVICE_EXTENSIONS))
        return REAL(clGetDeviceInfo)(device, what, size, value, needed);
    // In disguise the version reads as an empty string.
    const std::string text = what == CL_DEVICE_VENDOR ? now.maker : what == CL_DEVICE_EXTENSIONS ? now.extensions : "";
    // Callers usually ask twice, first for the length with a null value and then for the text. The
    // length includes the closing zero.
    if (needed != nullptr) *needed = text.size() + 1;
    if (value != nullptr) std::copy_n(text.c_str(), std::min(size, text.size() + 1), static_cast<char*>(value));
    return CL_SUCCESS;
}
PASS(clBuildProgram,
     (cl_program program, cl_uint count, const cl_device_id* devices, const char* options,
      void(CL_CALLBACK* notify)(cl_program, void*), void* data),
     (program, count, devices, options, notify, data))
PASS(clSetKernelArg, (cl_kernel kernel, cl_uint index, size_t size, const void* value), (kernel, index, size, value))
PASS(clGetKernelWorkGroupInfo,
     (cl_kernel kernel, cl_device_id device, cl_kernel_work_group_info what, size_t size, void* value, size_t* needed),
     (kernel, device, what, size, value, needed))
PASS(clFlush, (cl_command_queue queue), (queue))
PASS(clEnqueueUnmapMemObject,
     (cl_command_queue queue, cl_mem memory, void* mapped, cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, memory, mapped, waits, wait, event))
PASS(clEnqueueReadBufferRect,
     (cl_command_queue queue, cl_mem memory, cl_bool blocking, const size_t* origin, const size_t* host_origin,
      const size_t* region, size_t row, size_t slice, size_t host_row, size_t host_slice, void* host, cl_uint waits,
      const cl_event* wait, cl_event* event),
     (queue, memory, blocking, origin, host_origin, region, row, slice, host_row, host_slice, host, waits, wait, event))
PASS(clEnqueueWriteBufferRect,
     (cl_command_queue queue, cl_mem memory, cl_bool blocking, const size_t* origin, const size_t* host_origin,
      const size_t* region, size_t row, size_t slice, size_t host_row, size_t host_slice, const void* host,
      cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, memory, blocking, origin, host_origin, region, row, slice, host_row, host_slice, host, waits, wait, event))

PASS(clEnqueueCopyBufferToImage,
     (cl_command_queue queue, cl_mem from, cl_mem to, size_t offset, const size_t* origin, const size_t* region,
      cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, from, to, offset, origin, region, waits, wait, event))
PASS(clEnqueueMarkerWithWaitList, (cl_command_queue queue, cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, waits, wait, event))
PASS(clEnqueueBarrierWithWaitList, (cl_command_queue queue, cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, waits, wait, event))

PASS(clWaitForEvents, (cl_uint count, const cl_event* events), (count, events))
PASS(clGetEventProfilingInfo, (cl_event event, cl_profiling_info what, size_t size, void* value, size_t* needed),
     (event, what, size, value, needed))

PASS_ALWAYS(clReleaseEvent, (cl_event event), (event))
PASS_ALWAYS(clFinish, (cl_command_queue queue), (queue))
PASS_RELEASE(clReleaseContext, cl_context)
PASS_RELEASE(clReleaseCommandQueue, cl_command_queue)
PASS_RELEASE(clReleaseProgram, cl_program)
PASS_RELEASE(clReleaseKernel, cl_kernel)

cl_context clCreateContext(const cl_context_properties* properties, cl_uint count, const cl_device_id* devices,
                           void(CL_CALLBACK* notify)(const char*, const void*, size_t, void*), void* data,
                           cl_int* status) {
    // Noted before the call can fail, so a test sees what was asked for either way.
    note(&Disguise::context, properties);
    // The properties are not passed on: those meant for a pretended maker may be unknown to the
    // real driver, which would refuse the context.
    if (!fails()) return counted(REAL(clCreateContext)(nullptr, count, devices, notify, data, status));
    if (status != nullptr) *status = CL_OUT_OF_RESOURCES;
    return nullptr;
}

cl_command_queue clCreateCommandQueue(cl_context context, cl_device_id device, cl_command_queue_properties properties,
                                      cl_int* status) {
    // Empties the list, as this call has no property list. The type is spelled out because it
    // cannot be deduced from nullptr.
    note<cl_queue_properties>(&Disguise::queue, nullptr);
    if (!fails()) return counted(REAL(clCreateCommandQueue)(context, device, properties, status));
    if (status != nullptr) *status = CL_OUT_OF_RESOURCES;
    return nullptr;
}

cl_command_queue clCreateCommandQueueWithProperties(cl_context context, cl_device_id device,
                                                    const cl_queue_properties* properties, cl_int* status) {
    // Goes through the function above, which does the counting and failing, so this is one call
    // and one object. The real queue gets no properties at all. Noting has to come afterwards,
    // because that function empties the list.
    cl_command_queue queue = clCreateCommandQueue(context, device, 0, status);
    note(&Disguise::queue, properties);
    return queue;
}

PASS_CREATION(cl_program, clCreateProgramWithBinary,
              (cl_context context, cl_uint count, const cl_device_id* devices, const size_t* sizes,
               const unsigned char** binaries, cl_int* binary_status, cl_int* status),
              (context, count, devices, sizes, binaries, binary_status, status))
PASS_CREATION(cl_mem, clCreateSubBuffer,
              (cl_mem buffer, cl_mem_flags flags, cl_buffer_create_type type, const void* region, cl_int* status),
              (buffer, flags, type, region, status))
PASS_CREATION(cl_mem, clCreateImage,
              (cl_context context, cl_mem_flags flags, const cl_image_format* format, const cl_image_desc* shape,
               void* host, cl_int* status),
              (context, flags, format, shape, host, status))
PASS_CREATION(void*, clEnqueueMapBuffer,
              (cl_command_queue queue, cl_mem memory, cl_bool blocking, cl_map_flags flags, size_t offset, size_t size,
               cl_uint waits, const cl_event* wait, cl_event* event, cl_int* status),
              (queue, memory, blocking, flags, offset, size, waits, wait, event, status))

PASS_CREATION(void*, clEnqueueMapImage,
              (cl_command_queue queue, cl_mem image, cl_bool blocking, cl_map_flags flags, const size_t* origin,
               const size_t* region, size_t* row, size_t* slice, cl_uint waits, const cl_event* wait, cl_event* event,
               cl_int* status),
              (queue, image, blocking, flags, origin, region, row, slice, waits, wait, event, status))
PASS(clEnqueueSVMMap,
     (cl_command_queue queue, cl_bool blocking, cl_map_flags flags, void* memory, size_t size, cl_uint waits,
      const cl_event* wait, cl_event* event),
     (queue, blocking, flags, memory, size, waits, wait, event))
PASS(clEnqueueSVMUnmap, (cl_command_queue queue, void* memory, cl_uint waits, const cl_event* wait, cl_event* event),
     (queue, memory, waits, wait, event))
PASS(clSetKernelArgSVMPointer, (cl_kernel kernel, cl_uint index, const void* memory), (kernel, index, memory))

void* clSVMAlloc(cl_context context, cl_svm_mem_flags flags, size_t size, cl_uint alignment) {
    // fails() is asked first, so the call keeps its number even while shared memory is hidden.
    // Null is the one sign of failure here, as there is no status.
    if (fails() || shared_memory_hidden) return nullptr;
    void* memory = REAL(clSVMAlloc)(context, flags, size, alignment);
    // Raised by hand, because counted() leaves a void* alone.
    object_count += memory != nullptr;
    return memory;
}
void clSVMFree(cl_context context, void* memory) {
    --object_count;
    // Returns nothing and so cannot report a failure; it takes no number among the calls.
    REAL(clSVMFree)(context, memory);
}

cl_mem clCreateBuffer(cl_context context, cl_mem_flags flags, size_t size, void* host, cl_int* status) {
    if (fails()) {
        if (status != nullptr) *status = CL_OUT_OF_RESOURCES;
        return nullptr;
    }
    // Memory that the caller brings is left as it is.
    if (buffers_guarded && host == nullptr) {
        host = guarded_memory(size);
        // OpenCL refuses a host pointer without a flag that explains it, and does not allow
        // CL_MEM_ALLOC_HOST_PTR together with CL_MEM_USE_HOST_PTR.
        flags = (flags & ~cl_mem_flags{CL_MEM_ALLOC_HOST_PTR}) | CL_MEM_USE_HOST_PTR;
    }
    cl_mem buffer = counted(REAL(clCreateBuffer)(context, flags, size, host, status));
    memory().add(buffer, size);
    return buffer;
}

cl_int clReleaseMemObject(cl_mem object) {
    // Has to come before the real release: afterwards the driver may give the same handle to a new
    // buffer of another thread, whose entry would then be erased.
    memory().remove(object);
    --object_count;
    const cl_int status = REAL(clReleaseMemObject)(object);
    return fails() ? CL_OUT_OF_RESOURCES : status;
}

cl_kernel clCreateKernel(cl_program program, const char* name, cl_int* status) {
    if (fails()) {
        if (status != nullptr) *status = CL_OUT_OF_RESOURCES;
        return nullptr;
    }
    cl_kernel kernel = counted(REAL(clCreateKernel)(program, name, status));
    const std::lock_guard lock(measurement().mutex);
    // A handle that the driver uses again gets the name of its newest kernel.
    measurement().names[kernel] = name;
    return kernel;
}

cl_int clEnqueueNDRangeKernel(cl_command_queue queue, cl_kernel kernel, cl_uint dimensions, const size_t* offset,
                              const size_t* global, const size_t* local, cl_uint waits, const cl_event* wait,
                              cl_event* event) {
    if (fails()) return CL_OUT_OF_RESOURCES;
    // Launches that leave the local size to the driver still pass, so a caller can fall back to
    // that.
    if (groups_refused && local != nullptr) return CL_INVALID_WORK_GROUP_SIZE;
    // Held until the return, so measured launches run one at a time and their times do not mix.
    const std::lock_guard lock(measurement().mutex);
    const auto enqueue = REAL(clEnqueueNDRangeKernel);
    if (!measurement().running) return enqueue(queue, kernel, dimensions, offset, global, local, waits, wait, event);

    // Waits for earlier work, which would otherwise be counted to this kernel. These waits use the
    // real function and so do not shift the call numbers.
    REAL(clFinish)(queue);
    // Processor time of the whole process, summed over its threads: two threads busy for 5 ms give
    // 10 ms. It reflects a kernel's work where the driver runs it on the CPU within this process.
    const std::clock_t start = std::clock();
    const cl_int status = enqueue(queue, kernel, dimensions, offset, global, local, waits, wait, event);
    REAL(clFinish)(queue);
    const double milliseconds = 1e3 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    const std::string& name = measurement().names[kernel];
    opencl_probe::KernelTime& time = measurement().times[name];
    // The right side is built from the old values before it is assigned. A new name starts from
    // zeros, so its first launch gives a count of 1.
    time = {name, time.launches + 1, time.milliseconds + milliseconds};
    return status;
}

} // extern "C"

namespace opencl_probe {

// Starts a new run: numbering begins again at 1 and the memory peak at what is alive now. Number 0
// lets all calls pass, or fails all of them if the device is lost as well. The count of objects
// goes on.
void fail_call(int number, bool lost) {
    device_lost = lost;
    failing_call = number;
    call_count = 0;
    memory().restart();
}

int calls() { return call_count; }

void refuse_groups(bool refuse) { groups_refused = refuse; }

void hide_shared_memory(bool hide) { shared_memory_hidden = hide; }

// Applies to buffers created from now on; existing ones stay where they are.
void guard_buffers(bool guard) { buffers_guarded = guard; }

// Also forgets the properties noted so far. An empty maker takes the disguise off.
void pretend(const std::string& maker, const std::string& extensions) { disguise() = {maker, extensions, {}, {}}; }
std::vector<long> context_properties() { return disguise().context; }
std::vector<long> queue_properties() { return disguise().queue; }

// Not set back by fail_call(), so compare the values before and after a run.
int objects() { return object_count; }

std::size_t peak_memory() { return memory().peak(); }

void measure_kernels() {
    const std::lock_guard lock(measurement().mutex);
    // The names stay, since kernels created before the measurement are launched during it.
    measurement().times.clear();
    measurement().running = true;
}

// Ends the measurement and returns one entry per kernel name, in alphabetical order. The times are
// kept until measure_kernels() is called again.
std::vector<KernelTime> times() {
    const std::lock_guard lock(measurement().mutex);
    measurement().running = false;
    std::vector<KernelTime> result;
    for (const auto& [name, time] : measurement().times) result.push_back(time);
    return result;
}

} // namespace opencl_probe
