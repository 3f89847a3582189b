// Memory for large matrices, whose pages pass from stage to stage: to a phone new pages cost as much as the work in
// them.
#pragma once

#include <cstddef>

#include <opencv2/core.hpp>

namespace nyxe {

// An empty matrix that takes such memory whenever it is created.
cv::Mat spare_mat();

inline cv::Mat spare_mat(int rows, int cols, int type) {
    cv::Mat mat = spare_mat();
    mat.create(rows, cols, type);
    return mat;
}

cv::Mat spare_copy(const cv::Mat& mat);

// Gives pages that no matrix uses back to the system, but for the first `kept` bytes.
void return_spare_memory(std::size_t kept = 0);

} // namespace nyxe
