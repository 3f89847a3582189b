/*
 * Turns the greens of a Bayer frame into a small gray picture, measures how steep that picture is
 * and compares two such measures. BuildGreenBoxGuide makes the picture with one pixel for each
 * Bayer cell; block_sharpness takes it through SobelMagnitude and Blur5x5Binomial and halves its
 * size; BuildSharpnessRatioMap sets two of these results beside each other. Each step hands on a
 * new 8-bit image, and no state outlives a call.
 */
#include "raw/sharpness_ratio.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

#include "base/bayer.h"

namespace nyxe::raw {

namespace {

// Values with the outermost ones repeated `kReach` times on both sides.
template <int kReach> class WideRow {
public:
    explicit WideRow(int size) : size_(size), values_(static_cast<std::size_t>(size + 2 * kReach)) {}

    // Points at the first real value, so indices from -kReach to size + kReach - 1 may be read.
    int* begin() { return values_.data() + kReach; }

    // Call it after all values of a row are written: the ends are copied from them and would
    // otherwise be those of the row before.
    const int* repeat_ends() {
        std::fill_n(begin() - kReach, kReach, begin()[0]);
        std::fill_n(begin() + size_, kReach, begin()[size_ - 1]);
        return begin();
    }

private:
    int size_;
    std::vector<int> values_;
};

// The mean of the 3 x 3 samples of one colour around each cell of a row. At the border the outermost ones count again.
class ColourMeans {
public:
    ColourMeans(View<const std::uint16_t> samples, std::size_t position)
        : samples_(samples), left_(position % 2), top_(static_cast<int>(position / 2)), sums_(samples.width() / 2) {}

    // Adds up columns of three first, then three neighbouring sums, so no cell needs nine reads.
    // `means` must already have room for one value per cell.
    void read(int y, std::vector<int>& means) {
        // 455 / 4096 is slightly less than a ninth: a flat 16383 becomes 16379.
        constexpr int kNinth = 455, kOne = 4096;
        const std::uint16_t *above = row(y - 1), *here = row(y), *below = row(y + 1);
        const int count = samples_.width() / 2;
        int* sums = sums_.begin();
        for (int x = 0; x < count; ++x) sums[x] = above[2 * x] + here[2 * x] + below[2 * x];
        const int* around = sums_.repeat_ends();
        for (int x = 0; x < count; ++x)
            means[static_cast<std::size_t>(x)] =
                ((around[x - 1] + around[x] + around[x + 1]) * kNinth + kOne / 2) / kOne;
    }

private:
    // Clamps whole cells, not rows of samples, so that the repeated row still has the same colour.
    const std::uint16_t* row(int y) const {
        return samples_.row(2 * std::clamp(y, 0, samples_.height() / 2 - 1) + top_) + left_;
    }

    View<const std::uint16_t> samples_;
    std::size_t left_;
    int top_;
    WideRow<1> sums_;
};

} // namespace

// The gain scales only what lies above black, and black stays in the index of the curve. With
// black 1024 and gain 2, a sample of 3024 becomes 5024 and reads entry 314.
int tone_of(int sample, const ToneGuide& tone, std::size_t position) {
    constexpr int kOne = 1 << 14;
    const auto gain = static_cast<std::int64_t>(tone.gains[position] * kOne);
    const std::int64_t balanced =
        (static_cast<std::int64_t>(tone.black) * kOne + (sample - tone.black) * gain + kOne / 2) >> 14;
    // Rounding takes 16383 to 1024, and a gain may lead beyond either end, hence the clamp.
    return tone.curve[static_cast<std::size_t>(std::clamp<std::int64_t>((balanced + 8) >> 4, 0, 1023))];
}

cv::Mat BuildGreenBoxGuide(View<const std::uint16_t> samples, const ToneGuide& tone, int bayer) {
    // Greens are at positions 0 and 3 in these two orders; every other value of `bayer` is taken
    // to have them at 1 and 2.
    const bool on_diagonal = bayer == ZBP_GRBG || bayer == ZBP_GBRG;
    const std::size_t upper = on_diagonal ? 0 : 1, lower = on_diagonal ? 3 : 2;
    ColourMeans above(samples, upper), below(samples, lower);
    cv::Mat guide(samples.height() / 2, samples.width() / 2, CV_8UC1);
    std::vector<int> first(static_cast<std::size_t>(guide.cols)), second(first.size());
    for (int y = 0; y < guide.rows; ++y) {
        above.read(y, first);
        below.read(y, second);
        std::uint8_t* out = guide.ptr(y);
        for (std::size_t x = 0; x < first.size(); ++x)
            out[x] =
                static_cast<std::uint8_t>((tone_of(first[x], tone, upper) + tone_of(second[x], tone, lower) + 1) / 2);
    }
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
            // Half the sum of squares keeps the root within 255, as neither slope exceeds that. A
            // plain upright edge from 0 to 200 gives 200 across, 0 down and thus 141.
            const auto square = static_cast<float>((across * across + down * down + 1) >> 1);
            out[x] = static_cast<std::uint8_t>(std::sqrt(square) + 0.5f);
        }
        out[0] = out[1];
        out[image.cols - 1] = out[image.cols - 2];
    }
    // Comes after the columns at the sides are filled, so that the corners get their values too.
    result.row(1).copyTo(result.row(0));
    result.row(image.rows - 2).copyTo(result.row(image.rows - 1));
    return result;
}

cv::Mat Blur5x5Binomial(const cv::Mat& image) {
    cv::Mat result(image.size(), CV_8UC1);
    WideRow<2> columns(image.cols);
    for (int y = 0; y < image.rows; ++y) {
        const auto row = [&](int offset) { return image.ptr(std::clamp(y + offset, 0, image.rows - 1)); };
        const std::uint8_t *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
        int* sums = columns.begin();
        for (int x = 0; x < image.cols; ++x) sums[x] = a[x] + 4 * b[x] + 6 * c[x] + 4 * d[x] + e[x];
        const int* s = columns.repeat_ends();
        // Both passes weigh 16 in total, so the sums are divided by 256 just once, here, and
        // rounding happens once.
        std::uint8_t* out = result.ptr(y);
        for (int x = 0; x < image.cols; ++x)
            out[x] =
                static_cast<std::uint8_t>((s[x - 2] + 4 * s[x - 1] + 6 * s[x] + 4 * s[x + 1] + s[x + 2] + 128) >> 8);
    }
    return result;
}

// An odd last row or column of the guide belongs to no block.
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
            // Also keeps the division below from meeting zero.
            if (own < kLittle) continue;
            // `sharpness` must cover the size of `reference`. With 50 in the reference, 55 gives
            // 140, while 70 would give 179 and is held at 153.
            const int ratio = sharpness.at<std::uint8_t>(y, x) * kSameSharpness / own;
            ratios.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(std::clamp(ratio, kLeast, kMost));
        }
    return ratios;
}

} // namespace nyxe::raw
