#include "nyxa/prepare/sight.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include <opencv2/imgproc.hpp>

#include "base/median.h"
#include "raw/block_means.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Where black has drifted, it lies no higher than what is seen.
cv::Mat light_of(const _tag_RAWImage& frame, float share) {
    constexpr int kRowStep = 4; // rows have noise of their own: it takes many of them
    const BlockMeans blocks(frame, kRowStep);
    cv::Mat light(blocks.rows, blocks.cols, CV_32FC1);
    for (int i = 0; i < static_cast<int>(light.total()); ++i)
        light.at<float>(i / light.cols, i % light.cols) = share * blocks.light(static_cast<std::size_t>(i));
    double darkest = 0;
    cv::minMaxLoc(light, &darkest);
    return (light - std::min(darkest, 0.0)) / static_cast<double>(white_level(frame.depth));
}

// How far the values typically lie from the one in the middle. They are used up.
float spread(std::vector<float>& values) {
    const float middle = median(values);
    for (float& value : values) value = std::abs(value - middle);
    return median(values);
}

// What is brighter and what darker than its surroundings, and no more: a lamp counts for no more than a chair.
cv::Mat outline_of(const cv::Mat& light) {
    constexpr int kSurroundings = 7; // blocks across
    cv::Mat around;
    cv::blur(light, around, {kSurroundings, kSurroundings});
    const cv::Mat result = light - around;
    std::vector<float> strengths = values_of(cv::abs(result));
    const float usual = median(strengths);
    return cv::max(cv::min(result, usual), -usual);
}

} // namespace

cv::Mat logarithm(const cv::Mat& light, float dark) {
    cv::Mat result;
    cv::log(light + dark, result);
    return result;
}

std::vector<float> values_of(const cv::Mat& image) { return {image.begin<float>(), image.end<float>()}; }

Sight::Sight(const _tag_RAWImage& frame, float share)
    : light(light_of(frame, share)), stops(logarithm(light, kDark)), outline(outline_of(stops)) {
    std::vector<float> lights = values_of(stops);
    contrast = spread(lights);
}

// Whoever passes before the scene changes its outlines, but not the light of most places; another view may have light
// like it, but not its outlines. Hands move a frame by no more than an eighth of its width.
Match match(const Sight& own, const Sight& other) {
    const cv::Size size = own.stops.size(), margin(size.width / 8, std::min(size.height, size.width) / 8);
    const cv::Rect middle({margin.width, margin.height}, size - margin * 2);
    cv::Mat found;
    cv::matchTemplate(other.outline, own.outline(middle), found, cv::TM_CCOEFF_NORMED);
    double outlines = 0;
    cv::minMaxLoc(found, nullptr, &outlines);
    Match best;
    float least = std::numeric_limits<float>::max();
    std::vector<float> apart(static_cast<std::size_t>(middle.area()));
    for (int y = 0; y < found.rows; ++y)
        for (int x = 0; x < found.cols; ++x) {
            auto next = apart.begin();
            for (int row = 0; row < middle.height; ++row) {
                const float* lights = own.stops.ptr<float>(middle.y + row, middle.x);
                next = std::transform(lights, lights + middle.width, other.stops.ptr<float>(y + row, x), next,
                                      std::minus());
            }
            const float left = spread(apart);
            if (left >= least) continue;
            least = left;
            best.moved = cv::Point(x, y) - middle.tl();
        }
    const float all = std::hypot(own.contrast, other.contrast);
    const float light = all > 0 ? std::max(1 - least / all, 0.0f) : 0;
    // A frame that is mostly white has no outlines, and these would be found anywhere.
    best.likeness = cv::countNonZero(own.outline(middle)) > 0 ? (static_cast<float>(outlines) + light) / 2 : light;
    return best;
}

} // namespace nyxe
