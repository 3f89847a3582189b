#include "vanto/face_emphasis.h"

#include <algorithm>
#include <array>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "vanto/colour_guide.h"
#include "vanto/tone_tables.h"

namespace nyxe::vanto {

namespace {

constexpr int kReduction = 8;

// The frame at an eighth of its size, encoded as eyes see it. Green lies in the middle; which of the other two is red
// does not matter here.
cv::Mat reduce(View<const std::uint16_t> frame, const RawLayout& layout) {
    const ToneTable& encoded = SelectToneCurve(0);
    cv::Mat small(frame.height() / kReduction, frame.width() / kReduction, CV_8UC3);
    const std::array<std::size_t, 4> channel =
        layout.green == 0 ? std::array<std::size_t, 4>{1, 0, 2, 1} : std::array<std::size_t, 4>{0, 1, 1, 2};
    parallel_rows(small.rows, kReduction * frame.width(), [&](int y) {
        for (int x = 0; x < small.cols; ++x) {
            std::array<int, 3> sums = {};
            for (int j = 0; j < kReduction; ++j) {
                const std::uint16_t* row = frame.row(kReduction * y + j) + kReduction * x;
                for (int i = 0; i < kReduction; ++i) {
                    const auto place = static_cast<std::size_t>(j % 2 * 2 + i % 2);
                    sums[channel[place]] += (row[i] << layout.shift) - layout.black[place];
                }
            }
            const auto code = [&](std::size_t c) {
                constexpr int kSamples = kReduction * kReduction / 4, kTo10Bits = 16;
                const int level = sums[c] / ((c == 1 ? 2 : 1) * kSamples * kTo10Bits);
                return static_cast<std::uint8_t>(encoded[static_cast<std::size_t>(std::clamp(level, 0, 1023))] >> 6);
            };
            small.at<cv::Vec3b>(y, x) = {code(0), code(1), code(2)};
        }
    });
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
    parallel_rows(fused.rows, fused.cols, [&](int y) {
        const auto* mask = faces.ptr<std::uint8_t>(y);
        const auto* lit = bright.ptr<std::int16_t>(y);
        auto* out = fused.ptr<std::int16_t>(y);
        for (int x = 0; x < fused.cols; ++x)
            out[x] = static_cast<std::int16_t>(out[x] + (lit[x] - out[x]) * mask[x] / 255);
    });
}

} // namespace nyxe::vanto
