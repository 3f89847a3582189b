// Two exposures of the luminance, as it is and brightened, are fused in a Laplacian pyramid; a global curve stretches
// the result; and the ratio of new to old luminance becomes a gain for the Bayer samples. Luminance has 12 bits and
// half the frame's resolution.
#include "lumfa/tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/convert.h"
#include "base/display_curve.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "lumfa/report.h"
#include "raw/pair_fusion.h"

namespace nyxe::lumfa {

namespace {

constexpr int kSmallestSide = 321;
constexpr int kFull = 4095;                         // 12-bit luminance
constexpr int kOne = 4096;                          // gains and weights in 1/4096
constexpr double kTargetMean = 0.18946457081379978; // 2.4 stops below white
constexpr double kContrast = 0.2;

using Curve = std::array<std::int16_t, kFull + 1>;

template <class Function> Curve make_curve(Function&& function) {
    Curve curve{};
    for (int i = 0; i <= kFull; ++i)
        curve[static_cast<std::size_t>(i)] =
            truncate<std::int16_t>(function(static_cast<double>(i) / kFull) * kFull + 0.5);
    return curve;
}

// Built on first use and shared by later runs; initialisation of a local static is thread-safe.
const Curve& to_display() {
    static const Curve curve = make_curve(display_curve);
    return curve;
}

const Curve& to_linear() {
    static const Curve curve = make_curve([](double x) {
        return x < 0.08124794403514046 ? 0.22154406753006375 * x
                                       : std::pow((x + 0.099) * 0.9099181073703367, 2.2222222222222223);
    });
    return curve;
}

// Clamping lets callers pass brightened values beyond 4095, which then count as white.
std::int16_t look_up(const Curve& curve, int value) {
    return curve[static_cast<std::size_t>(std::clamp(value, 0, kFull))];
}

cv::Mat luminance_of(View<const std::int16_t> frame) {
    cv::Mat luminance(frame.height() / 2, frame.width() / 2, CV_16SC1);
    fill<std::int16_t>(luminance, [&](int x, int y) {
        const std::int16_t* upper = frame.row(2 * y) + 2 * x;
        const std::int16_t* lower = frame.row(2 * y + 1) + 2 * x;
        // Averages a whole Bayer cell and scales 14 bits to 12: 8192 becomes 2047. Noise below
        // black ends at 0.
        const int mean = (upper[0] + upper[1] + lower[0] + lower[1]) >> 2;
        return std::clamp(mean * kFull / 16383, 0, kFull);
    });
    return luminance;
}

double brightening(const cv::Mat& luminance) {
    // The added 1 keeps an all-black picture from dividing by zero; it gets the full 7.5. A mean
    // of 0.05 gives about 3.79, and from about 0.095 up the factor stays at 2.
    const double mean = (1 + cv::sum(luminance)[0]) / static_cast<double>(luminance.total()) / kFull;
    return std::clamp(kTargetMean / mean, 2.0, 7.5);
}

cv::Mat enlarged(const cv::Mat& image, cv::Size size) {
    cv::Mat larger;
    cv::pyrUp(image, larger, size, cv::BORDER_REFLECT_101);
    return larger;
}

// A gentle S between the darkest and the brightest values that matter.
cv::Mat stretch(const cv::Mat& image) {
    const long total = static_cast<long>(image.total());
    double smallest = 0;
    double largest = 0;
    cv::minMaxLoc(image, &smallest, &largest);
    // The range takes in 0, so values below it, should the fusion produce them, get bins as well.
    const int low = std::min(static_cast<int>(smallest), 0);
    const int high = std::max(static_cast<int>(largest), 0);
    if (low == high) return cv::Mat::zeros(image.size(), CV_16SC1);
    std::vector<long> below(static_cast<std::size_t>(high - low + 1));
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x) ++below[static_cast<std::size_t>(image.at<std::int16_t>(y, x) - low)];
    // From here below[i] counts the pixels up to value low + i.
    for (std::size_t i = 1; i < below.size(); ++i) below[i] += below[i - 1];
    // The first value whose running count exceeds the limit.
    const auto percentile = [&](long limit) {
        return static_cast<int>(std::upper_bound(below.begin(), below.end(), limit) - below.begin()) + low;
    };
    // With 60 at five percent and 40 at two percent, black is 44; it never exceeds 64. White is at
    // least 4031, so the divisor below is at least 3968.
    const int black = std::min(std::max(percentile(total / 20) - 16, percentile(total / 50)), 64);
    const int white = std::max(percentile(total - total / 1000), 4031);
    cv::Mat stretched(image.size(), CV_16SC1);
    fill<std::int16_t>(stretched, [&](int x, int y) {
        const double v = (image.at<std::int16_t>(y, x) - black) / static_cast<double>(white - black + 1);
        // Keeps 0, 0.5 and 1 in place, and moves 0.25 to 0.2 and 0.75 to 0.8.
        const double s =
            v < 0.5 ? v - kContrast * (0.25 - std::abs(v - 0.25)) : v + kContrast * (0.25 - std::abs(v - 0.75));
        return static_cast<int>(std::clamp(s, 0.0, 1.0) * kFull);
    });
    return stretched;
}

// The gain that turns `luminance` into what `display` shows, within limits that keep noise down and lamps whole.
cv::Mat gain_map(const cv::Mat& luminance, const cv::Mat& display, int largest) {
    cv::Mat gains(luminance.size(), CV_16SC1);
    fill<std::int16_t>(gains, [&](int x, int y) {
        // At least 1, because it divides below.
        const int before = std::max<int>(luminance.at<std::int16_t>(y, x), 1);
        const int wanted = look_up(to_linear(), display.at<std::int16_t>(y, x)) * kOne / before;
        // The lower limit rises from half for black to 1 at a luminance of 2049, so brighter
        // pixels are never darkened. The upper one is at least 2 * 4096, hence the limits can't
        // cross. A luminance of 400 wanted at 1000 gets 10240, which is 2.5.
        return std::clamp(wanted, std::min(before + 2047, kOne), largest);
    });
    return gains;
}

} // namespace

