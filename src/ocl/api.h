// The entry points of the GPU vendor's OpenCL library, resolved when the first user opens it.
#pragma once

// Makes a table of function pointers out of one list of OpenCL names, so that callers reach the
// driver without the program being linked with it. load_library opens the driver's library, looks
// up each name and hands out the filled table; callers go through that pointer, and when the last
// copy of it is dropped the handle is closed. Both macros have to stand before cl.h, which reads
// them as it is included: 200 brings in the declarations of the clSVM calls and of
// clCreateCommandQueueWithProperties, and the other one lets clCreateCommandQueue be used without
// deprecation warnings.
#define CL_TARGET_OPENCL_VERSION 200
#define CL_USE_DEPRECATED_OPENCL_1_2_APIS
#include <CL/cl.h>
#include <CL/cl_ext.h>

#include <memory>

namespace nyxe::ocl {

#define NYXE_OCL_ENTRIES(X)                                                                                            \
    X(clGetPlatformIDs)                                                                                                \
    X(clGetPlatformInfo)                                                                                               \
    X(clGetDeviceIDs)                                                                                                  \
    X(clGetDeviceInfo)                                                                                                 \
    X(clReleaseDevice)                                                                                                 \
    X(clCreateContext)                                                                                                 \
    X(clReleaseContext)                                                                                                \
    X(clCreateCommandQueue)                                                                                            \
    X(clCreateCommandQueueWithProperties)                                                                              \
    X(clReleaseCommandQueue)                                                                                           \
    X(clCreateProgramWithSource)                                                                                       \
    X(clCreateProgramWithBinary)                                                                                       \
    X(clBuildProgram)                                                                                                  \
    X(clGetProgramInfo)                                                                                                \
    X(clGetProgramBuildInfo)                                                                                           \
    X(clReleaseProgram)                                                                                                \
    X(clCreateKernel)                                                                                                  \
    X(clSetKernelArg)                                                                                                  \
    X(clEnqueueNDRangeKernel)                                                                                          \
    X(clGetKernelWorkGroupInfo)                                                                                        \
    X(clReleaseKernel)                                                                                                 \
    X(clCreateBuffer)                                                                                                  \
    X(clCreateSubBuffer)                                                                                               \
    X(clCreateImage)                                                                                                   \
    X(clGetImageInfo)                                                                                                  \
    X(clReleaseMemObject)                                                                                              \
    X(clEnqueueMapBuffer)                                                                                              \
    X(clEnqueueMapImage)                                                                                               \
    X(clEnqueueUnmapMemObject)                                                                                         \
    X(clEnqueueReadBuffer)                                                                                             \
    X(clEnqueueWriteBuffer)                                                                                            \
    X(clEnqueueReadBufferRect)                                                                                         \
    X(clEnqueueWriteBufferRect)                                                                                        \
    X(clEnqueueReadImage)                                                                                              \
    X(clEnqueueWriteImage)                                                                                             \
    X(clEnqueueCopyBuffer)                                                                                             \
    X(clEnqueueCopyBufferRect)                                                                                         \
    X(clEnqueueCopyImage)                                                                                              \
    X(clEnqueueCopyBufferToImage)                                                                                      \
    X(clEnqueueMarkerWithWaitList)                                                                                     \
    X(clEnqueueBarrierWithWaitList)                                                                                    \
    X(clWaitForEvents)                                                                                                 \
    X(clGetEventProfilingInfo)                                                                                         \
    X(clReleaseEvent)                                                                                                  \
    X(clSVMAlloc)                                                                                                      \
    X(clSVMFree)                                                                                                       \
    X(clEnqueueSVMMap)                                                                                                 \
    X(clEnqueueSVMUnmap)                                                                                               \
    X(clSetKernelArgSVMPointer)                                                                                        \
    X(clFlush)                                                                                                         \
    X(clFinish)

// Call any entry without a check: one that the driver lacks logs its name and answers as a failed call does, with
// CL_INVALID_VALUE or a null handle. It leaves the error-code argument unwritten, so a null handle is a failure
// whatever that variable holds.
struct Api {
// The leading :: makes decltype look up the function that the OpenCL header declares and not the
// member of the same name. For clFlush the line becomes a pointer that takes a cl_command_queue
// and returns cl_int, so a call through the table is checked against the header like a direct one.
// decltype only inspects the type and never uses the function itself, which is why no OpenCL
// library is needed at link time.
#define NYXE_OCL_MEMBER(name) decltype(&::name) name;
    NYXE_OCL_ENTRIES(NYXE_OCL_MEMBER)
#undef NYXE_OCL_MEMBER
};

// Loads the library, or returns null after logging why it cannot. It stays loaded as long as somebody holds the table.
std::shared_ptr<const Api> load_library();

// "OpenCL Error: func %s failed! error code = %d.\n"
void log_error(const char* operation, cl_int status);
// Formats into a buffer of 512 bytes, so text beyond 511 characters is cut off. The attribute has
// the compiler check the arguments from the second on against the format in the first. The
// finished text is passed on through "%s", so a percent sign in a device name or a path is not
// read as a format again. Each line goes out at info priority, also those that begin with
// "Error:".
void log_line(const char* format, ...) __attribute__((format(printf, 1, 2)));

} // namespace nyxe::ocl
