// Reads a small plane as if it had been enlarged to the frame's size, row by row: maps at thumbnail size reach the full
// frame without a full-size copy.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/between.h"

namespace nyxe {

// Bilinear between pixel centres, as cv::resize does it.
template <class T> class EnlargedPlane {
public:
    EnlargedPlane(const cv::Mat& plane, int width, int height)
        : plane_(plane), columns_(places(plane.cols, width)), rows_(places(plane.rows, height)) {}

    // `out` has the width of the frame, `scratch` keeps memory between calls.
    void row(int y, std::vector<float>& scratch, float* out) const {
        const Between& place = rows_[static_cast<std::size_t>(y)];
        const T* upper = plane_.ptr<T>(place.first);
        const T* lower = plane_.ptr<T>(place.second);
        scratch.resize(static_cast<std::size_t>(plane_.cols));
        float* column = scratch.data();
        for (int x = 0; x < plane_.cols; ++x)
            column[x] = static_cast<float>(upper[x]) + place.share * static_cast<float>(lower[x] - upper[x]);
        const Between* at = columns_.data();
        const int width = static_cast<int>(columns_.size());
        for (int x = 0; x < width; ++x)
            out[x] = column[at[x].first] + at[x].share * (column[at[x].second] - column[at[x].first]);
    }

private:
    static std::vector<Between> places(int small, int large) {
        std::vector<Between> result;
        for (int i = 0; i < large; ++i) result.emplace_back(i, large, small);
        return result;
    }

    cv::Mat plane_;
    std::vector<Between> columns_;
    std::vector<Between> rows_;
};

} // namespace nyxe
