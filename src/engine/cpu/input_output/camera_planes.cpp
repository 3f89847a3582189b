#include "engine/cpu/input_output/camera_planes.h"

#include <algorithm>
#include <cstring>

#include "engine/core/catalogue.h"
#include "engine/core/log.h"
#include "engine/cpu/input_output/host_buffer.h"

namespace nyxe::engine {
namespace {

bool is_single_plane(std::uint32_t layout) { return layout >= kYPlane && layout <= kVuPlane; }
bool is_packed(std::uint32_t layout) { return layout == kYuyv || layout == kUyvy; }
bool is_semi_planar(std::uint32_t layout) { return layout == kNv21 || layout == kNv12; }

std::uint32_t check(const KelN_IOLayer& io, const KelN_Tensor& tensor, Way way) {
    const bool enters = way == Way::kIn;
    const std::uint32_t channels = tensor.shape[kC];
    const std::uint32_t layout = io.layout;
    if (is_single_plane(layout)) {
        if (tensor.layout != layout) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Layout (%d).", layout);
        if (channels != 1) return KELN_FAIL(kNetInvalid, "[ERROR] Wrong channel size (%d) in Y/U/V format!", channels);
        return kNetOk;
    }
    if (is_packed(layout))
        return channels == 1 ? std::uint32_t{kNetOk}
                             : KELN_FAIL(kNetInvalid, "%s",
                                         enters ? "[ERROR] The YUYV's channel size is wrong in input layer!"
                                                : "[ERROR] The channel size of output of YUYV is wrong!");
    if (channels != 2) {
        const char* name = is_semi_planar(layout) ? "NV21 or NV12"
                           : layout == kYuv422P   ? "YUV422P"
                           : enters               ? "YV12 or I420"
                                                  : "YV12";
        return KELN_FAIL(kNetInvalid, "[ERROR] Wrong channel size in %s format%s!", name,
                         layout == kYuv422P && !enters ? " of output" : "");
    }
    if (is_semi_planar(layout) && !is_semi_planar(tensor.layout))
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data layout transform in %s OpEnv!",
                         enters ? "Input" : "Output");
    return kNetOk;
}

// Whether the tensor holds what the input layer wrote. Layers that pass a picture on leave it as it lies.
bool is_as_read(KelN_Net& net, const KelN_Tensor& tensor) {
    const KelN_Tensor* at = &tensor;
    while (at->producer != 0) {
        const LayerCall maker{net, at->producer};
        if (const KelN_LayerClass* record = find_layer_class(maker);
            record == nullptr || record->type == KelN_OpType::Input)
            return true;
        if (maker.inputs() == 0) return false;
        const KelN_Tensor& from = maker.input();
        if (from.type != at->type || !std::equal(from.shape, from.shape + 5, at->shape)) return false;
        at = &from;
    }
    return true;
}

template <bool ToTensor> void copy_plane(const CameraRows& plane, std::uint8_t* host, std::uint8_t* tensor, bool swap) {
    for (std::uint64_t y = 0; y < plane.rows; ++y) {
        std::uint8_t* outside = host + plane.host + y * plane.host_row;
        std::uint8_t* inside = tensor + plane.tensor + y * plane.tensor_row;
        const std::uint8_t* from = ToTensor ? outside : inside;
        std::uint8_t* to = ToTensor ? inside : outside;
        if (!swap) {
            std::memcpy(to, from, plane.bytes);
            continue;
        }
        for (std::uint64_t x = 0; x + 1 < plane.bytes; x += 2) {
            to[x] = from[x + 1];
            to[x + 1] = from[x];
        }
    }
}

template <bool ToTensor> void copy(const CameraPicture& picture, const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    const std::uint64_t batch = strides(tensor).batch;
    for (std::uint64_t n = 0; n < tensor.shape[kN]; ++n)
        for (std::uint32_t i = 0; i < picture.count; ++i)
            copy_plane<ToTensor>(picture.planes[i], static_cast<std::uint8_t*>(io.data) + n * picture.host_batch,
                                 reinterpret_cast<std::uint8_t*>(tensor.bound) + n * batch,
                                 picture.swaps_chroma && i == 1);
}

} // namespace

ChromaPlanes chroma_planes(KelN_Net& net, const KelN_Tensor& tensor) {
    const TensorStrides distance = strides(tensor);
    const std::uint64_t row = is_as_read(net, tensor) ? distance.row / 2 : distance.row;
    return {row, row * (tensor.shape[kH] / 2)};
}

bool CameraPicture::same(std::uint32_t batches) const {
    if (batches != 1 || swaps_chroma) return false;
    for (std::uint32_t i = 0; i < count; ++i)
        if (planes[i].host != planes[i].tensor || planes[i].host_row != planes[i].tensor_row) return false;
    return true;
}

bool is_camera_layout(std::uint32_t layout) {
    return is_semi_planar(layout) || layout == kYv12 || layout == kI420 || layout == kYuv422P || is_packed(layout) ||
           is_single_plane(layout);
}

std::uint32_t lay_out(KelN_Net& net, const KelN_IOLayer& io, const KelN_Tensor& tensor, Way way,
                      CameraPicture& picture) {
    if (const std::uint32_t result = check(io, tensor, way); result != kNetOk) return result;
    const std::uint64_t height = tensor.shape[kH];
    const std::uint64_t width = tensor.shape[kW];
    const std::uint64_t host_row = align_host(width, io.alignment[0]);
    const std::uint64_t host_plane = align_host(host_row * height, io.alignment[1]);
    const TensorStrides inside = strides(tensor);
    picture.host_batch = align_host(host_plane * tensor.shape[kC], io.alignment[2]);
    picture.add({height, width, 0, host_row, 0, inside.row});
    if (tensor.shape[kC] == 1) return kNetOk;

    if (is_semi_planar(io.layout)) {
        picture.swaps_chroma = io.layout != tensor.layout;
        picture.add({height / 2, width, host_plane, host_row, inside.channel, inside.row});
        return kNetOk;
    }
    const std::uint64_t host_half = align_host(width / 2, io.alignment[0]);
    if (io.layout == kYuv422P) { // two chroma rows share a row of the tensor
        const std::uint64_t second = align_host(host_half * height, io.alignment[1]);
        for (std::uint64_t plane = 0; plane < 2; ++plane)
            for (std::uint64_t odd = 0; odd < 2; ++odd)
                picture.add({(height + 1 - odd) / 2, width / 2, host_plane + plane * second + odd * host_half,
                             2 * host_half, inside.channel + plane * height * inside.row / 2 + odd * (width / 2),
                             inside.row});
        return kNetOk;
    }
    const ChromaPlanes chroma = chroma_planes(net, tensor);
    const std::uint64_t second = align_host(host_half * (height / 2), io.alignment[1]);
    for (std::uint64_t plane = 0; plane < 2; ++plane)
        picture.add({height / 2, width / 2, host_plane + plane * second, host_half,
                     inside.channel + plane * chroma.second, chroma.row});
    return kNetOk;
}

void copy_to_tensor(const CameraPicture& picture, const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    copy<true>(picture, io, tensor);
}

void copy_to_host(const CameraPicture& picture, const KelN_IOLayer& io, const KelN_Tensor& tensor) {
    copy<false>(picture, io, tensor);
}

} // namespace nyxe::engine
