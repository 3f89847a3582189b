#include "lumfa/reference.h"

#include <algorithm>
#include <cstdint>

#include "burst/global_motion.h"
#include "raw/sharpness.h"

namespace nyxe::lumfa {

namespace {

// In the middle of the picture, as the eye sees it.
std::int64_t middle_sharpness(const cv::Mat& luminance) {
    const cv::Mat gray = burst::display_gray(luminance);
    return sharpness(gray, {gray.cols / 8, gray.rows / 8, gray.cols - gray.cols / 4, gray.rows - gray.rows / 4});
}

} // namespace

int choose_reference(const std::vector<burst::Frame>& frames, int request) {
    const int count = static_cast<int>(frames.size());
    if (request >= 0) return std::min(request, count - 1);
    if (request <= -count) return count / 2;
    std::vector<std::int64_t> scores;
    for (int i = 0; i <= -request; ++i)
        scores.push_back(middle_sharpness(frames[static_cast<std::size_t>(i)].luminance));
    return static_cast<int>(std::max_element(scores.begin(), scores.end()) - scores.begin());
}

} // namespace nyxe::lumfa
