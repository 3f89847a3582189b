#include "registration/shift_search.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/median.h"

namespace nyxe::registration {

namespace {

constexpr double kDetail = 5; // pixels: what is wider says little about the place
constexpr float kNoise = 3;   // times the median strength of a frequency
constexpr double kClear = 6;  // times the typical score: noise has no such score anywhere
constexpr double kBeyond = 9; // likewise, on a slope: that of a picture that sways is uneven
constexpr double kSure = 8;   // likewise: where hardly anything stands out, lamps may
constexpr std::size_t kMostShifts = 6;
constexpr int kApart = 1; // pixels around a place that are the same one
const cv::Point kRight(1, 0), kDown(0, 1);

// Where between -0.5 and 0.5 a parabola through three values has its top, when the middle one is the largest.
double top_of(double before, double middle, double after) {
    const double bend = before - 2 * middle + after;
    return bend < 0 ? 0.5 * (before - after) / bend : 0;
}

// How well the frame matches at each shift. Those to the left and up stand at the far end.
class Scores {
public:
    explicit Scores(cv::Mat_<float> scores) : scores_(std::move(scores)), left_(scores_.clone()) {}

    // The best score comes first.
    std::vector<cv::Point2d> shifts_that_stand_out() {
        std::vector<cv::Point2d> shifts;
        while (shifts.size() < kMostShifts) {
            double best;
            cv::Point at;
            cv::minMaxLoc(left_, nullptr, &best, nullptr, &at);
            if (!(best > kClear)) break;
            if (is_top(at))
                shifts.push_back(top(at));
            else if (best - beyond(at, shifts) > kBeyond)
                shifts.push_back(shift(at));
            for (int y = -kApart; y <= kApart; ++y)
                for (int x = -kApart; x <= kApart; ++x) left_(around(at + cv::Point(x, y))) = 0;
        }
        return shifts;
    }

private:
    cv::Point around(cv::Point at) const {
        return {(at.x + 2 * scores_.cols) % scores_.cols, (at.y + 2 * scores_.rows) % scores_.rows};
    }
    float score(cv::Point at) const { return scores_(around(at)); }
    cv::Point2d shift(cv::Point at) const {
        return {static_cast<double>(at.x - (at.x > scores_.cols / 2 ? scores_.cols : 0)),
                static_cast<double>(at.y - (at.y > scores_.rows / 2 ? scores_.rows : 0))};
    }
    bool is_top(cv::Point at) const {
        const float beside = std::max({score(at - kRight), score(at + kRight), score(at - kDown), score(at + kDown)});
        return beside <= score(at);
    }
    cv::Point2d top(cv::Point at) const {
        return shift(at) + cv::Point2d(top_of(score(at - kRight), score(at), score(at + kRight)),
                                       top_of(score(at - kDown), score(at), score(at + kDown)));
    }

    // A place on the slope of a better one scores no more than the one opposite, unless something else lies there.
    double beyond(cv::Point at, const std::vector<cv::Point2d>& better) const {
        const cv::Point2d here = shift(at);
        const auto nearest = std::min_element(better.begin(), better.end(), [&](cv::Point2d a, cv::Point2d b) {
            return cv::norm(a - here) < cv::norm(b - here);
        });
        if (nearest == better.end()) return score(at);
        const cv::Point2d opposite = 2 * *nearest - here;
        const cv::Point corner(cvFloor(opposite.x), cvFloor(opposite.y));
        const cv::Point2d part = opposite - cv::Point2d(corner);
        return (1 - part.y) * ((1 - part.x) * score(corner) + part.x * score(corner + kRight)) +
               part.y * ((1 - part.x) * score(corner + kDown) + part.x * score(corner + kRight + kDown));
    }

