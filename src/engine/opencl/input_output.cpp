// The caller's buffers. They are packed tightly on the way, and kernels turn their elements into the tensor's.
#include "engine/cpu/input_output/host_buffer.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// Both layouts are luma rows followed by chroma rows of the same width, so for_picture_rows copies
// them alike and only the tensor's own layout tells them apart.
bool is_picture(std::uint32_t layout) { return layout == kNv21 || layout == kNv12; }

// Entering and leaving know the same three types, so a null for one direction means a null for the
// other. Halves have kernels of their own and are not widened on the processor first.
const char* kernel_of(std::uint32_t type, bool enters) {
    switch (type) {
    case kF32: return enters ? "enter_float" : "leave_float";
    case kF16: return enters ? "enter_half" : "leave_half";
    case kU8: return enters ? "enter_uchar" : "leave_uchar";
    default: return nullptr;
    }
}

// The placement's n is the distance in elements from one batch to the next, so n times the batches
// spans the whole packed buffer.
std::uint64_t bytes_of(const KelN_IOLayer& io) {
    const std::uint32_t* shape = io.shape;
    return tight_placement(shape).n * shape[kN] * element_size(io.type);
}

// A camera picture's chroma rows are half as many as its luma rows.
template <class Copy> void for_picture_rows(const KelN_IOLayer& io, const Copy& copy) {
    // Offsets count elements, not bytes. The first one handed to copy belongs to the caller's
    // buffer and the second to the packed one, whichever way the data goes.
    const std::uint64_t width = io.shape[kW], height = io.shape[kH];
    const std::uint64_t row = align_host(width, io.alignment[0]), plane = align_host(row * height, io.alignment[1]);
    const std::uint64_t batch = align_host(plane * 2, io.alignment[2]);
    // With width 6, height 4, row 8 and plane 32, y = 5 is the second chroma row: it stands at 32
    // + 8 = 40 for the caller and at 5 * 6 = 30 when packed. An odd height of 5 gives 5 + 2 rows.
    // Packed batches lie 2 * height rows apart, so the rows behind the chroma stay unused.
    for (std::uint64_t n = 0; n < io.shape[kN]; ++n)
        for (std::uint64_t y = 0; y < height + height / 2; ++y)
            copy(n * batch + (y < height ? y * row : plane + (y - height) * row), (n * 2 * height + y) * width, width);
}

template <class T> void pack(const KelN_IOLayer& io, T* packed) {
    const T* host = static_cast<const T*>(io.data);
    if (!is_picture(io.layout))
        return copy_elements(host, host_placement(io), packed, tight_placement(io.shape), io.shape);
    for_picture_rows(io, [&](std::uint64_t from, std::uint64_t to, std::uint64_t count) {
        std::copy_n(host + from, count, packed + to);
    });
}

// The way back of pack: the packed side is now the source, and the caller's alignments come from
// output_placement instead of host_placement.
template <class T> void unpack(const KelN_IOLayer& io, const T* packed) {
    T* host = static_cast<T*>(io.data);
    if (!is_picture(io.layout))
        return copy_elements(packed, tight_placement(io.shape), host, output_placement(io), io.shape);
    for_picture_rows(io, [&](std::uint64_t to, std::uint64_t from, std::uint64_t count) {
        std::copy_n(packed + from, count, host + to);
    });
}

// The value passed is a zero whose type alone matters. Halves go as 16-bit integers because they
// are moved and never computed with. Another type would call nothing, which is why check has to
// come first.
template <class Use> void with_type(std::uint32_t type, const Use& use) {
    if (type == kF32) use(float{});
    if (type == kF16) use(std::uint16_t{});
    if (type == kU8) use(std::uint8_t{});
}

// When this holds, one transfer moves the caller's buffer without a packed copy. Pictures take the
// copy in every case.
bool is_tight(const KelN_IOLayer& io, const Placement& host) {
    return !is_picture(io.layout) && host.same(tight_placement(io.shape), io.shape);
}

// The GPU's way to count a buffer's alignments: planar channels end with the third, interleaved batches with the
// fourth.
Placement gpu_placement(const KelN_IOLayer& io) {
    // Starts from the processor's placement and replaces just the outer steps, so that
    // has_one_meaning compares the two rules where they can differ.
    const std::uint32_t *shape = io.shape, *step = io.alignment;
    Placement at = host_placement(io);
    if (io.layout == kInterleaved || io.layout == kInterleaved5D) {
        at.n = align_host(at.d * shape[kD], step[3]);
    } else {
        at.c = align_host(at.d * shape[kD], step[2]);
        at.n = at.c * shape[kC];
    }
    return at;
}

