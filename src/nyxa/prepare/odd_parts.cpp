#include "nyxa/prepare/odd_parts.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "base/median.h"

namespace nyxe {

namespace {

// What two frames show in the same places, in shares of white.
struct Pair {
    // As a logarithm, in which light below `dark` says little.
    cv::Mat brighter(float dark) const { return logarithm(own, dark) - logarithm(other, dark); }

    cv::Mat own, other;
    cv::Range rows; // that both show; beyond them, `other` repeats the last one
};

Pair in_one_place(const Sight& own, const Sight& other, cv::Point moved) {
    const cv::Rect frame({}, own.light.size()), both = frame & (frame - moved);
    const int reach = std::abs(moved.y);
    cv::Mat around;
    cv::copyMakeBorder(other.light, around, reach, reach, 0, 0, cv::BORDER_REPLICATE);
    return {own.light.colRange(both.x, both.br().x).clone(),
            around(cv::Rect(both.x + moved.x, moved.y + reach, both.width, frame.height)),
            {both.y, both.br().y}};
}

// Black may have drifted between the two.
void share_black(Pair& frames) {
    constexpr float kMost = 0.004f; // of white
    std::vector<float> own = values_of(frames.own), other = values_of(frames.other);
    const float higher = std::clamp(quantile(own, 0.05) - quantile(other, 0.05), -kMost, kMost);
    frames.own = cv::max(frames.own - std::max(higher, 0.0f), 0);
    frames.other = cv::max(frames.other + std::min(higher, 0.0f), 0);
}

// A flash may light all of a frame.
void share_light(Pair& frames) {
    std::vector<float> lights = values_of(frames.own), times;
    const float usual = median(lights);
    for (int y = 0; y < frames.own.rows; ++y)
        for (int x = 0; x < frames.own.cols; ++x)
            if (const float light = frames.own.at<float>(y, x); light >= usual)
                times.push_back((light + Sight::kDark) / (frames.other.at<float>(y, x) + Sight::kDark));
    const double brighter = median(times);
    frames.own = cv::min(frames.own * std::max(1 / brighter, 1.0), 1);
    frames.other = cv::min(frames.other * std::max(brighter, 1.0), 1);
}

std::vector<float> medians_of_rows(const cv::Mat& image) {
    std::vector<float> medians;
    for (int y = 0; y < image.rows; ++y) {
        std::vector<float> row = values_of(image.row(y));
        medians.push_back(median(row));
    }
    return medians;
}

// By how much the light of whole rows jumps at each row of blocks, beside what the other frame shows there.
std::vector<float> jumps_of_rows(const Pair& frames) {
    constexpr float kDark = 0.004f; // of white
    constexpr float kNoise = 8;     // times the offsets that rows have by themselves
    const std::vector<float> offsets = medians_of_rows(frames.own - frames.other);
    std::vector<float> steps, jumps;
    for (std::size_t y = 1; y < offsets.size(); ++y) steps.push_back(std::abs(offsets[y] - offsets[y - 1]));
    const std::vector<float> lights = medians_of_rows(frames.brighter(std::max(kDark, kNoise * median(steps))));
    const int rows = static_cast<int>(lights.size()), beside = std::max(rows / 6, 2); // what has moved cancels out
    for (int y = 2; y + 2 < rows; ++y) { // the flash may begin within this row
        std::vector<float> above(lights.begin() + std::max(y - beside, 0), lights.begin() + y),
            below(lights.begin() + y + 1, lights.begin() + std::min(y + 1 + beside, rows));
        jumps.push_back(median(below) - median(above));
    }
    std::vector<float> sure; // what three rows say alike: by chance, one of them may seem to jump
    for (std::size_t y = 2; y < jumps.size(); ++y) {
        const auto [least, most] = std::minmax({jumps[y - 2], jumps[y - 1], jumps[y]});
        sure.push_back(std::clamp(0.0f, least, most));
    }
    return sure;
}

// The median of what the others say, but no more than twice what most of them do at least.
float agreed(std::vector<float> signs) {
    std::ranges::sort(signs);
    const float low = signs[(signs.size() - 1) / 2], high = signs[signs.size() / 2];
    const float middle = (low + high) / 2;
    if (low > 0) return std::min(middle, 2 * low);
    return high < 0 ? std::max(middle, 2 * high) : 0;
}

} // namespace

std::vector<float> signs_of_parts(const Sight& own, const Sight& other, cv::Point moved) {
    constexpr float kFlash = 0.175f, kHidden = 0.5f; // logarithms
    Pair frames = in_one_place(own, other, moved);
    share_black(frames);
    share_light(frames);
    std::vector<float> signs = jumps_of_rows(frames);
    for (float& jump : signs) jump /= kFlash;
    const cv::Mat brighter = frames.brighter(Sight::kDark);
    const cv::Size corner(std::max(brighter.cols / 5, 1), std::max(brighter.rows / 5, 1));
    for (const int x : {0, brighter.cols - corner.width})
        for (const int y : {frames.rows.start, frames.rows.end - corner.height}) {
            std::vector<float> lights = values_of(brighter(cv::Rect({x, y}, corner)));
            signs.push_back(std::max(-median(lights) / kHidden, 0.0f));
        }
    return signs;
}

bool has_odd_part(const std::vector<std::vector<float>>& signs_by_others) {
    for (std::size_t place = 0; place < signs_by_others[0].size(); ++place) {
        std::vector<float> signs;
        for (const std::vector<float>& by_other : signs_by_others) signs.push_back(by_other[place]);
        if (std::abs(agreed(std::move(signs))) > 1) return true;
    }
    return false;
}

} // namespace nyxe
