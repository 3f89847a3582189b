// Reads a small plane as if it had been enlarged to the frame's size, row by row: maps at thumbnail size reach the full
// frame without a full-size copy.
#pragma once

#include <algorithm>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// Bilinear between pixel centres, as cv::resize does it.
template <class T> class EnlargedPlane {
public:
    EnlargedPlane(const cv::Mat& plane, int width, int height)
        : plane_(plane), columns_(places(plane.cols, width)), rows_(places(plane.rows, height)) {}

    // `out` has the width of the frame, `scratch` keeps memory between calls.
    void row(int y, std::vector<float>& scratch, float* out) const {
        const Place& place = rows_[static_cast<std::size_t>(y)];
        const T* upper = plane_.ptr<T>(place.first);
        const T* lower = plane_.ptr<T>(place.second);
        scratch.resize(static_cast<std::size_t>(plane_.cols));
        float* column = scratch.data();
        for (int x = 0; x < plane_.cols; ++x)
            column[x] = static_cast<float>(upper[x]) + place.share * static_cast<float>(lower[x] - upper[x]);
        const Place* at = columns_.data();
        const int width = static_cast<int>(columns_.size());
        for (int x = 0; x < width; ++x)
            out[x] = column[at[x].first] + at[x].share * (column[at[x].second] - column[at[x].first]);
    }

private:
    struct Place {
        int first;
        int second;
        float share; // of the second
    };

    static std::vector<Place> places(int small, int large) {
        std::vector<Place> result(static_cast<std::size_t>(large));
        for (int i = 0; i < large; ++i) {
            const float at = std::clamp(
                (static_cast<float>(i) + 0.5f) * static_cast<float>(small) / static_cast<float>(large) - 0.5f, 0.0f,
                static_cast<float>(small - 1));
            const int first = static_cast<int>(at);
            result[static_cast<std::size_t>(i)] = {first, std::min(first + 1, small - 1),
                                                   at - static_cast<float>(first)};
        }
        return result;
    }

    cv::Mat plane_;
    std::vector<Place> columns_;
    std::vector<Place> rows_;
};

} // namespace nyxe
