#include "lumfa/reference.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/mat.h"

namespace nyxe {

namespace {

constexpr int kLevels = 1024;
constexpr double kSharpShare = 0.05; // of the gradients, the strongest ones count

std::array<std::uint8_t, kLevels> gamma_table() {
    std::array<std::uint8_t, kLevels> table{};
    for (int i = 0; i < kLevels; ++i) {
        const double x = static_cast<double>(i) / (kLevels - 1);
        const double y = x < 0.018 ? 4.513774668618915 * x : 1.099 * std::pow(x, 0.45) - 0.099;
        table[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(y * 255 + 0.5);
    }
    return table;
}

// The sum of the strongest gradients in the middle of the picture, as the eye sees them.
long sharpness(const cv::Mat& luminance) {
    static const std::array<std::uint8_t, kLevels> gamma = gamma_table();
    const View<const std::int16_t> all = view_of<const std::int16_t>(luminance);
    const View<const std::int16_t> image =
        all.part(all.width() / 8, all.height() / 8, all.width() - all.width() / 4, all.height() - all.height() / 4);
    std::array<long, 511> histogram{};
    for (int y = 1; y < image.height(); ++y) {
        const std::int16_t* row = image.row(y);
        const std::int16_t* above = image.row(y - 1);
        for (int x = 1; x < image.width(); ++x) {
            const int here = gamma[static_cast<std::size_t>(row[x])];
            const int gradient = std::abs(here - gamma[static_cast<std::size_t>(row[x - 1])]) +
                                 std::abs(here - gamma[static_cast<std::size_t>(above[x])]);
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
