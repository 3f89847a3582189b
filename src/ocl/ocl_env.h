// One user's side of the GPU: device, queue and kernels. Users share nothing, so several may run at the same time.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "ocl/device.h"
#include "ocl/kernel_pack.h"

namespace nyxe::ocl {

class OclMem;

// Work items: along the row, rows, and planes. Nothing is launched when one of them is not positive.
struct WorkSize {
    int x;
    int y = 1;
    int z = 1;
    bool measured = false; // a local size that was the fastest: no rule of thumb takes its place
};
constexpr WorkSize kAnyLocalSize = {0, 0, 0};

// What kernels took while they were timed. Those that were launched with a measured size say what others they could
// have.
struct KernelTiming {
    std::uint64_t nanoseconds = 0;
    WorkSize global = {0, 0, 0}; // the largest, along each side
    int largest_group = 0;       // that all of them take; 0: there were none
    bool refused = false;        // one could not have the size, and got the driver's choice
};

// Work of low priority leaves the GPU to others, the screen above all, where the driver lets it.
enum class Priority { kNormal, kLow };

// The first failure of a run is kept, and later launches do nothing. So stages launch one kernel after the other
// without a check, and whoever needs to know asks status().
class OclEnv {
public:
    // Null, after logging why, when this device cannot serve: no OpenCL, or no kernel pack made for it. The
    // programs whose names start with `group` are built at once; an empty name leaves them all to build_program.
    static std::unique_ptr<OclEnv> OclEnvCreate(std::string_view group = "plexo/",
                                                Priority priority = Priority::kNormal);
    ~OclEnv();

    OclEnv(const OclEnv&) = delete;
    OclEnv& operator=(const OclEnv&) = delete;

    // Builds one program of the pack, unless it is there already. Its kernels are then known by their names and the
    // suffix. False, after logging why, when the pack lacks it or the driver refuses it.
    bool build_program(const std::string& name, const std::string& suffix);
    // Work items that a group of this kernel may have.
    int largest_group(const std::string& kernel) const;

    // Sets the arguments in order and enqueues the kernel. An OclMem passes its buffer; anything else is passed by
    // value and must have the type that the kernel declares (int, float, cl_float4, ...; an image as cl_mem).
    // `launcher` names the operation in error messages.
    template <class... Arguments>
    void launch(const std::string& kernel, const char* launcher, WorkSize global, WorkSize local,
                const Arguments&... arguments) {
        cl_kernel handle = begin_launch(kernel);
        if (handle == nullptr) return;
        cl_uint index = 0;
        cl_int status = CL_SUCCESS;
        ((status = status != CL_SUCCESS ? status : set_argument(handle, index++, arguments)), ...);
        enqueue(handle, launcher, status, global, local);
    }

    // Work goes to the queue of this number, 0 from the start. Each keeps its order, but small kernels of one may run
    // beside large ones of the other.
    void choose_queue(int number);

    // What is enqueued here from now on waits for all that the other queue holds.
    void wait_for_other_queue();

    // Waits for everything that was enqueued.
    void finish();

    // In between, every kernel is waited for and timed by the device's own clock.
    void start_timing();
    KernelTiming stop_timing();

    // Logs a failure under the name of its operation and keeps the first one.
    void report(const char* operation, cl_int status);
    // Failures are logged so from now on. Returns how they were before.
    using FailureLog = void (*)(const char* operation, cl_int status);
    FailureLog log_failures(FailureLog log) { return std::exchange(log_, log); }
    cl_int status() const { return status_; }
    bool failed() const { return status_ != CL_SUCCESS; }
    void clear_status() { status_ = CL_SUCCESS; }

    const Api& api() const { return *api_; }
    const Device& device() const { return device_; }
    cl_context context() const { return context_; }
    cl_command_queue queue() const { return timing_ ? timed_queue_ : queues_[chosen_]; }

private:
    OclEnv() = default;
    bool open();
    bool open_context();
    bool open_queue(int number);
    bool build_programs(std::string_view group);
    bool Ocl_BuildProgram(const PackedProgram& packed, const std::string& suffix);

    cl_kernel begin_launch(const std::string& kernel);
    std::size_t largest_group(cl_kernel kernel) const;
    bool takes_local_size(cl_kernel kernel, WorkSize global, WorkSize local) const;
    void enqueue(cl_kernel kernel, const char* launcher, cl_int argument_status, WorkSize global, WorkSize local);
    void note_choices(cl_kernel kernel, WorkSize global);
    void add_time(cl_event event);
    cl_int set_argument(cl_kernel kernel, cl_uint index, const OclMem& memory);
    template <class Value> cl_int set_argument(cl_kernel kernel, cl_uint index, const Value& value) {
        return api_->clSetKernelArg(kernel, index, sizeof(value), &value);
    }

    std::shared_ptr<const Api> api_;
    Device device_;
    Priority priority_ = Priority::kNormal;
    cl_context context_ = nullptr;
    std::array<cl_command_queue, 2> queues_ = {}; // the second one once it is chosen
    int chosen_ = 0;
    cl_command_queue timed_queue_ = nullptr; // once it was needed: a clock costs others time
    bool timing_ = false;
    KernelTiming taken_;
    std::map<std::string, cl_program> programs_;
    std::unordered_map<std::string, cl_kernel> kernels_;
    cl_int status_ = CL_SUCCESS;
    FailureLog log_ = log_error;
};

} // namespace nyxe::ocl
