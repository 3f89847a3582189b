#include "ocl/ocl_env.h"

#include <sstream>

#include "ocl/ocl_mem.h"

namespace nyxe::ocl {
namespace {

constexpr const char* kProgramGroup = "plexo/";

// A processor works through a group in one loop: it should follow a row, or as much of it as fits evenly.
WorkSize row_group(WorkSize global) {
    constexpr int kMost = 4096;
    int parts = (global.x + kMost - 1) / kMost;
    while (global.x % parts != 0) ++parts;
    return {global.x / parts, 1};
}

} // namespace

std::unique_ptr<OclEnv> OclEnv::OclEnvCreate() {
    std::unique_ptr<OclEnv> env(new OclEnv);
    if (!env->open()) return nullptr;
    return env;
}

bool OclEnv::open() {
    api_ = load_library();
    if (api_ == nullptr) {
        log_line("Error: LoadOpenCLLibrary failed.\n");
        return false;
    }
    device_ = choose_device(*api_);
    if (!device_) return false;
    const auto pack = KernelPack::load(pack_path(), device_);
    if (pack == nullptr) return false;

    cl_int status = CL_SUCCESS;
    context_ = api_->clCreateContext(nullptr, 1, &device_.id, nullptr, nullptr, &status);
    if (context_ == nullptr) {
        report("clCreateContext", status);
        return false;
    }
    queue_ = api_->clCreateCommandQueue(context_, device_.id, 0, &status);
    if (queue_ == nullptr) {
        report("clCreateCommandQueue", status);
        return false;
    }
    return build_programs(*pack);
}

bool OclEnv::build_programs(const KernelPack& pack) {
    for (const PackedProgram& program : pack.programs())
        if (program.name.starts_with(kProgramGroup) && !Ocl_BuildProgram(program)) return false;
    return true;
}

bool OclEnv::Ocl_BuildProgram(const PackedProgram& packed) {
    const std::size_t size = packed.binary.size();
    const unsigned char* binary = packed.binary.data();
    cl_int status = CL_SUCCESS;
    cl_program program = api_->clCreateProgramWithBinary(context_, 1, &device_.id, &size, &binary, nullptr, &status);
    if (program == nullptr) {
        report("clCreateProgramWithBinary", status);
        return false;
    }
    programs_.push_back(program);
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
        kernels_.emplace(name, kernel);
    }
    return true;
}

OclEnv::~OclEnv() {
    if (api_ == nullptr) return;
    const auto check = [](const char* operation, cl_int status) {
        if (status != CL_SUCCESS) log_error(operation, status);
    };
    if (queue_ != nullptr) check("clFinish", api_->clFinish(queue_));
    for (const auto& [name, kernel] : kernels_) check("clReleaseKernel", api_->clReleaseKernel(kernel));
    for (cl_program program : programs_) check("clReleaseProgram", api_->clReleaseProgram(program));
    if (queue_ != nullptr) check("clReleaseCommandQueue", api_->clReleaseCommandQueue(queue_));
    if (context_ != nullptr) check("clReleaseContext", api_->clReleaseContext(context_));
}

void OclEnv::report(const char* operation, cl_int status) {
    // An entry that the driver lacks leaves the status of a creation untouched.
    if (status == CL_SUCCESS) status = CL_INVALID_VALUE;
    log_error(operation, status);
    if (status_ == CL_SUCCESS) status_ = status;
}

void OclEnv::finish() {
    if (const cl_int status = api_->clFinish(queue_); status != CL_SUCCESS) report("clFinish", status);
}

cl_kernel OclEnv::begin_launch(const char* kernel) {
    if (failed()) return nullptr;
    const auto found = kernels_.find(kernel);
    if (found != kernels_.end()) return found->second;
    report(kernel, CL_INVALID_KERNEL_NAME);
    return nullptr;
}

cl_int OclEnv::set_argument(cl_kernel kernel, cl_uint index, const OclMem& memory) {
    const cl_mem buffer = memory.buffer();
    return api_->clSetKernelArg(kernel, index, sizeof(buffer), &buffer);
}

bool OclEnv::takes_local_size(cl_kernel kernel, WorkSize global, WorkSize local) const {
    if (local.x <= 0 || local.y <= 0) return false;
    std::size_t most = 0;
    const cl_int status =
        api_->clGetKernelWorkGroupInfo(kernel, device_.id, CL_KERNEL_WORK_GROUP_SIZE, sizeof(most), &most, nullptr);
    if (status != CL_SUCCESS || static_cast<std::size_t>(local.x) * local.y > most) return false;
    return device_.uneven_groups || (global.x % local.x == 0 && global.y % local.y == 0);
}

void OclEnv::enqueue(cl_kernel kernel, const char* launcher, cl_int argument_status, WorkSize global, WorkSize local) {
    if (argument_status != CL_SUCCESS) {
        report((std::string("clSetKernelArg ") + launcher).c_str(), argument_status);
        return;
    }
    if (global.x <= 0 || global.y <= 0) return;
    if (device_.vendor == Vendor::kPocl && global.y > 1) local = row_group(global);
    const std::size_t global_size[] = {static_cast<std::size_t>(global.x), static_cast<std::size_t>(global.y)};
    const std::size_t local_size[] = {static_cast<std::size_t>(local.x), static_cast<std::size_t>(local.y)};
    cl_int status = api_->clEnqueueNDRangeKernel(queue_, kernel, 2, nullptr, global_size,
                                                 takes_local_size(kernel, global, local) ? local_size : nullptr, 0,
                                                 nullptr, nullptr);
    if (status != CL_SUCCESS) {
        report((std::string("clEnqueueNDRangeKernel ") + launcher).c_str(), status);
        return;
    }
    status = api_->clFlush(queue_);
    if (status != CL_SUCCESS) report("clFlush", status);
}

} // namespace nyxe::ocl
