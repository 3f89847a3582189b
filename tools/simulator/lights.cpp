#include "simulator/lights.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"

namespace nyxe::sim {
namespace {

constexpr float kClipped = 1.3f; // of white: surely clipped, also at the lights' edges

// The colours of a Bayer frame at half its size, one pixel for each cell: R, G, B as CV_32FC1.
template <class Read> std::array<cv::Mat, 3> cells(int width, int height, int bayer, Read&& read) {
    constexpr int kRgb[3] = {0, 1, 2};
    const std::array<int, 4> colours = bayer_spread(kRgb, bayer);
    std::array<cv::Mat, 3> planes;
    for (cv::Mat& plane : planes) plane = cv::Mat::zeros(height / 2, width / 2, CV_32FC1);
    for (int y = 0; y < height / 2 * 2; ++y)
        for (int x = 0; x < width / 2 * 2; ++x) {
            const auto colour = static_cast<std::size_t>(colours[static_cast<std::size_t>(y % 2 * 2 + x % 2)]);
            planes[colour].at<float>(y / 2, x / 2) += read(x, y) * (colour == 1 ? 0.5f : 1);
        }
    return planes;
}

double percentile(std::vector<float>& values, double share) {
    if (values.empty()) return 0;
    const auto at = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size() - 1));
    std::nth_element(values.begin(), at, values.end());
    return *at;
}

// How bright the picture shows what is how bright in truth: the median in steps of half a stop, up to white.
class Tone {
public:
    Tone(const cv::Mat& picture, const cv::Mat& truth, const cv::Mat& inside) {
        std::array<std::vector<float>, kSteps> shown;
        for (int y = 0; y < truth.rows; ++y)
            for (int x = 0; x < truth.cols; ++x)
                if (inside.at<std::uint8_t>(y, x) != 0 && truth.at<float>(y, x) < 1)
                    shown[step_of(truth.at<float>(y, x))].push_back(picture.at<float>(y, x));
        float level = 0;
        for (std::size_t i = 0; i < kSteps; ++i) {
            if (shown[i].size() >= kFew) level = static_cast<float>(percentile(shown[i], 0.5));
            levels_[i] = level;
        }
    }

    float at(float truth) const { return levels_[step_of(truth)]; }

private:
    static constexpr std::size_t kSteps = 16, kFew = 100; // fewer cells tell nothing: the step before does

    static std::size_t step_of(float truth) {
        const float above = static_cast<float>(kSteps) + 2 * std::log2(std::max(truth, 1e-6f));
        return static_cast<std::size_t>(std::clamp(above, 0.0f, static_cast<float>(kSteps - 1)));
    }

    std::array<float, kSteps> levels_ = {};
};

// Lights where there are none. A wall that the tone lifts near white is none.
cv::Mat ghosts_in(const cv::Mat& picture, const cv::Mat& truth, const Tone& tone, const cv::Mat& inside) {
    constexpr float kDim = 0.35f, kWhite = 0.85f, kAbove = 1.5f;
    cv::Mat glow, ghosts(truth.size(), CV_8UC1);
    cv::dilate(truth, glow, cv::Mat::ones(13, 13, CV_8U));
    for (int y = 0; y < truth.rows; ++y)
        for (int x = 0; x < truth.cols; ++x) {
            const float around = glow.at<float>(y, x);
            const float least = std::max(kWhite, kAbove * tone.at(around));
            ghosts.at<std::uint8_t>(y, x) = around < kDim && picture.at<float>(y, x) > least ? 255 : 0;
        }
    return ghosts & inside;
}

cv::Point middle_of_largest(const cv::Mat& mask) {
    cv::Mat labels, stats, centres;
    const int count = cv::connectedComponentsWithStats(mask, labels, stats, centres);
    int largest = 0;
    for (int i = 1; i < count; ++i)
        if (largest == 0 || stats.at<int>(i, cv::CC_STAT_AREA) > stats.at<int>(largest, cv::CC_STAT_AREA)) largest = i;
    if (largest == 0) return {};
    return {2 * static_cast<int>(centres.at<double>(largest, 0)), 2 * static_cast<int>(centres.at<double>(largest, 1))};
}

