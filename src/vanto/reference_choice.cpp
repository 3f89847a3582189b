/*
 * Finds the sharpest of the first `candidates` frames. Each is reduced to a half-size picture of
 * its greens and scored by its strongest brightness steps, and the highest score wins. Scores are
 * sums, not means, so they compare only between frames of one size. Of equal scores the earlier
 * frame stays; with one frame or none the answer is 0 without any scoring.
 */
#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "base/frame_image.h"
#include "vanto/raw_downscale.h"
#include "vanto/vanto.h"

namespace nyxe {

using namespace vanto;

namespace {

// The sum of the steepest twentieth of all steps between neighbours, in the middle of the picture.
std::uint32_t FrameSharpnessScore(const cv::Mat& picture) {
    // Two differences of up to 255 add up to 510 at most, hence 511 places.
    std::array<std::uint32_t, 511> histogram{};
    std::uint32_t count = 0;
    for (int y = picture.rows / 6; y < 5 * picture.rows / 6; ++y) {
        const std::uint8_t *row = picture.ptr(y), *below = picture.ptr(y + 1);
        for (int x = picture.cols / 6; x < 5 * picture.cols / 6; ++x, ++count)
            ++histogram[static_cast<std::size_t>(std::abs(below[x] - row[x]) + std::abs(row[x + 1] - row[x]))];
    }
    // Of 1000 places 50 count: 30 steps of 100 and, next below them, plenty of 40 give 30 * 100 +
    // 20 * 40 = 3800.
    auto left = static_cast<std::uint32_t>(static_cast<float>(count) * 0.05f);
    std::uint32_t score = 0;
    for (std::uint32_t step = histogram.size() - 1; step > 0 && left > 0; --step) {
        const std::uint32_t taken = std::min(histogram[step], left);
        score += taken * step;
        left -= taken;
    }
    return score;
}

} // namespace

int SelectReferenceFrame(const std::vector<OvlxImage>& frames, int candidates, const VANTOrawInfo& info) {
    const int count = std::min(candidates, static_cast<int>(frames.size()));
    std::uint32_t best = 0;
    int sharpest = 0;
    for (int i = 0; i < count && count > 1; ++i) {
        const _tag_RAWImage frame = as_frame(frames[static_cast<std::size_t>(i)]);
        RawLight light{frame.depth, frame.bayer};
        std::copy(info.u32BlackLevel.begin(), info.u32BlackLevel.end(), light.black.begin());
        const std::uint32_t score = FrameSharpnessScore(DownscaleRawBy2(frame.view(), light));
        if (score <= best) continue;
        best = score;
        sharpest = i;
    }
    return sharpest;
}

} // namespace nyxe
