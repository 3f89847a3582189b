// Blends several exposures of one scene scale by scale: each is split into ever coarser pictures and the detail
// between them, and every scale is mixed with weights of its own coarseness. So light and dark areas meet without a
// seam, however sharply the weights change.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// Rows of an image doubled in size, as cv::pyrUp makes them.
class DoubledRows {
public:
    // CV_16SC1. `width` is twice the image's width, or one less.
    DoubledRows(const cv::Mat& image, int width);

    void row(int y, std::int16_t* out);

private:
    const cv::Mat& image_;
    int width_;
    std::vector<std::int32_t> sums_; // one column of padding on either side
};

// Scales the detail of a level down where `region` is marked.
struct DetailLimit {
    static constexpr int kFull = 34; // from this mark on the detail takes the whole gain

    cv::Mat region;    // CV_8UC1 of the level's size, or empty
    std::int32_t gain; // on the scale of the images
};

class PyramidBlend {
public:
    // All planes are CV_16SC1 and of one size. Images hold 0..2^bits - 1, and the weights of a pixel sum to that.
    PyramidBlend(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights, int bits,
                 int coarsest_side = 1);

    // Level 0 is the images' own size, each further one half of the one before, until no side exceeds `coarsest_side`.
    int levels() const { return static_cast<int>(images_.front().size()); }
    const cv::Mat& image(int index, int level) const {
        return images_[static_cast<std::size_t>(index)][static_cast<std::size_t>(level)];
    }
    const cv::Mat& weight(int index, int level) const {
        return weights_[static_cast<std::size_t>(index)][static_cast<std::size_t>(level)];
    }

    // The coarsest level, blended.
    cv::Mat coarsest() const;

    // The blended level below `coarser`: that one doubled, and the blended detail between the two.
    cv::Mat refine(const cv::Mat& coarser, int level, const DetailLimit& limit) const;

private:
    std::vector<std::vector<cv::Mat>> images_;
    std::vector<std::vector<cv::Mat>> weights_;
    int bits_;
};

} // namespace nyxe
