// Pictures in the formats of cameras, as up to three components that are read alike: luma and chroma, or colours. What
// tells the formats apart is data, so conversions, crops, resizes and rotations exist once.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

enum class PictureFormat {
    kPlanes, // one component a channel: gray, colours, I444
    kNv,     // luma, then pairs of chroma for every second row and column; the tensor says which comes first
    kI420,   // luma, U and V, the chroma for every second row and column
    kYv12,   // the same, V first
    kYuv422, // luma, U and V, the chroma for every second column
    kYuyv,   // luma and chroma in turns, both in the same row
    kUyvy,
};

template <class T> struct SampleRow {
    T* data;
    int halved;          // 1: a sample serves two columns
    std::ptrdiff_t step; // between neighbours

    T& operator[](std::ptrdiff_t x) const { return data[(x >> halved) * step]; }
};

template <class T> struct Component {
    T* data;
    std::ptrdiff_t two_rows; // between every second row
    std::ptrdiff_t odd_row;  // from an even row to the next; 0: a sample serves both
    int halved = 0;
    std::ptrdiff_t step = 1;
    // The row and column that serve all behind them: an odd last one has no chroma of its own.
    std::ptrdiff_t last = PTRDIFF_MAX;
    std::int32_t last_column = INT32_MAX;

    SampleRow<T> row(std::ptrdiff_t y) const {
        y = std::min(y, last);
        return {data + (y >> 1) * two_rows + (y & 1) * odd_row, halved, step};
    }
};

template <class T> struct Picture {
    std::int32_t width, height; // in pixels
    Component<T> components[3];
    int count;
};

// Image `batch` of the layer's inputs, which may hold a plane each, or of one output. A code when the tensors do not
// hold a picture of this format.
std::uint32_t find_picture(const LayerCall& call, PictureFormat format, std::uint32_t batch,
                           Picture<const std::uint8_t>& picture);
std::uint32_t find_output_picture(const LayerCall& call, PictureFormat format, std::uint32_t batch,
                                  Picture<std::uint8_t>& picture);

} // namespace nyxe::engine