void lumfa_tone(View<std::int16_t> frame, const md& record) {
    if (std::min(frame.width(), frame.height()) < kSmallestSide) return;
    // Sides are cut to multiples of 16, and samples beyond stay untouched. Even sides also let the
    // half-size gains double exactly to the size of the image.
    const View<std::int16_t> image = frame.part(0, 0, frame.width() & ~15, frame.height() & ~15);
    StepTimes steps(record, "│ ");
    const cv::Mat luminance = luminance_of(image);
    const double brighter = brightening(luminance);
    // At most 7.5 * 4096 = 30720, which still fits the 16-bit gain map.
    const int gain = truncate<int>(brighter * kOne);
    tell_brightening(record, brighter);
    steps.end("autogain");
    cv::Mat dark(luminance.size(), CV_16SC1);
    cv::Mat bright(luminance.size(), CV_16SC1);
    cv::Mat weight(luminance.size(), CV_16SC1);
    fill<std::int16_t>(dark, [&](int x, int y) { return look_up(to_display(), luminance.at<std::int16_t>(y, x)); });
    // The gain is applied to linear luminance, before the display curve.
    fill<std::int16_t>(
        bright, [&](int x, int y) { return look_up(to_display(), gain * luminance.at<std::int16_t>(y, x) >> 12); });
    // Full weight where the brightened exposure passes 0.9 of white. Elsewhere the weight starts
    // at a dark level of 0.1 and grows slowly: 0.6 gives 246 of 4096.
    fill<std::int16_t>(weight, [&](int x, int y) {
        const double a = dark.at<std::int16_t>(y, x) / static_cast<double>(kFull);
        if (bright.at<std::int16_t>(y, x) / static_cast<double>(kFull) > 0.9) return kOne;
        return a < 0.1 ? 0 : static_cast<int>(std::lrint((a - 0.1) * 0.12 * kOne));
    });
    steps.end("exposure");
    const cv::Mat fused = fuse_pair(dark, bright, weight);
    steps.end("fusion");
    const cv::Mat shown = stretch(fused);
    steps.end("compress");
    // Gains are computed at half size and enlarged smoothly, so neighbouring colours of a cell are
    // scaled nearly alike.
    const cv::Mat gains = enlarged(gain_map(luminance, shown, gain), {image.width(), image.height()});
    parallel_rows(image.height(), image.width(), [&](int y) {
        const auto* gain_row = gains.ptr<std::int16_t>(y);
        std::int16_t* row = image.row(y);
        // A sample of 1000 with gain 10240 becomes 2500. Results may pass 16383 here;
        // Run::write_back clamps them to the white level.
        for (int x = 0; x < image.width(); ++x) row[x] = saturate<std::int16_t>(row[x] * gain_row[x] >> 12);
    });
    steps.end("scale");
}

} // namespace nyxe::lumfa
