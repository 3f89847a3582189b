#include "nyxa/deghost/lamp_way.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

namespace nyxe {

cv::Mat LampWay::move(const cv::Mat& image, float cells) const {
    const float x = static_cast<float>(image.cols - 1) / 2, y = static_cast<float>(image.rows - 1) / 2;
    const float xx = steps[2] / cells / x, yx = steps[3] / cells / x;
    const float xy = steps[4] / cells / y, yy = steps[5] / cells / y;
    const cv::Matx23f back(1 + xx, xy, steps[0] / cells - xx * x - xy * y, //
                           yx, 1 + yy, steps[1] / cells - yx * x - yy * y);
    cv::Mat moved;
    cv::warpAffine(image, moved, back, image.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP, cv::BORDER_REPLICATE);
    return moved;
}

namespace {

// A lamp as two exposures show it, and how far they differ when it goes back. Large ones, and all in large frames, are
// compared as small pictures: those tell as much, sooner. A city at night has thousands.
class Comparison {
public:
    Comparison(const cv::Mat& reference, const cv::Mat& darker, int reach)
        : most(static_cast<float>(reach)),
          cells_(std::max({reference.cols / kEnough, reference.rows / kEnough, reach / kEnoughWay, 1})),
          reference_(shrink(reference)), darker_(shrink(darker)) {}

    const float most; // cells that the lamp may have gone

    double operator()(const LampWay& way) const {
        return cv::norm(reference_, way.move(darker_, static_cast<float>(cells_)), cv::NORM_L1);
    }

    // The best way without a turn, in whole pixels. All are tried, since one letter of a sign looks like the next.
    LampWay shift() const {
        const int reach =
            std::min(static_cast<int>(most) / cells_, (std::min(reference_.cols, reference_.rows) - 1) / 4);
        const cv::Rect inner(reach, reach, reference_.cols - 2 * reach, reference_.rows - 2 * reach);
        cv::Mat differences;
        cv::matchTemplate(darker_, reference_(inner), differences, cv::TM_SQDIFF);
        cv::Point least;
        cv::minMaxLoc(differences, nullptr, nullptr, &least);
        return {{static_cast<float>((least.x - reach) * cells_), static_cast<float>((least.y - reach) * cells_)}};
    }

private:
    static constexpr int kEnough = 64, kEnoughWay = 16; // pixels across, and that a lamp may have gone

    cv::Mat shrink(const cv::Mat& image) const {
        if (cells_ == 1) return image;
        cv::Mat small;
        cv::resize(image, small, {std::max(image.cols / cells_, 2), std::max(image.rows / cells_, 2)}, 0, 0,
                   cv::INTER_AREA);
        return small;
    }

    int cells_;
    cv::Mat reference_;
    cv::Mat darker_;
};

// Tries small steps as long as they leave less of a difference.
double improve(LampWay& way, double least, const Comparison& difference) {
    constexpr float kMostTurn = 3;
    for (float step = 1; step >= 0.25f;) {
        const double before = least;
        for (std::size_t i = 0; i < way.steps.size(); ++i)
            for (const float change : {-step, step}) {
                const float most = i < 2 ? difference.most : kMostTurn;
                const float old = way.steps[i];
                way.steps[i] = std::clamp(old + change, -most, most);
                if (const double now = difference(way); now < least)
                    least = now;
                else
                    way.steps[i] = old;
            }
        if (!(least < before)) step /= 2;
    }
    return least;
}

} // namespace

std::optional<LampWay> find_lamp_way(const cv::Mat& reference, const cv::Mat& darker, int reach) {
    constexpr double kUnexplained = 0.6;
    constexpr float kLeastWay = 0.5f;
    const Comparison difference(reference, darker, reach);
    LampWay way = difference.shift();
    if (way.steps == LampWay().steps) return {};
    const double before = difference({});
    if (std::isnan(before)) return {};
    const double left = improve(way, difference(way), difference);
    if (left >= kUnexplained * before || std::hypot(way.steps[0], way.steps[1]) < kLeastWay) return {};
    return way;
}

} // namespace nyxe
