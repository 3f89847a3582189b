/*
 * Builds a pyramid of every image and weight plane, then blends from the coarsest level to finer
 * ones. The caller starts with coarsest() and passes each result to refine() for the next finer
 * level, and may alter it in between. refine() gets the detail of each image by subtracting its
 * doubled coarser level, mixes the details by weight and adds them to the doubled result so far.
 * DoubledRows supplies both kinds of doubled rows one at a time, so no enlarged picture is stored.
 */
#include "nyxa/blend/pyramid_blend.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

std::int16_t saturate16(std::int32_t value) { return static_cast<std::int16_t>(std::clamp(value, -32768, 32767)); }

int top_level(cv::Size size, int coarsest_side) {
    int top = 0;
    // Halves round up, as in cv::buildPyramid: a side of 125 becomes 63. A side of 1 stays 1, so
    // the loop ends only if coarsest_side is at least 1.
    for (int side = std::max(size.width, size.height); side > coarsest_side; side = (side + 1) / 2) ++top;
    return top;
}

// sum += saturated(image - doubled) * weight
void add_detail(const std::int16_t* image, const std::int16_t* doubled, const std::int16_t* weight, int width,
                std::int32_t* sum) {
    // The saturated difference fits 16 bits and the weights of a pixel sum to at most about 2^15,
    // so the total fits 32 bits.
    for (int x = 0; x < width; ++x) sum[x] += saturate16(image[x] - doubled[x]) * weight[x];
}

} // namespace

// Only a reference to the image is kept, so it must outlive this object. The row of sums is
// scratch space, so threads must not share an instance.
DoubledRows::DoubledRows(const cv::Mat& image, int width)
    : image_(image), width_(width), sums_(static_cast<std::size_t>(image.cols) + 2) {}

void DoubledRows::row(int y, std::int16_t* out) {
    const int cols = image_.cols;
    const int j = y / 2;
    const auto* here = image_.ptr<std::int16_t>(j);
    const auto* below = image_.ptr<std::int16_t>(std::min(j + 1, image_.rows - 1));
    std::int32_t* sums = sums_.data() + 1;
    if (y % 2 == 0) {
        // Above the first row the second is mirrored, while below the last row that row repeats;
        // the padding columns follow the same pattern.
        const auto* above = image_.ptr<std::int16_t>(j > 0 ? j - 1 : std::min(1, image_.rows - 1));
        for (int x = 0; x < cols; ++x) sums[x] = above[x] + 6 * here[x] + below[x];
    } else {
        for (int x = 0; x < cols; ++x) sums[x] = 4 * (here[x] + below[x]);
    }
    sums[-1] = sums[std::min(1, cols - 1)];
    sums[cols] = sums[cols - 1];

    const int pairs = width_ / 2;
    for (int x = 0; x < pairs; ++x) {
        // Each direction has weights that sum to 8, so the shift by 6 divides by 64: a flat 100
        // gives sums of 800, then 6432 >> 6 = 100.
        out[2 * x] = saturate16((sums[x - 1] + 6 * sums[x] + sums[x + 1] + 32) >> 6);
        out[2 * x + 1] = saturate16((4 * (sums[x] + sums[x + 1]) + 32) >> 6);
    }
    if (width_ % 2 != 0) out[width_ - 1] = saturate16((sums[pairs - 1] + 6 * sums[pairs] + sums[pairs + 1] + 32) >> 6);
}

PyramidBlend::PyramidBlend(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights, int bits,
                           int coarsest_side)
    : images_(images.size()), weights_(weights.size()), bits_(bits) {
    QV_ASSERT(images.size() >= 2 && images.size() == weights.size());
    const int count = static_cast<int>(images.size());
    const int top = top_level(images.front().size(), coarsest_side);
    // Even tasks reduce images and odd ones weights: task 5 is the weights of exposure 2. Each
    // fills a slot of its own, allocated beforehand, so no locking is needed.
    parallel_each(2 * count, [&](int task) {
        const auto index = static_cast<std::size_t>(task / 2);
        if (task % 2 == 0)
            cv::buildPyramid(images[index], images_[index], top, cv::BORDER_REFLECT_101);
        else
            cv::buildPyramid(weights[index], weights_[index], top, cv::BORDER_REFLECT_101);
    });
}

cv::Mat PyramidBlend::coarsest() const {
    const int top = levels() - 1;
    cv::Mat blended(image(0, top).size(), CV_16SC1);
    for (int y = 0; y < blended.rows; ++y)
        for (int x = 0; x < blended.cols; ++x) {
            std::int32_t sum = 0;
            for (int i = 0; i < static_cast<int>(images_.size()); ++i)
                sum += image(i, top).at<std::int16_t>(y, x) * weight(i, top).at<std::int16_t>(y, x);
            // The weights sum to 2^bits - 1 but the shift divides by 2^bits, so a flat 1000 at 10
            // bits comes out as 999.
            blended.at<std::int16_t>(y, x) = saturate16(sum >> bits_);
        }
    return blended;
}

cv::Mat PyramidBlend::refine(const cv::Mat& coarser, int level, const DetailLimit& limit) const {
    const cv::Size size = image(0, level).size();
    cv::Mat blended(size, CV_16SC1);
    // Ranges hold about 65536 pixels, but at least 8 rows: 16 rows at a width of 4096.
    const int grain = std::max(8, 65536 / size.width);
    parallel_ranges(size.height, grain, [&](int begin, int end) {
        std::vector<DoubledRows> doubled;
        for (int i = 0; i < static_cast<int>(images_.size()); ++i)
            doubled.emplace_back(image(i, level + 1), size.width);
        DoubledRows base(coarser, size.width);
        std::vector<std::int16_t> row(static_cast<std::size_t>(size.width));
        std::vector<std::int32_t> sum(static_cast<std::size_t>(size.width));
        for (int y = begin; y < end; ++y) {
            std::fill(sum.begin(), sum.end(), 0);
            for (int i = 0; i < static_cast<int>(images_.size()); ++i) {
                doubled[static_cast<std::size_t>(i)].row(y, row.data());
                add_detail(image(i, level).ptr<std::int16_t>(y), row.data(), weight(i, level).ptr<std::int16_t>(y),
                           size.width, sum.data());
            }
            // This reuses `row`, so it must follow the loop that reads the doubled images from it.
            base.row(y, row.data());
            auto* out = blended.ptr<std::int16_t>(y);
            const std::uint8_t* region = limit.region.empty() ? nullptr : limit.region.ptr<std::uint8_t>(y);
            for (int x = 0; x < size.width; ++x) {
                std::int32_t detail = saturate16(sum[static_cast<std::size_t>(x)] >> bits_);
                if (region != nullptr && region[x] != 0) {
                    const int mark = std::min<int>(region[x], DetailLimit::kFull);
                    // At 10 bits with gain 921, a detail of 100 under a full mark loses 10300 / 34
                    // * 34 >> 10 = 10 and becomes 90. Dividing before multiplying by the mark
                    // keeps the product within 32 bits.
                    detail -= detail * ((1 << bits_) - limit.gain) / DetailLimit::kFull * mark >> bits_;
                }
                out[x] = saturate16(row[static_cast<std::size_t>(x)] + detail);
            }
        }
    });
    return blended;
}

} // namespace nyxe
