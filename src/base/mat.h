// Helpers around OpenCV's matrices.
#pragma once

#include <opencv2/core.hpp>

#include "base/parallel.h"
#include "base/records.h"
#include "base/view.h"

namespace nyxe {

// Gives `mat` this size and type. It keeps its samples when only their sign changes, where cv::Mat::create would
// allocate anew and cut the ties to whoever else holds the buffer.
inline void ensure_mat(cv::Mat& mat, int rows, int cols, int type) {
    if (mat.rows == rows && mat.cols == cols && mat.elemSize() == static_cast<std::size_t>(CV_ELEM_SIZE(type)) &&
        mat.data) {
        mat.flags = (mat.flags & ~CV_MAT_TYPE_MASK) | CV_MAT_TYPE(type);
        return;
    }
    mat.create(rows, cols, type);
}

// A matrix over the frame's own samples.
inline cv::Mat as_mat(const _tag_RAWImage& image, int type = CV_16UC1) {
    return {image.height, image.width, type, image.data, static_cast<std::size_t>(image.step)};
}

// The same frame with other samples, in a matrix of its size.
inline _tag_RAWImage with_samples(_tag_RAWImage frame, const cv::Mat& samples) {
    frame.data = reinterpret_cast<std::uint16_t*>(samples.data);
    frame.step = static_cast<std::int32_t>(samples.step);
    return frame;
}

// Sets every value to function(x, y), which may look at the one that is there.
template <class T, class Function> void fill(cv::Mat& to, Function&& function) {
    parallel_rows(to.rows, to.cols, [&](int y) {
        auto* row = to.ptr<T>(y);
        for (int x = 0; x < to.cols; ++x) row[x] = static_cast<T>(function(x, y));
    });
}

template <class T> View<T> view_of(const cv::Mat& mat) {
    CV_DbgAssert(mat.elemSize() == sizeof(T));
    return {reinterpret_cast<T*>(mat.data), mat.cols, mat.rows, static_cast<std::ptrdiff_t>(mat.step)};
}

} // namespace nyxe