constexpr float kDark = 0.01f; // of white

// Errors of R and B against G, in stops, over areas of 16 x 16 cells that are neither dark nor near white. `lift` gets
// how many stops the median area is brighter than in truth.
double hue_error(const std::array<cv::Mat, 3>& picture, const std::array<cv::Mat, 3>& truth, double& lift) {
    constexpr float kBright = 0.5f;
    const cv::Size areas(truth[1].cols / 16, truth[1].rows / 16);
    std::array<cv::Mat, 3> out, real;
    cv::Mat brightest, most;
    cv::max(truth[0], truth[1], brightest);
    cv::max(brightest, truth[2], brightest);
    cv::dilate(brightest, brightest, cv::Mat::ones(17, 17, CV_8U));
    cv::resize(brightest, most, areas, 0, 0, cv::INTER_NEAREST);
    for (std::size_t i = 0; i < 3; ++i) {
        cv::resize(picture[i], out[i], areas, 0, 0, cv::INTER_AREA);
        cv::resize(truth[i], real[i], areas, 0, 0, cv::INTER_AREA);
    }
    std::vector<float> errors, lifts;
    for (int y = 0; y < areas.height; ++y)
        for (int x = 0; x < areas.width; ++x) {
            if (most.at<float>(y, x) > kBright) continue;
            if (real[1].at<float>(y, x) > kDark)
                lifts.push_back(std::log2(std::max(out[1].at<float>(y, x), 1e-5f) / real[1].at<float>(y, x)));
            for (const std::size_t i : {std::size_t{0}, std::size_t{2}}) {
                if (std::min(real[i].at<float>(y, x), real[1].at<float>(y, x)) < kDark) continue;
                const float seen = std::max(out[i].at<float>(y, x), 1e-5f) / std::max(out[1].at<float>(y, x), 1e-5f);
                errors.push_back(std::abs(std::log2(seen * real[1].at<float>(y, x) / real[i].at<float>(y, x))));
            }
        }
    lift = percentile(lifts, 0.5);
    return percentile(errors, 0.9);
}

// What differs between neighbours after the truth is divided out is noise: brightness changes slowly.
double noise_beside_lights(const cv::Mat& picture, const cv::Mat& truth, const cv::Mat& inside) {
    constexpr float kBright = 0.6f, kDim = 0.25f;
    const cv::Mat bright = truth > kBright;
    cv::Mat near, far;
    cv::dilate(bright, near, cv::Mat::ones(3, 3, CV_8U)); // cells of two samples
    cv::dilate(bright, far, cv::Mat::ones(7, 7, CV_8U));
    double sum = 0, count = 0;
    for (int y = 0; y < truth.rows; ++y)
        for (int x = 1; x < truth.cols; ++x) {
            const auto beside = [&](int column) {
                const float light = truth.at<float>(y, column);
                return inside.at<std::uint8_t>(y, column) && far.at<std::uint8_t>(y, column) &&
                       !near.at<std::uint8_t>(y, column) && light > kDark && light < kDim;
            };
            if (!beside(x - 1) || !beside(x)) continue;
            const auto ratio = [&](int column) { return picture.at<float>(y, column) / truth.at<float>(y, column); };
            const float mean = (ratio(x - 1) + ratio(x)) / 2, change = ratio(x) - ratio(x - 1);
            if (mean <= 0) continue;
            sum += std::min(1.0f, change * change / (mean * mean)) / 2;
            ++count;
        }
    return count > 0 ? std::sqrt(sum / count) : 0;
}

// Whether a green sample is clearly brighter or darker than all four of the other kind around it.
bool stands_out(const Picture& picture, const cv::Point& green) {
    constexpr float kSeen = 0.12f;
    const auto at = [&](int right, int down) { return picture.at(green.x + right, green.y + down); };
    const auto [least, most] = std::minmax({at(-1, -1), at(1, -1), at(-1, 1), at(1, 1)});
    return at(0, 0) < (1 - kSeen) * least || most < (1 - kSeen) * at(0, 0);
}

