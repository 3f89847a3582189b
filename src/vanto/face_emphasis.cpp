#include "vanto/face_emphasis.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "raw/thumbnail.h"
#include "vanto/colour_guide.h"

namespace nyxe::vanto {

namespace {

constexpr int kReduction = 8;

// The frame at an eighth of its size, as a display shows it. Which of the colours beside green is red does not matter
// here.
cv::Mat reduce(View<const std::uint16_t> frame, const RawLayout& layout) {
    const cv::Size size(frame.width() / kReduction, frame.height() / kReduction);
    const cv::Mat samples(frame.height(), frame.width(), CV_16UC1, const_cast<std::uint16_t*>(frame.data()),
                          static_cast<std::size_t>(frame.pitch())); // only read
    ThumbnailLook look;
    look.black = static_cast<std::uint32_t>(layout.black[0] >> layout.shift);
    look.bits = 14 - layout.shift;
    cv::Mat brighter(2 * size.height, 2 * size.width, CV_8UC3), picture(brighter.size(), CV_8UC3), small;
    split_raw_bgr_down4(samples, brighter, picture, layout.green == 0 ? ZBP_GRBG : ZBP_RGGB, look);
    cv::resize(picture, small, size, 0, 0, cv::INTER_AREA);
    return small;
}

} // namespace

cv::Mat find_faces(View<const std::uint16_t> frame, const RawLayout& layout, const std::vector<__tag_rect>& faces) {
    constexpr float kFlat = 16; // squared levels
    const cv::Mat picture = reduce(frame, layout);
    cv::Mat mask = cv::Mat::zeros(picture.size(), CV_8UC1);
    int widest = 0;
    for (const __tag_rect& face : faces) {
        const cv::Point corner(face.left / kReduction, face.top / kReduction);
        const cv::Rect inside = cv::Rect(corner, cv::Point(face.right / kReduction, face.bottom / kReduction)) &
                                cv::Rect({0, 0}, mask.size());
        mask(inside).setTo(255);
        widest = std::max(widest, inside.width);
    }
    GuidedFilterColor(picture, mask, widest, kFlat);
    // The mask stands for whole blocks; what is left of the frame goes on as its last ones.
    constexpr int kCells = kReduction / 2;
    cv::resize(mask, mask, {}, kCells, kCells, cv::INTER_LINEAR);
    cv::copyMakeBorder(mask, mask, 0, frame.height() / 2 - mask.rows, 0, frame.width() / 2 - mask.cols,
                       cv::BORDER_REPLICATE);
    cv::blur(mask, mask, {9, 9}, {-1, -1}, cv::BORDER_REPLICATE);
    return mask;
}

void emphasise_faces(cv::Mat& fused, const cv::Mat& bright, const cv::Mat& faces) {
    fill<std::int16_t>(fused, [&](int x, int y) {
        const int now = fused.at<std::int16_t>(y, x);
        return now + (bright.at<std::int16_t>(y, x) - now) * faces.at<std::uint8_t>(y, x) / 255;
    });
}

} // namespace nyxe::vanto
