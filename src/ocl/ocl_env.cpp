#include "ocl/ocl_env.h"

#include <array>
#include <sstream>

#include "ocl/ocl_mem.h"

namespace nyxe::ocl {
namespace {

// A processor works through a group in one loop: it should follow a row, or as much of it as fits evenly.
WorkSize row_group(WorkSize global) {
    constexpr int kMost = 4096;
    int parts = (global.x + kMost - 1) / kMost;
    while (global.x % parts != 0) ++parts;
    return {global.x / parts, 1, 1};
}

// Adreno's context has hints for its work as a whole, though the priority is low: be fast when it is your turn.
constexpr cl_context_properties kAdrenoHints[] = {0x40c2, 0x40c3, // performance: high
                                                  0x40c9, 0x40cc, // priority: low
                                                  0};
constexpr cl_queue_properties kLowPriority[] = {CL_QUEUE_PRIORITY_KHR, CL_QUEUE_PRIORITY_LOW_KHR, 0};

} // namespace

std::unique_ptr<OclEnv> OclEnv::OclEnvCreate(std::string_view group, Priority priority) {
    std::unique_ptr<OclEnv> env(new OclEnv);
    env->priority_ = priority;
    if (!env->open()) return nullptr;
    if (!group.empty() && !env->build_programs(group)) return nullptr;
    return env;
}

bool OclEnv::open() {
    api_ = load_library();
    if (api_ == nullptr) {
        log_line("Error: LoadOpenCLLibrary failed.\n");
        return false;
    }
    device_ = choose_device(*api_);
    return device_ && open_context() && open_queue(0);
}

bool OclEnv::open_context() {
    const bool hints = priority_ == Priority::kLow && device_.vendor == Vendor::kQualcomm;
    cl_int status = CL_SUCCESS;
    context_ = api_->clCreateContext(hints ? kAdrenoHints : nullptr, 1, &device_.id, nullptr, nullptr, &status);
    if (context_ == nullptr) report("clCreateContext", status);
    return context_ != nullptr;
}

bool OclEnv::open_queue(int number) {
    const bool low = priority_ == Priority::kLow && device_.queue_priorities;
    cl_int status = CL_SUCCESS;
    queues_[number] = low ? api_->clCreateCommandQueueWithProperties(context_, device_.id, kLowPriority, &status)
                          : api_->clCreateCommandQueue(context_, device_.id, 0, &status);
    if (queues_[number] == nullptr) report("clCreateCommandQueue", status);
    return queues_[number] != nullptr;
}

bool OclEnv::build_programs(std::string_view group) {
    const auto pack = KernelPack::load(pack_path(), device_, group);
    if (pack == nullptr) return false;
    for (const PackedProgram& program : pack->programs())
        if (!Ocl_BuildProgram(program, {})) return false;
    return true;
}

bool OclEnv::build_program(const std::string& name, const std::string& suffix) {
    if (programs_.contains(name)) return true;
    const auto pack = KernelPack::load(pack_path(), device_, name);
    if (pack == nullptr) return false;
    for (const PackedProgram& program : pack->programs())
        if (program.name == name) return Ocl_BuildProgram(program, suffix);
    log_line("Error: the kernel pack has no program %s.\n", name.c_str());
    return false;
}

bool OclEnv::Ocl_BuildProgram(const PackedProgram& packed, const std::string& suffix) {
    const std::size_t size = packed.binary.size();
    const unsigned char* binary = packed.binary.data();
    cl_int status = CL_SUCCESS;
    cl_program program = api_->clCreateProgramWithBinary(context_, 1, &device_.id, &size, &binary, nullptr, &status);
    if (program == nullptr) {
        report("clCreateProgramWithBinary", status);
        return false;
    }
    programs_.emplace(packed.name, program);
    status = api_->clBuildProgram(program, 1, &device_.id, packed.options.c_str(), nullptr, nullptr);
    if (status != CL_SUCCESS) {
        report("clBuildProgram", status);
        return false;
    }
    std::istringstream names(packed.kernels);
    for (std::string name; std::getline(names, name, ';');) {
        cl_kernel kernel = api_->clCreateKernel(program, name.c_str(), &status);
        if (kernel == nullptr) {
            report("clCreateKernel", status);
            return false;
        }
        kernels_.emplace(name + suffix, kernel);
    }
    return true;
}

OclEnv::~OclEnv() {
    if (api_ == nullptr) return;
    const auto check = [](const char* operation, cl_int status) {
        if (status != CL_SUCCESS) log_error(operation, status);
    };
    for (cl_command_queue queue : queues_)
        if (queue != nullptr) check("clFinish", api_->clFinish(queue));
    if (timed_queue_ != nullptr) check("clReleaseCommandQueue", api_->clReleaseCommandQueue(timed_queue_));
    for (const auto& [name, kernel] : kernels_) check("clReleaseKernel", api_->clReleaseKernel(kernel));
    for (const auto& [name, program] : programs_) check("clReleaseProgram", api_->clReleaseProgram(program));
    for (cl_command_queue queue : queues_)
        if (queue != nullptr) check("clReleaseCommandQueue", api_->clReleaseCommandQueue(queue));
    if (context_ != nullptr) check("clReleaseContext", api_->clReleaseContext(context_));
}

void OclEnv::report(const char* operation, cl_int status) {
    // An entry that the driver lacks leaves the status of a creation untouched.
    if (status == CL_SUCCESS) status = CL_INVALID_VALUE;
    log_(operation, status);
    if (status_ == CL_SUCCESS) status_ = status;
}

void OclEnv::choose_queue(int number) {
    if (queues_[number] != nullptr || open_queue(number)) chosen_ = number;
}

void OclEnv::wait_for_other_queue() {
    cl_command_queue other = queues_[1 - chosen_];
    if (failed() || other == nullptr) return;
    cl_event reached = nullptr;
    cl_int status = api_->clEnqueueMarkerWithWaitList(other, 0, nullptr, &reached);
    if (status != CL_SUCCESS) {
        report("clEnqueueMarkerWithWaitList", status);
        return;
    }
    status = api_->clFlush(other);
    if (status == CL_SUCCESS) status = api_->clEnqueueBarrierWithWaitList(queue(), 1, &reached, nullptr);
    if (status != CL_SUCCESS) report("clEnqueueBarrierWithWaitList", status);
    status = api_->clReleaseEvent(reached);
    if (status != CL_SUCCESS) report("clReleaseEvent", status);
}

void OclEnv::finish() {
    for (cl_command_queue queue : queues_) {
        const cl_int status = queue != nullptr ? api_->clFinish(queue) : CL_SUCCESS;
        if (status != CL_SUCCESS) report("clFinish", status);
    }
}

cl_kernel OclEnv::begin_launch(const std::string& kernel) {
    if (failed()) return nullptr;
    const auto found = kernels_.find(kernel);
    if (found != kernels_.end()) return found->second;
    report(kernel.c_str(), CL_INVALID_KERNEL_NAME);
    return nullptr;
}

cl_int OclEnv::set_argument(cl_kernel kernel, cl_uint index, const OclMem& memory) {
    if (memory.shared() != nullptr) return api_->clSetKernelArgSVMPointer(kernel, index, memory.shared());
    const cl_mem buffer = memory.buffer();
    return api_->clSetKernelArg(kernel, index, sizeof(buffer), &buffer);
}

std::size_t OclEnv::largest_group(cl_kernel kernel) const {
    std::size_t most = 0;
    const cl_int status =
        api_->clGetKernelWorkGroupInfo(kernel, device_.id, CL_KERNEL_WORK_GROUP_SIZE, sizeof(most), &most, nullptr);
    return status == CL_SUCCESS ? most : 0;
}

int OclEnv::largest_group(const std::string& kernel) const {
    const auto found = kernels_.find(kernel);
    return found != kernels_.end() ? static_cast<int>(largest_group(found->second)) : 0;
}

bool OclEnv::takes_local_size(cl_kernel kernel, WorkSize global, WorkSize local) const {
    if (local.x <= 0 || local.y <= 0 || local.z <= 0) return false;
    if (static_cast<std::size_t>(local.x) * local.y * local.z > largest_group(kernel)) return false;
    return device_.uneven_groups || (global.x % local.x == 0 && global.y % local.y == 0 && global.z % local.z == 0);
}

void OclEnv::enqueue(cl_kernel kernel, const char* launcher, cl_int argument_status, WorkSize global, WorkSize local) {
    if (argument_status != CL_SUCCESS) {
        report((std::string("clSetKernelArg ") + launcher).c_str(), argument_status);
        return;
    }
    if (global.x <= 0 || global.y <= 0 || global.z <= 0) return;
    if (timing_ && local.measured) note_choices(kernel, global);
    const bool free = !local.measured || local.x == 0;
    if (device_.vendor == Vendor::kPocl && (global.y > 1 || global.z > 1) && free) local = row_group(global);
    const auto sizes = [](WorkSize size) {
        return std::array{static_cast<std::size_t>(size.x), static_cast<std::size_t>(size.y),
                          static_cast<std::size_t>(size.z)};
    };
    const std::array<std::size_t, 3> global_size = sizes(global), local_size = sizes(local);
    cl_event done = nullptr;
    const auto launch = [&](const std::size_t* group) {
        return api_->clEnqueueNDRangeKernel(queue(), kernel, global.z > 1 ? 3 : 2, nullptr, global_size.data(), group,
                                            0, nullptr, timing_ ? &done : nullptr);
    };
    const bool grouped = takes_local_size(kernel, global, local);
    if (timing_ && !free && !grouped) taken_.refused = true;
    cl_int status = launch(grouped ? local_size.data() : nullptr);
    if (grouped && status == CL_INVALID_WORK_GROUP_SIZE) {
        device_.uneven_groups = false; // this driver doesn't take what others of its maker do
        status = launch(nullptr);
    }
    if (status != CL_SUCCESS) {
        report((std::string("clEnqueueNDRangeKernel ") + launcher).c_str(), status);
        return;
    }
    status = api_->clFlush(queue());
    if (status != CL_SUCCESS) report("clFlush", status);
    if (done != nullptr) add_time(done);
}

} // namespace nyxe::ocl
