// Images in GPU memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/view.h"
#include "ocl/ocl_env.h"

namespace nyxe::ocl {

// The low four bits are the bytes of an element.
enum class Elem : int { kF32 = 20, kI32 = 36, kU16 = 50, kI16 = 66, kU8 = 81 };
constexpr int bytes_of(Elem element) { return static_cast<int>(element) & 15; }

// The geometry of an image and a share in the memory behind it. Copies and views share the memory, and the last of
// them releases it. An interleaved image of k components counts k elements a pixel.
class OclMem {
public:
    int cols = 0;
    int rows = 0;
    int pitch = 0; // elements between rows: row_pitch(cols), or `cols` itself over the caller's memory
    Elem elemCode = Elem::kI16;

    OclMem() = default;

    // Rows end so that vectors of eight whole pixels fit, with one, two or three elements each.
    static constexpr int row_pitch(int cols) { return (cols + 47) / 48 * 48; }

    // Memory of the device's own. Failures go to env.report(), and the record is then empty.
    static OclMem OclMemCreate(OclEnv& env, int rows, int cols, Elem element);

    // Memory that the processor also reaches in place, while it is Mapped: shared virtual memory where the device has
    // it. Drivers do not keep it for kernels that still run: whoever gives it up waits for them.
    static OclMem create_shared(OclEnv& env, int rows, int cols, Elem element);

    // The same memory seen as a 2-D image too, of `cols` pixels with four 16-bit channels; pitch counts channels.
    static OclMem create_with_image(OclEnv& env, int rows, int cols);

    // An array of images with four elements a texel, without a buffer behind it. `cols` counts texels.
    static OclMem create_image_array(OclEnv& env, int layers, int rows, int cols, bool half);

    // Lets kernels read the floats of a buffer as a 2-D image too, four a pixel, of rows that lie tightly.
    bool show_as_float_image(OclEnv& env, int width, int height) const;

    // Lets the image show what kernels wrote to the buffer; devices without images over buffers need a copy for it.
    void update_image(OclEnv& env) const;

    // The caller's memory, used in place: `fd` names it as shared.
    static OclMem over_host(OclEnv& env, void* host, int fd, int rows, int cols, Elem element);

    // This memory as an image of another geometry, from `offset` bytes on (a multiple of the device's buffer
    // alignment).
    OclMem viewed_as(OclEnv& env, int rows, int cols, Elem element, std::size_t offset = 0) const;

    explicit operator bool() const { return memory_ != nullptr; }
    std::size_t byte_size() const { return static_cast<std::size_t>(pitch) * rows * bytes_of(elemCode); }
    cl_mem buffer() const;
    cl_mem image() const;
    void* shared() const; // its address; null for all other memory

    // Blocking transfers of whole rows, `host_pitch` bytes apart on the host.
    void OclMemRead(OclEnv& env, void* host, std::size_t host_pitch) const;
    void OclMemWrite(OclEnv& env, const void* host, std::size_t host_pitch) const;

private:
    friend class Mapped;
    struct Memory;

    bool show_as_image(OclEnv& env, const char* operation, cl_channel_type type, int width, int height,
                       std::size_t row_bytes) const;
    static OclMem with_geometry(int rows, int cols, int pitch, Elem element);

    std::shared_ptr<Memory> memory_;
};

// Memory as the processor sees it, from the moment when all work on it is done until the object's end.
class Mapped {
public:
    // Failures go to env.report(), and there is nothing to see. `how` tells whether it will be read or written.
    Mapped(OclEnv& env, const OclMem& memory, cl_map_flags how = CL_MAP_READ | CL_MAP_WRITE);
    ~Mapped();
    Mapped(const Mapped&) = delete;
    Mapped& operator=(const Mapped&) = delete;

    explicit operator bool() const { return data_ != nullptr; }
    // Images have a row of texels for each of `rows`, and layers.
    std::byte* row(std::size_t y, std::size_t layer = 0) const { return data_ + layer * layer_bytes_ + y * row_bytes_; }

    // An image to read.
    template <class T> View<const T> view() const {
        return {reinterpret_cast<const T*>(data_), memory_.cols, memory_.rows, static_cast<std::ptrdiff_t>(row_bytes_)};
    }

private:
    OclEnv& env_;
    const OclMem memory_;
    std::byte* data_ = nullptr;
    std::size_t row_bytes_ = 0, layer_bytes_ = 0;
};

// Keeps `memory` when it has this size and makes it anew otherwise.
void ensure_size(OclEnv& env, OclMem& memory, int rows, int cols, Elem element);

} // namespace nyxe::ocl
