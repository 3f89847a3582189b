// Camera pictures in tensors of bytes: luma in the first channel, chroma in the second.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

// The two chroma planes of a planar 4:2:0 tensor, in bytes from the start of its second channel. The input layer packs
// their rows two to a tensor row; operators that make such a tensor give each a row of its own.
struct ChromaPlanes {
    std::uint64_t row, second;
};
ChromaPlanes chroma_planes(KelN_Net& net, const KelN_Tensor& tensor);

// Rows of a picture that lie evenly in the caller's buffer and in the tensor. Distances in bytes from a batch's start.
struct CameraRows {
    std::uint64_t rows, bytes;
    std::uint64_t host, host_row;
    std::uint64_t tensor, tensor_row;
};

struct CameraPicture {
    CameraRows planes[5];
    std::uint32_t count = 0;
    std::uint64_t host_batch = 0;
    bool swaps_chroma = false; // the pairs of the second plane change places

    void add(const CameraRows& plane) { planes[count++] = plane; }
    // Whether both sides are the same bytes in the same places.
    bool same(std::uint32_t batches) const;
};

bool is_camera_layout(std::uint32_t layout);

// How a picture of the caller's layout lies in the tensor; a code when the tensor does not hold it.
enum class Way { kIn, kOut };
std::uint32_t lay_out(KelN_Net& net, const KelN_IOLayer& io, const KelN_Tensor& tensor, Way way,
                      CameraPicture& picture);

void copy_to_tensor(const CameraPicture& picture, const KelN_IOLayer& io, const KelN_Tensor& tensor);
void copy_to_host(const CameraPicture& picture, const KelN_IOLayer& io, const KelN_Tensor& tensor);

} // namespace nyxe::engine
