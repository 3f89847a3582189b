#include "engine/dsp/tensor_size.h"

#include <algorithm>

#include "engine/core/tensor.h"

namespace nyxe::engine {
namespace {

constexpr std::uint32_t kBatchesBy128 = 22; // planar, of this processor alone

// Signed, because an extent of 0 becomes one step, unless that is 1.
using Size = std::int64_t;

Size times(Size a, Size b) {
    Size product;
    constexpr auto kMost = static_cast<Size>(kTooLarge);
    return __builtin_mul_overflow(a, b, &product) ? kMost : std::min(product, kMost);
}

Size align(Size value, Size step) { return step == 0 ? 0 : times((value - 1) / step + 1, step); }

Size elements(const KelN_RemoteTensorDesc& tensor) {
    const Size c = tensor.dims[kC], h = tensor.dims[kH], w = tensor.dims[kW], d = tensor.dims[kD];
    const std::uint32_t* step = tensor.quanta;
    const Size row = align(w, step[0]);
    const Size half_row = align(w / 2, step[0]);
    const Size plane = align(times(h, row), step[1]);
    const Size interleaved = align(times(h, align(times(align(c, step[0]), w), step[1])), step[2]);
    switch (tensor.layout) {
    case kPlanar:
    case kYuyv:
    case kUyvy:
    case kYPlane:
    case kUPlane:
    case kVPlane:
    case kUvPlane:
    case kVuPlane: return align(times(c, plane), step[2]);
    case kPlanar5D: return align(times(c, align(times(d, plane), step[2])), step[3]);
    case kInterleaved: return interleaved;
    case kInterleaved5D: return align(times(d, interleaved), step[3]);
    case kNv21:
    case kNv12: return align(times(3, plane) / 2, step[2]);
    case kYv12:
    case kI420: return align(times(h, row) + 2 * times(h / 2, half_row), step[2]);
    case kYuv422P: return align(times(h, row + 2 * half_row), step[2]);
    case kBatchesBy128: return times(c, times(h, w));
    default: return 0;
    }
}

} // namespace

std::uint64_t batch_elements(const KelN_RemoteTensorDesc& tensor) {
    return static_cast<std::uint64_t>(elements(tensor));
}

std::uint64_t tensor_bytes(const KelN_RemoteTensorDesc& tensor) {
    const Size batches = tensor.dims[kN];
    const Size padded = tensor.layout == kBatchesBy128 ? align(batches, 128) : batches;
    return static_cast<std::uint64_t>(times(times(padded, elements(tensor)), element_size(tensor.type)));
}

} // namespace nyxe::engine