// Both processors read a buffer alike. One that the GPU's own rule would read otherwise is refused, not guessed at.
// The chroma of an odd last row of luma is one that some have and others don't: it is never read, and cannot be
// written.
bool has_one_meaning(const KelN_IOLayer& io, const Placement& host, bool enters) {
    const std::uint32_t* shape = io.shape;
    if (is_picture(io.layout)) return shape[kN] == 1 && shape[kW] % 2 == 0 && (enters || shape[kH] % 2 == 0);
    return host.same(gpu_placement(io), shape);
}

// Comes before staging in both directions, so a refused buffer costs no GPU memory and starts no
// kernel.
std::uint32_t check(const KelN_IOLayer& io, const Placement& host, const KelN_Tensor& tensor, bool enters) {
    if (kernel_of(io.type, true) == nullptr)
        return KELN_FAIL(kNetInvalid, "Error: the GPU takes no elements of type %u.", io.type);
    if (is_picture(io.layout) != is_picture(tensor.layout) || (is_picture(io.layout) && io.layout != tensor.layout))
        return KELN_FAIL(kNetInvalid, "Error: the caller's layout is not that of the tensor.");
    if (!has_one_meaning(io, host, enters))
        return KELN_FAIL(kNetInvalid, "Error: the GPU takes no buffer with such alignments, nor several odd pictures.");
    // staging hands the byte count on as an int, so a larger one could not be expressed.
    if (bytes_of(io) > INT32_MAX) return kNetTooSmall;
    return kNetOk;
}

// The caller's elements on the GPU.
ocl::OclMem staging(const OperatorCall& call, std::uint64_t bytes) {
    // Memory is counted in floats, and the one added covers the remainder of the division: 10
    // bytes take 10 / 4 + 1 = 3 floats, or 12 bytes. It stays at place 0 of the layer, so later
    // runs of the same size or less reuse it.
    const ocl::OclMem* memory = keep_floats(call, 0, bytes / sizeof(float) + 1);
    if (memory == nullptr) return {};
    return memory->viewed_as(gpu_of(call.net).env(), 1, static_cast<int>(bytes), ocl::Elem::kU8);
}

} // namespace

std::uint32_t run_input(const OperatorCall& call) {
    const auto& io = call.layer<KelN_IOLayer>();
    const KelN_Tensor& tensor = call.output();
    if (io.data == nullptr) return kNetOk; // someone else fills the tensor
    if (const std::uint32_t result = check(io, host_placement(io), tensor, true); result != kNetOk) return result;
    const std::uint64_t bytes = bytes_of(io);
    const ocl::OclMem memory = staging(call, bytes);
    if (!memory) return kNetTooSmall;

    const void* source = io.data;
    std::vector<std::uint8_t> packed;
    if (!is_tight(io, host_placement(io))) {
        packed.resize(bytes);
        with_type(io.type, [&](auto type) { pack(io, reinterpret_cast<decltype(type)*>(packed.data())); });
        source = packed.data();
    }
    memory.OclMemWrite(gpu_of(call.net).env(), source, bytes);
    return launch(call, kernel_of(io.type, true), items(call, tensor), 0, memory, tensor);
}

std::uint32_t run_output(const OperatorCall& call) {
    const auto& io = call.layer<KelN_IOLayer>();
    const KelN_Tensor& tensor = call.input();
    const Placement host = output_placement(io);
    if (io.data == nullptr) return kNetOk;
    if (const std::uint32_t result = check(io, host, tensor, false); result != kNetOk) return result;
    const std::uint64_t bytes = bytes_of(io);
    const ocl::OclMem memory = staging(call, bytes);
    if (!memory) return kNetTooSmall;
    // The result can be dropped: tensors and plain buffers pass every check of launch, so it fails
    // only through the environment, which is asked below. The kernel has to be started before the
    // read that fetches its elements.
    launch(call, kernel_of(io.type, false), items(call, tensor), 0, tensor, memory);

    ocl::OclEnv& env = gpu_of(call.net).env();
    if (is_tight(io, host)) {
        memory.OclMemRead(env, io.data, bytes);
    } else {
        std::vector<std::uint8_t> packed(bytes);
        memory.OclMemRead(env, packed.data(), bytes);
        // After a failed read the packed bytes mean nothing, so the caller's buffer is left as it
        // was.
        if (!env.failed())
            with_type(io.type, [&](auto type) { unpack(io, reinterpret_cast<decltype(type)*>(packed.data())); });
    }
    return env.failed() ? kNetNotLoaded : kNetOk;
}

} // namespace nyxe::engine::gpu
