// What the driver knows of an image in GPU memory: copies of its record share it.
#pragma once

#include "ocl/ocl_mem.h"

namespace nyxe::ocl {

struct OclMem::Memory {
    std::shared_ptr<const Memory> parent; // of a view from an offset on
    std::size_t offset = 0;               // of the same
    const Api* api = nullptr;             // outlived by the environment
    cl_mem buffer = nullptr;
    cl_mem image = nullptr;
    int layers = 0;             // of an image that is an array
    void* shared = nullptr;     // an address that the processor knows too
    cl_context owner = nullptr; // of the same
    std::size_t size = 0;
    std::size_t apart_width = 0, apart_height = 0; // of an image over the buffer that has memory of its own

    Memory(const Api& table, std::size_t bytes) : api(&table), size(bytes) {}
    Memory(const Memory&) = delete;
    Memory& operator=(const Memory&) = delete;
    ~Memory() {
        if (shared != nullptr) api->clSVMFree(owner, shared);
        for (cl_mem object : {image, buffer}) {
            if (object == nullptr) continue;
            if (const cl_int status = api->clReleaseMemObject(object); status != CL_SUCCESS)
                log_error("clReleaseMemObject", status);
        }
    }
};

} // namespace nyxe::ocl
