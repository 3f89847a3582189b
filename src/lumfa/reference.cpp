/*
 * Settles which frame becomes the reference, either directly from the request or by scoring the
 * sharpness of the first few luminance images in parallel.
 */
#include "lumfa/reference.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "base/parallel.h"
#include "burst/normalise.h"

namespace nyxe::lumfa {

namespace {

// The sum of the steepest twentieth of the gradients in the middle of the picture, as displays show it: edges that blur
// would flatten first.
std::int64_t sharpness(const cv::Mat& luminance, int white) {
    const int rows = luminance.rows - luminance.rows / 8 * 2;
    const int cols = luminance.cols - luminance.cols / 8 * 2;
    const cv::Mat gray = burst::displayed(luminance({luminance.cols / 8, luminance.rows / 8, cols, rows}), white);
    // Two differences of bytes add up to at most 510, hence 511 bins.
    std::array<std::int64_t, 511> counts{};
    for (int y = 1; y < rows; ++y) {
        const auto* above = gray.ptr<std::uint8_t>(y - 1);
        const auto* row = gray.ptr<std::uint8_t>(y);
        for (int x = 1; x < cols; ++x)
            ++counts[static_cast<std::size_t>(std::abs(row[x] - row[x - 1]) + std::abs(row[x] - above[x]))];
    }
    std::int64_t left = std::int64_t{rows} * cols / 20;
    std::int64_t sum = 0;
    // Goes down from the steepest bin until the twentieth is used up; the last bin may count in
    // part. With 100 left and bins of 30 at 510 and 90 at 509, it takes 30 and then 70.
    for (auto gradient = std::ssize(counts) - 1; gradient > 0 && left > 0; --gradient) {
        const std::int64_t taken = std::min(left, counts[static_cast<std::size_t>(gradient)]);
        sum += taken * gradient;
        left -= taken;
    }
    return sum;
}

} // namespace

int choose_reference(const std::vector<burst::Frame>& frames, int request, int white) {
    const int count = static_cast<int>(frames.size());
    if (request >= 0) return std::min(request, count - 1);
    // Of 4 frames, -4 gives frame 2, while -3 scores all four. This return also keeps the loop
    // below within the frames.
    if (request <= -count) return count / 2;
    std::vector<std::int64_t> scores(static_cast<std::size_t>(1 - request));
    parallel_each(1 - request, [&](int i) {
        const auto frame = static_cast<std::size_t>(i);
        scores[frame] = sharpness(frames[frame].luminance, white);
    });
    return static_cast<int>(std::ranges::max_element(scores) - scores.begin());
}

} // namespace nyxe::lumfa
