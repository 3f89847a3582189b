#include "ocl/ocl_mem.h"

#include <algorithm>

#include "ocl/memory_object.h"

namespace nyxe::ocl {

OclMem OclMem::with_geometry(int rows, int cols, int pitch, Elem element) {
    OclMem memory;
    memory.cols = cols;
    memory.rows = rows;
    memory.pitch = pitch;
    memory.elemCode = element;
    return memory;
}

cl_mem OclMem::buffer() const { return memory_ != nullptr ? memory_->buffer : nullptr; }
cl_mem OclMem::image() const { return memory_ != nullptr ? memory_->image : nullptr; }
void* OclMem::shared() const { return memory_ != nullptr ? memory_->shared : nullptr; }

OclMem OclMem::OclMemCreate(OclEnv& env, int rows, int cols, Elem element) {
    OclMem result = with_geometry(rows, cols, row_pitch(cols), element);
    if (env.failed()) return {};
    auto memory = std::make_shared<Memory>(env.api(), result.byte_size());
    cl_int status = CL_SUCCESS;
    memory->buffer = env.api().clCreateBuffer(env.context(), CL_MEM_READ_WRITE | CL_MEM_ALLOC_HOST_PTR, memory->size,
                                              nullptr, &status);
    if (memory->buffer == nullptr) {
        env.report("ERR:CL_MEMORY_TYPE_BUFFER", status);
        return {};
    }
    result.memory_ = std::move(memory);
    return result;
}

OclMem OclMem::create_shared(OclEnv& env, int rows, int cols, Elem element) {
    if (!env.device().shared_memory) return OclMemCreate(env, rows, cols, element);
    if (env.failed()) return {};
    OclMem result = with_geometry(rows, cols, row_pitch(cols), element);
    auto memory = std::make_shared<Memory>(env.api(), result.byte_size());
    memory->shared = env.api().clSVMAlloc(env.context(), CL_MEM_READ_WRITE, memory->size, 0);
    memory->owner = env.context();
    if (memory->shared == nullptr) {
        env.report("clSVMAlloc", CL_MEM_OBJECT_ALLOCATION_FAILURE);
        return {};
    }
    result.memory_ = std::move(memory);
    return result;
}

namespace {

// In pixels; 0 where the device makes no images over buffers.
int image_pitch_step(OclEnv& env, const char* operation) {
    cl_uint step = 0;
    const cl_int status =
        env.api().clGetDeviceInfo(env.device().id, CL_DEVICE_IMAGE_PITCH_ALIGNMENT, sizeof(step), &step, nullptr);
    if (status != CL_SUCCESS) env.report(operation, status);
    return static_cast<int>(step);
}

} // namespace

bool OclMem::show_as_image(OclEnv& env, const char* operation, cl_channel_type type, int width, int height,
                           std::size_t row_bytes) const {
    const int step = image_pitch_step(env, operation);
    if (env.failed()) return false;
    const cl_image_format format = {CL_RGBA, type};
    cl_image_desc shape = {};
    shape.image_type = CL_MEM_OBJECT_IMAGE2D;
    shape.image_width = static_cast<std::size_t>(width);
    shape.image_height = static_cast<std::size_t>(height);
    memory_->apart_width = step == 0 ? shape.image_width : 0;
    memory_->apart_height = shape.image_height;
    if (step != 0) {
        shape.image_row_pitch = row_bytes;
        shape.buffer = buffer();
    }
    cl_int status = CL_SUCCESS;
    memory_->image = env.api().clCreateImage(env.context(), CL_MEM_READ_WRITE, &format, &shape, nullptr, &status);
    if (memory_->image == nullptr) env.report(operation, status);
    return memory_->image != nullptr;
}

OclMem OclMem::create_with_image(OclEnv& env, int rows, int cols) {
    constexpr const char* kOperation = "ERR:CL_MEMORY_TYPE_BUFFER2IMAGE";
    const int step = std::max(image_pitch_step(env, kOperation), 1);
    const int pitch = (cols + step - 1) / step * step * 4;
    OclMem result = OclMemCreate(env, rows, pitch, Elem::kI16);
    if (!result) return {};
    result.cols = cols;
    result.pitch = pitch;
    const std::size_t row_bytes = static_cast<std::size_t>(pitch) * sizeof(cl_short);
    return result.show_as_image(env, kOperation, CL_SIGNED_INT16, cols, rows, row_bytes) ? result : OclMem();
}

bool OclMem::show_as_float_image(OclEnv& env, int width, int height) const {
    return show_as_image(env, "ERR:CL_MEMORY_TYPE_BUFFER2IMAGE", CL_FLOAT, width, height,
                         static_cast<std::size_t>(width) * 4 * sizeof(cl_float));
}

OclMem OclMem::create_image_array(OclEnv& env, int layers, int rows, int cols, bool half) {
    if (env.failed()) return {};
    OclMem result = with_geometry(rows, cols, cols, Elem::kF32);
    const std::size_t texel = 4 * (half ? sizeof(cl_half) : sizeof(cl_float));
    auto memory = std::make_shared<Memory>(env.api(), texel * cols * rows * layers);
    const cl_image_format format = {CL_RGBA, static_cast<cl_channel_type>(half ? CL_HALF_FLOAT : CL_FLOAT)};
    cl_image_desc shape = {};
    shape.image_type = CL_MEM_OBJECT_IMAGE2D_ARRAY;
    shape.image_width = static_cast<std::size_t>(cols);
    shape.image_height = static_cast<std::size_t>(rows);
    shape.image_array_size = static_cast<std::size_t>(layers);
    memory->layers = layers;
    cl_int status = CL_SUCCESS;
    memory->image = env.api().clCreateImage(env.context(), CL_MEM_READ_WRITE | CL_MEM_ALLOC_HOST_PTR, &format, &shape,
                                            nullptr, &status);
    if (memory->image == nullptr) {
        env.report("ERR:CL_MEMORY_TYPE_IMAGE_ARRAY", status);
        return {};
    }
    result.memory_ = std::move(memory);
    return result;
}

void OclMem::update_image(OclEnv& env) const {
    if (env.failed() || memory_ == nullptr || memory_->apart_width == 0) return;
    const std::size_t origin[3] = {};
    const std::size_t region[3] = {memory_->apart_width, memory_->apart_height, 1};
    // From the whole buffer: PoCL fails at copies from a part of one.
    cl_mem from = memory_->parent != nullptr ? memory_->parent->buffer : buffer();
    const cl_int status = env.api().clEnqueueCopyBufferToImage(env.queue(), from, image(), memory_->offset, origin,
                                                               region, 0, nullptr, nullptr);
    if (status != CL_SUCCESS) env.report("clEnqueueCopyBufferToImage", status);
}

OclMem OclMem::over_host(OclEnv& env, void* host, int fd, int rows, int cols, Elem element) {
    if (env.failed()) return {};
    OclMem result = with_geometry(rows, cols, cols, element);
    auto memory = std::make_shared<Memory>(env.api(), result.byte_size());
    cl_int status = CL_SUCCESS;
    if (env.device().vendor == Vendor::kQualcomm) {
        cl_mem_ion_host_ptr shared = {};
        shared.ext_host_ptr.allocation_type = CL_MEM_ION_HOST_PTR_QCOM;
        shared.ext_host_ptr.host_cache_policy = CL_MEM_HOST_IOCOHERENT_QCOM;
        shared.ion_filedesc = fd;
        shared.ion_hostptr = host;
        memory->buffer = env.api().clCreateBuffer(env.context(), CL_MEM_USE_HOST_PTR | CL_MEM_EXT_HOST_PTR_QCOM,
                                                  memory->size, &shared, &status);
    } else {
        memory->buffer = env.api().clCreateBuffer(env.context(), CL_MEM_READ_WRITE | CL_MEM_USE_HOST_PTR, memory->size,
                                                  host, &status);
    }
    if (memory->buffer == nullptr) {
        env.report("ERR:CL_MEMORY_TYPE_ION_BUFFER", status);
        return {};
    }
    result.memory_ = std::move(memory);
    return result;
}

OclMem OclMem::viewed_as(OclEnv& env, int rows_, int cols_, Elem element, std::size_t offset) const {
    if (memory_ == nullptr) return {};
    OclMem view = with_geometry(rows_, cols_, row_pitch(cols_), element);
    if (offset + view.byte_size() > memory_->size) {
        env.report("clCreateSubBuffer", CL_INVALID_BUFFER_SIZE);
        return {};
    }
    if (offset == 0) {
        view.memory_ = memory_;
        return view;
    }
    auto part = std::make_shared<Memory>(env.api(), view.byte_size());
    const cl_buffer_region region = {offset, part->size};
    cl_int status = CL_SUCCESS;
    part->buffer =
        env.api().clCreateSubBuffer(memory_->buffer, CL_MEM_READ_WRITE, CL_BUFFER_CREATE_TYPE_REGION, &region, &status);
    if (part->buffer == nullptr) {
        env.report("clCreateSubBuffer", status);
        return {};
    }
    part->parent = memory_;
    part->offset = offset;
    view.memory_ = std::move(part);
    return view;
}

void OclMem::OclMemRead(OclEnv& env, void* host, std::size_t host_pitch) const {
    if (env.failed() || memory_ == nullptr) return;
    const std::size_t origin[3] = {};
    const std::size_t region[3] = {static_cast<std::size_t>(cols) * bytes_of(elemCode), static_cast<std::size_t>(rows),
                                   1};
    const std::size_t row = static_cast<std::size_t>(pitch) * bytes_of(elemCode);
    const cl_int status = env.api().clEnqueueReadBufferRect(env.queue(), buffer(), CL_TRUE, origin, origin, region, row,
                                                            0, host_pitch, 0, host, 0, nullptr, nullptr);
    if (status != CL_SUCCESS) env.report("clEnqueueReadBuffer", status);
}

void OclMem::OclMemWrite(OclEnv& env, const void* host, std::size_t host_pitch) const {
    if (env.failed() || memory_ == nullptr) return;
    const std::size_t origin[3] = {};
    const std::size_t region[3] = {static_cast<std::size_t>(cols) * bytes_of(elemCode), static_cast<std::size_t>(rows),
                                   1};
    const std::size_t row = static_cast<std::size_t>(pitch) * bytes_of(elemCode);
    const cl_int status = env.api().clEnqueueWriteBufferRect(env.queue(), buffer(), CL_TRUE, origin, origin, region,
                                                             row, 0, host_pitch, 0, host, 0, nullptr, nullptr);
    if (status != CL_SUCCESS) env.report("clEnqueueWriteBuffer", status);
}

void ensure_size(OclEnv& env, OclMem& memory, int rows, int cols, Elem element) {
    if (memory && memory.rows == rows && memory.cols == cols && memory.elemCode == element) return;
    memory = {}; // first give back the old one
    memory = OclMem::OclMemCreate(env, rows, cols, element);
}

} // namespace nyxe::ocl