// Brightness changes slowly within a cell, whatever the tone: a green that stands out where both are alike in truth is
// a dot. Beside an edge, which is never quite sharp, it differs from some of its neighbours only.
double dotted(const Picture& picture, const cv::Mat& truth, int bayer, const cv::Mat& inside) {
    constexpr float kBright = 0.7f, kEven = 0.05f;
    const int first = bayer == ZBP_RGGB || bayer == ZBP_BGGR ? 1 : 0; // the column of the upper green
    int bright = 0, dots = 0;
    for (int y = 0; y < inside.rows; ++y)
        for (int x = 0; x < inside.cols; ++x) {
            const cv::Point upper(2 * x + first, 2 * y), lower(2 * x + 1 - first, 2 * y + 1);
            const float real = truth.at<float>(upper), other = truth.at<float>(lower);
            if (inside.at<std::uint8_t>(y, x) == 0 || real < kBright || std::abs(real - other) > kEven * real) continue;
            ++bright;
            dots += stands_out(picture, upper) || stands_out(picture, lower);
        }
    return static_cast<double>(dots) / std::max(bright, 1);
}

} // namespace

LightScore score_lights(const Picture& picture, const SimulatedCapture& capture, int reference,
                        const __tag_rect* area) {
    const int width = capture.width, height = capture.height;
    const cv::Mat light = capture.truth(reference);
    const float white = static_cast<float>((1 << capture.depth) - 1) - picture.black.levels[0];
    const auto truth = cells(width, height, capture.bayer, [&](int x, int y) { return light.at<float>(y, x); });
    const auto out = cells(width, height, capture.bayer, [&](int x, int y) { return picture.at(x, y) / white; });

    cv::Mat inside = cv::Mat::zeros(truth[1].size(), CV_8UC1);
    const __tag_rect rect = area ? *area : __tag_rect{0, 0, width, height};
    inside(cv::Rect(cv::Point(rect.left / 2 + 4, rect.top / 2 + 4), cv::Point(rect.right / 2 - 4, rect.bottom / 2 - 4)))
        .setTo(255);

    // Their outermost cells are mixtures.
    cv::Mat lights = truth[1] > kClipped;
    cv::erode(lights, lights, cv::Mat::ones(5, 5, CV_8U), {-1, -1}, 1, cv::BORDER_REPLICATE);
    lights &= inside;
    cv::Mat smooth;
    cv::blur(out[1], smooth, {3, 3});
    const cv::Mat dull = lights & (smooth < 0.33f);
    const Tone tone(smooth, truth[1], inside);
    const cv::Mat ghosts = ghosts_in(smooth, truth[1], tone, inside);

    float least_exposure = 0;
    for (const tools::CapturedFrame& frame : capture.frames) least_exposure = std::min(least_exposure, frame.ev);
    const float always_clipped = 1.1f * std::exp2(-least_exposure);
    std::vector<float> levels, whites;
    for (int y = 0; y < lights.rows; ++y)
        for (int x = 0; x < lights.cols; ++x) {
            if (lights.at<std::uint8_t>(y, x) == 0) continue;
            levels.push_back(smooth.at<float>(y, x));
            if (truth[1].at<float>(y, x) > always_clipped) whites.push_back(smooth.at<float>(y, x));
        }
    LightScore result;
    const double total = std::max<double>(static_cast<double>(levels.size()), 1);
    if (!levels.empty()) result.darkest = percentile(levels, 0.02);
    result.least = std::min(1.0, result.darkest / std::max(tone.at(1), 1e-3f));
    if (!whites.empty()) result.white = percentile(whites, 0.5);
    result.dull = cv::countNonZero(dull) / total;
    result.ghosts = cv::countNonZero(ghosts) / std::max<double>(cv::countNonZero(inside), 1);
    result.worst = middle_of_largest(dull | ghosts);
    result.hue = hue_error(out, truth, result.lift);
    result.dotted = dotted(picture, light, capture.bayer, inside);
    result.rims = noise_beside_lights(out[1], truth[1], inside);
    return result;
}

} // namespace nyxe::sim
