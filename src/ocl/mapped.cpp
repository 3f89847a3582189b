/*
 * Gives the processor access to a memory object for as long as a Mapped lives. The constructor
 * picks the map call that fits the kind of memory, shared, image or buffer, and waits until the
 * data can be used; the destructor makes the same choice to undo it. Failures go to the
 * environment's report.
 */
#include "ocl/memory_object.h"

namespace nyxe::ocl {

Mapped::Mapped(OclEnv& env, const OclMem& memory, cl_map_flags how) : env_(env), memory_(memory) {
    if (env.failed() || !memory) return;
    const OclMem::Memory& at = *memory.memory_;
    const char* operation = "clEnqueueMapBuffer";
    cl_int status = CL_SUCCESS;
    void* data = nullptr;
    // Holds for shared memory and buffers; for images the driver overwrites it with the row pitch
    // of its mapping.
    row_bytes_ = static_cast<std::size_t>(memory.pitch) * bytes_of(memory.elemCode);
    if (at.shared != nullptr) {
        operation = "clEnqueueSVMMap";
        status = env.api().clEnqueueSVMMap(env.queue(), CL_TRUE, how, at.shared, at.size, 0, nullptr, nullptr);
        if (status == CL_SUCCESS) data = at.shared;
    } else if (at.layers != 0) {
        operation = "clEnqueueMapImage";
        const std::size_t origin[3] = {};
        const std::size_t region[3] = {static_cast<std::size_t>(memory.cols), static_cast<std::size_t>(memory.rows),
                                       static_cast<std::size_t>(at.layers)};
        data = env.api().clEnqueueMapImage(env.queue(), at.image, CL_TRUE, how, origin, region, &row_bytes_,
                                           &layer_bytes_, 0, nullptr, nullptr, &status);
    } else {
        data = env.api().clEnqueueMapBuffer(env.queue(), at.buffer, CL_TRUE, how, 0, at.size, 0, nullptr, nullptr,
                                            &status);
    }
    // A failed shared mapping leaves data null too, so this one test serves all three kinds.
    if (data == nullptr) env.report(operation, status);
    data_ = static_cast<std::byte*>(data);
}

Mapped::~Mapped() {
    // Nothing was mapped, so there is nothing to undo.
    if (data_ == nullptr) return;
    const OclMem::Memory& at = *memory_.memory_;
    // The unmap is only queued, and the destructor does not wait for it.
    const cl_int status = at.shared != nullptr
                              ? env_.api().clEnqueueSVMUnmap(env_.queue(), at.shared, 0, nullptr, nullptr)
                              : env_.api().clEnqueueUnmapMemObject(env_.queue(), at.layers != 0 ? at.image : at.buffer,
                                                                   data_, 0, nullptr, nullptr);
    if (status != CL_SUCCESS)
        env_.report(at.shared != nullptr ? "clEnqueueSVMUnMap" : "clEnqueueUnmapMemObject", status);
}

} // namespace nyxe::ocl
