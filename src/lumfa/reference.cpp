#include "lumfa/reference.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/mat.h"
#include "burst/global_motion.h"

namespace nyxe {

namespace {

constexpr double kSharpShare = 0.05; // of the gradients, the strongest ones count

// The sum of the strongest gradients in the middle of the picture, as the eye sees them.
long sharpness(const cv::Mat& luminance) {
    const cv::Mat gray = display_gray(luminance);
    const View<const std::uint8_t> all = view_of<const std::uint8_t>(gray);
    const View<const std::uint8_t> image =
        all.part(all.width() / 8, all.height() / 8, all.width() - all.width() / 4, all.height() - all.height() / 4);
    std::array<long, 511> histogram{};
    for (int y = 1; y < image.height(); ++y) {
        const std::uint8_t* row = image.row(y);
        const std::uint8_t* above = image.row(y - 1);
        for (int x = 1; x < image.width(); ++x) {
            const int gradient = std::abs(row[x] - row[x - 1]) + std::abs(row[x] - above[x]);
            ++histogram[static_cast<std::size_t>(gradient)];
        }
    }
    auto left = static_cast<long>(kSharpShare * image.width() * image.height());
    long sum = 0;
    for (std::size_t gradient = histogram.size(); gradient-- > 0 && left > 0;) {
        const long taken = std::min(left, histogram[gradient]);
        sum += taken * static_cast<long>(gradient);
        left -= taken;
    }
    return sum;
}

} // namespace

int choose_reference(const std::vector<BurstFrame>& frames, int request) {
    const int count = static_cast<int>(frames.size());
    if (request >= 0) return std::min(request, count - 1);
    if (request <= -count) return count / 2;
    std::vector<long> scores;
    for (int i = 0; i <= -request; ++i) scores.push_back(sharpness(frames[static_cast<std::size_t>(i)].luminance));
    return static_cast<int>(std::max_element(scores.begin(), scores.end()) - scores.begin());
}

} // namespace nyxe