    cv::Mat_<float> scores_, left_; // and what is left to look at
};

// Leaves only what is as clear as the lamps of a scene that is dark otherwise.
void keep_clearest(cv::Mat& details) {
    constexpr double kClearest = 0.2; // of the largest
    constexpr double kNoNoise = 8;    // deviations
    const cv::Mat size = cv::abs(details);
    double largest;
    cv::minMaxLoc(size, nullptr, &largest);
    details.setTo(0, size < std::max(kClearest * largest, kNoNoise));
}

// The median of an image, roughly: every few pixels tell it.
float usual(const cv::Mat_<float>& image) {
    constexpr int kStep = 7;
    std::vector<float> values;
    for (int y = 0; y < image.rows; ++y)
        for (int x = y % kStep; x < image.cols; x += kStep) values.push_back(image(y, x));
    return median(values);
}

} // namespace

// What stands out from its surroundings. Each part of the picture counts by its size: else a lamp that someone carries
// by would outshine all that stands.
cv::Mat ShiftSearch::details(const cv::Mat& picture, Details which) const {
    cv::Mat image;
    cv::remap(picture, image, from_x_, from_y_, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    const auto around = [](const cv::Mat& values) {
        cv::Mat mean;
        cv::GaussianBlur(values, mean, {}, kDetail, kDetail, cv::BORDER_REPLICATE);
        return mean;
    };
    image -= around(image);
    if (which == Details::kClearest) keep_clearest(image);
    cv::Mat strength = around(image.mul(image));
    cv::sqrt(strength + std::max(usual(strength), 1e-6f), strength);
    return image / strength;
}

cv::Mat ShiftSearch::spectrum(const cv::Mat& details, double roll) const {
    cv::Mat result = details;
    if (roll != 0) {
        const cv::Mat back = cv::getRotationMatrix2D(plane_.to_pixels(cv::Point2d()), -roll * 180 / CV_PI, 1);
        cv::warpAffine(details, result, back, details.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    }
    cv::dft(result.mul(window_), result, cv::DFT_COMPLEX_OUTPUT);
    return result;
}

ShiftSearch::ShiftSearch(const NoisePyramid& reference)
    : full_(reference[0].size()), plane_(overview(reference).size()), from_x_(overview(reference).size(), CV_32FC1),
      from_y_(from_x_.size(), CV_32FC1), reference_(overview(reference)) {
    for (int y = 0; y < from_x_.rows; ++y)
        for (int x = 0; x < from_x_.cols; ++x) {
            const cv::Point2d on_sphere = plane_.from_pixels(cv::Point2d(x, y)) / kFocalLength;
            const double further = 1 / (1 - 0.25 * on_sphere.dot(on_sphere));
            const cv::Point2d seen = plane_.to_pixels(on_sphere * (kFocalLength * further));
            from_x_.at<float>(y, x) = static_cast<float>(seen.x);
            from_y_.at<float>(y, x) = static_cast<float>(seen.y);
        }
    cv::createHanningWindow(window_, from_x_.size(), CV_32FC1);
    cv::sqrt(window_, window_);
    spectrum_ = spectrum(details(reference_), 0);
}

ShiftSearch::Match ShiftSearch::match(const cv::Mat& details, double roll) const {
    return compare(spectrum(details, roll), spectrum_, roll);
}

ShiftSearch::Match ShiftSearch::compare(const cv::Mat& frame, const cv::Mat& reference, double roll) {
    cv::Mat_<cv::Vec2f> products;
    cv::mulSpectrums(frame, reference, products, 0, true);
    // Every frequency counts alike, or one long edge would outvote all that tells where along it the picture lies. Only
    // those that are lost in noise count less.
    cv::Mat_<float> strengths(products.size());
    const std::span values(products[0], products.total());
    std::ranges::transform(values, strengths[0],
                           [](const cv::Vec2f& value) { return std::sqrt(value[0] * value[0] + value[1] * value[1]); });
    const float noise = std::max(kNoise * usual(strengths), 1e-6f);
    std::ranges::transform(values, std::span(strengths[0], values.size()), values.begin(),
                           [&](const cv::Vec2f& value, float strength) { return value * (1 / (strength + noise)); });
    cv::Mat_<float> scores;
    cv::idft(products, scores, cv::DFT_REAL_OUTPUT);
    scores *= std::sqrt(static_cast<double>(scores.total())) / std::max(cv::norm(scores), 1e-6);
    double highest;
    cv::minMaxLoc(scores, nullptr, &highest);
    return {roll, highest, scores};
}

// A picture that is turned matches in pieces, at a different shift each: none of them stands out much.
ShiftSearch::Match ShiftSearch::best_match(const cv::Mat& details) const {
    constexpr double kUpright = 20; // times the typical score
    constexpr double kStep = 0.03;  // radians: half as far from the right roll, a picture still matches well
    constexpr double kChance = 1;   // the most that noise adds to one of several scores
    constexpr int kMostSteps = 3;
    Match best = match(details, 0);
    if (best.highest >= kUpright) return best;
    const Match left = match(details, -kStep), right = match(details, kStep);
    const Match& first = left.highest > right.highest ? left : right;
    if (first.highest <= best.highest + kChance) return best;
    best = first;
    for (int step = 2; step <= kMostSteps; ++step) {
        const Match next = match(details, first.roll * step);
        if (next.highest <= best.highest) break;
        best = next;
    }
    return best;
}

Ways ShiftSearch::find(const NoisePyramid& frame) const {
    const cv::Mat& picture = overview(frame);
    Match match = best_match(details(picture));
    if (match.highest < kSure) {
        const auto clearest = [&](const cv::Mat& image) { return spectrum(details(image, Details::kClearest), 0); };
        Match lights = compare(clearest(picture), clearest(reference_), 0);
        if (lights.highest > match.highest) match = std::move(lights);
    }
    std::vector<Homography> maps; // on the overview
    const double c = std::cos(match.roll), s = std::sin(match.roll);
    for (const cv::Point2d& shift : Scores(match.scores).shifts_that_stand_out()) {
        const cv::Point2d turned(c * shift.x - s * shift.y, s * shift.x + c * shift.y);
        maps.push_back(plane_.to_pixels(turned_camera(turned / plane_.unit(), match.roll)));
    }
    Ways ways = compare_ways(reference_, picture, maps);
    for (Way& way : ways) way.map = full_.to_pixels(plane_.from_pixels(way.map));
    return ways;
}

} // namespace nyxe::registration
