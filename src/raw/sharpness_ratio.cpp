#include "raw/sharpness_ratio.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

#include "base/bayer.h"

namespace nyxe::raw {

namespace {

// The mean of the 3 x 3 samples of one colour around each cell. At the border the outermost ones count again.
class ColourMeans {
public:
    ColourMeans(View<const std::uint16_t> samples, int position)
        : samples_(samples), left_(position % 2), top_(position / 2) {}

    int operator()(int x, int y) const {
        constexpr int kNinth = 455, kOne = 4096;
        int sum = 0;
        for (int row = y - 1; row <= y + 1; ++row) {
            const std::uint16_t* from = samples_.row(2 * std::clamp(row, 0, samples_.height() / 2 - 1) + top_) + left_;
            for (int col = x - 1; col <= x + 1; ++col) sum += from[2 * std::clamp(col, 0, samples_.width() / 2 - 1)];
        }
        return (sum * kNinth + kOne / 2) / kOne;
    }

private:
    View<const std::uint16_t> samples_;
    int left_, top_;
};

int tone_of(int sample, const ToneGuide& tone, std::size_t position) {
    constexpr int kOne = 1 << 14;
    const auto gain = static_cast<std::int64_t>(tone.gains[position] * kOne);
    const std::int64_t balanced =
        (static_cast<std::int64_t>(tone.black) * kOne + (sample - tone.black) * gain + kOne / 2) >> 14;
    return tone.curve[static_cast<std::size_t>(std::clamp<std::int64_t>((balanced + 8) >> 4, 0, 1023))];
}

} // namespace

cv::Mat BuildGreenBoxGuide(View<const std::uint16_t> samples, const ToneGuide& tone, int bayer) {
    const bool on_diagonal = bayer == ZBP_GRBG || bayer == ZBP_GBRG;
    const std::size_t upper = on_diagonal ? 0 : 1, lower = on_diagonal ? 3 : 2;
    const ColourMeans above(samples, static_cast<int>(upper)), below(samples, static_cast<int>(lower));
    cv::Mat guide(samples.height() / 2, samples.width() / 2, CV_8UC1);
    for (int y = 0; y < guide.rows; ++y)
        for (int x = 0; x < guide.cols; ++x)
            guide.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(
                (tone_of(above(x, y), tone, upper) + tone_of(below(x, y), tone, lower) + 1) / 2);
    return guide;
}

cv::Mat SobelMagnitude(const cv::Mat& image) {
    cv::Mat result(image.size(), CV_8UC1, cv::Scalar(0));
    if (image.cols < 3 || image.rows < 3) return result;
    for (int y = 1; y + 1 < image.rows; ++y) {
        const std::uint8_t *above = image.ptr(y - 1), *here = image.ptr(y), *below = image.ptr(y + 1);
        std::uint8_t* out = result.ptr(y);
        const auto sum = [&](int x) { return above[x] + 2 * here[x] + below[x]; };
        const auto fall = [&](int x) { return below[x] - above[x]; };
        for (int x = 1; x + 1 < image.cols; ++x) {
            const int across = (sum(x + 1) - sum(x - 1) + 2) >> 2;
            const int down = (fall(x - 1) + 2 * fall(x) + fall(x + 1) + 2) >> 2;
            const auto square = static_cast<float>((across * across + down * down + 1) >> 1);
            out[x] = static_cast<std::uint8_t>(std::sqrt(square) + 0.5f);
        }
        out[0] = out[1];
        out[image.cols - 1] = out[image.cols - 2];
    }
    result.row(1).copyTo(result.row(0));
    result.row(image.rows - 2).copyTo(result.row(image.rows - 1));
    return result;
}

cv::Mat Blur5x5Binomial(const cv::Mat& image) {
    constexpr std::array<int, 5> kShares = {1, 4, 6, 4, 1};
    cv::Mat result(image.size(), CV_8UC1);
    std::vector<int> columns(static_cast<std::size_t>(image.cols));
    for (int y = 0; y < image.rows; ++y) {
        std::fill(columns.begin(), columns.end(), 0);
        for (int i = 0; i < 5; ++i) {
            const std::uint8_t* row = image.ptr(std::clamp(y + i - 2, 0, image.rows - 1));
            for (int x = 0; x < image.cols; ++x)
                columns[static_cast<std::size_t>(x)] += kShares[static_cast<std::size_t>(i)] * row[x];
        }
        for (int x = 0; x < image.cols; ++x) {
            int sum = 128;
            for (int i = 0; i < 5; ++i)
                sum += kShares[static_cast<std::size_t>(i)] *
                       columns[static_cast<std::size_t>(std::clamp(x + i - 2, 0, image.cols - 1))];
            result.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(sum >> 8);
        }
    }
    return result;
}

cv::Mat block_sharpness(const cv::Mat& guide) {
    const cv::Mat steepness = Blur5x5Binomial(SobelMagnitude(guide));
    cv::Mat blocks(guide.rows / 2, guide.cols / 2, CV_8UC1);
    for (int y = 0; y < blocks.rows; ++y) {
        const std::uint8_t *upper = steepness.ptr(2 * y), *lower = steepness.ptr(2 * y + 1);
        for (int x = 0; x < blocks.cols; ++x)
            blocks.at<std::uint8_t>(y, x) =
                static_cast<std::uint8_t>((upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) / 4);
    }
    return blocks;
}

cv::Mat BuildSharpnessRatioMap(const cv::Mat& sharpness, const cv::Mat& reference) {
    constexpr int kLittle = 3, kLeast = 102, kMost = 153;
    cv::Mat ratios(reference.size(), CV_8UC1, cv::Scalar(kSameSharpness));
    for (int y = 0; y < ratios.rows; ++y)
        for (int x = 0; x < ratios.cols; ++x) {
            const int own = reference.at<std::uint8_t>(y, x);
            if (own < kLittle) continue;
            const int ratio = sharpness.at<std::uint8_t>(y, x) * kSameSharpness / own;
            ratios.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(std::clamp(ratio, kLeast, kMost));
        }
    return ratios;
}

} // namespace nyxe::raw
