#include "nyxa/deghost/windows.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/hidden_lights.h"
#include "nyxa/deghost/masks.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Where the thumbnail of an exposure that lies so many stops below another one shows at least this share of its white.
cv::Mat as_bright_as_white(const cv::Mat& thumbnail, float stops_below, float share) {
    const float least = share * std::exp2(-stops_below);
    std::uint8_t code = 0;
    while (code < 255 && light_of(code) < least) ++code;
    return thumbnail >= code;
}

// What clips in all colours and is no lamp. The panes of a window count together.
cv::Mat find_windows(const AlignedExposure& exposure) {
    constexpr int kClipped = 246;
    constexpr int kLeastShare = 100; // of the picture
    constexpr int kBar = 4;          // pixels
    const cv::Mat clipped = exposure.gray > kClipped;
    cv::Mat windows;
    cv::dilate(clipped, windows, cv::Mat::ones(kBar + 1, kBar + 1, CV_8U));
    remove_small_regions(windows, static_cast<int>(windows.total()) / kLeastShare);
    return windows & clipped;
}

// The part of the picture with all windows in it and what is beside them.
cv::Rect place_of(const cv::Mat& windows) {
    constexpr int kBeside = 8, kStep = 4; // pixels
    const cv::Rect box = cv::boundingRect(windows);
    const cv::Point first = (box.tl() - cv::Point(kBeside, kBeside)) / kStep * kStep;
    const cv::Size size = (box.size() + cv::Size(2 * kBeside + kStep, 2 * kBeside + kStep)) / kStep * kStep;
    return cv::Rect(first, size) & cv::Rect({0, 0}, windows.size());
}

// The dark places of windows with a rim. Lone pixels are noise, unless they lie beside larger places: between a bar of
// the window and someone's chin there is little room.
cv::Mat without_noise(const cv::Mat& dark) {
    constexpr int kBeside = 8, kRim = 3;
    cv::Mat large = dark.clone();
    open_mask_cross(large, 2);
    if (cv::countNonZero(large) == 0) return large;
    cv::Mat places = large.clone();
    dilate_mask_cross(places, kBeside);
    places = (places & dark) | large;
    dilate_mask_cross(places, kRim);
    return places;
}

// What `without_noise` leaves out and is no single pixel: the gap between someone and a bar. It is not uncovered.
cv::Mat narrow_places(cv::Mat left) {
    open_mask_cross(left, 1);
    dilate_mask_cross(left, 2);
    return left;
}

// Gives the places in `hidden` another light: change(own, around, x, y) tells which, from what they have and what the
// visible ones around them have; x counts the channels of a row, too. The masks are thumbnails.
template <class T, class Change>
void fill(cv::Mat image, const cv::Mat& hidden, const cv::Mat& visible, Change&& change) {
    constexpr int kArea = 2; // thumbnail pixels on each side
    const cv::Size areas = visible.size() / kArea;
    cv::Mat known, light;
    cv::resize(visible, known, areas, 0, 0, cv::INTER_AREA);
    known = known == 255;
    cv::resize(image, light, areas, 0, 0, cv::INTER_AREA);
    light.setTo(cv::Scalar::all(0), known == 0);
    light.convertTo(light, CV_32F);
    known.convertTo(known, CV_32F, 1.0 / 255);
    std::vector<cv::Mat> planes;
    cv::split(spread_light(light, known), planes);

    const EnlargedPlane<std::uint8_t> shares(hidden, image.cols, image.rows);
    std::vector<EnlargedPlane<float>> lights;
    for (const cv::Mat& plane : planes) lights.emplace_back(plane, image.cols, image.rows);
    parallel_ranges(image.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, share(static_cast<std::size_t>(image.cols)), around(share.size());
        for (int y = begin; y < end; ++y) {
            shares.row(y, scratch, share.data());
            if (std::none_of(share.begin(), share.end(), [](float value) { return value > 0; })) continue;
            for (std::size_t channel = 0; channel < lights.size(); ++channel) {
                lights[channel].row(y, scratch, around.data());
                for (std::size_t x = 0, i = channel; x < share.size(); ++x, i += lights.size()) {
                    if (share[x] <= 0) continue;
                    T& value = image.ptr<T>(y)[i];
                    const auto own = static_cast<float>(value);
                    value =
                        static_cast<T>(own + share[x] / 255 * (change(own, around[x], static_cast<int>(i), y) - own));
                }
            }
        }
    });
}

// The reference, as a darker exposure sees it.
class DimmedReference {
public:
    DimmedReference(const cv::Mat& samples, int depth, float stops_below)
        : samples_(view_of<const std::uint16_t>(samples)),
          clipped_(kClippedLight * static_cast<float>(white_level(depth))), share_(std::exp2(-stops_below)) {}

    // What it knows of a sample: all, such as of a window's bars, nothing where it clips in all colours, and then
    // `around` is likely. In between `own` stays.
    float choose(int x, int y, float own, float around) const {
        const std::uint16_t *upper = samples_.row(y & ~1) + (x & ~1), *lower = samples_.row(y | 1) + (x & ~1);
        const auto [least, most] = std::minmax({upper[0], upper[1], lower[0], lower[1]});
        if (static_cast<float>(least) >= clipped_) return std::max(own, around);
        return static_cast<float>(most) >= clipped_ ? own : share_ * static_cast<float>(samples_.row(y)[x]);
    }

private:
    View<const std::uint16_t> samples_;
    float clipped_, share_;
};

void fill_frame(cv::Mat frame, const cv::Mat& hidden, const cv::Mat& visible, const DimmedReference& reference) {
    for (const int first : {0, 1}) { // the two colours of every second row, so that each colour stays with its own
        const cv::Mat rows(frame.rows / 2, frame.cols / 2, CV_16UC2, frame.ptr(first), 2 * frame.step);
        fill<std::uint16_t>(rows, hidden, visible, [&](float own, float around, int x, int y) {
            return reference.choose(x, 2 * y + first, own, around);
        });
    }
}

} // namespace

void uncover_windows(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures,
                     const _tag_RAWImage& reference, cv::Mat& ghosts) {
    const cv::Mat windows = find_windows(exposures.back()) & as_bright_as_white(exposures.back().dimmest, 0, 0.95f);
    if (cv::countNonZero(windows) == 0) return;
    const cv::Rect place = place_of(windows);
    const cv::Rect in_frame(kThumbnailScale * place.tl(), kThumbnailScale * place.br());
    cv::Mat still_hidden = cv::Mat::zeros(place.size(), CV_8UC1);
    for (std::size_t i = 0; i < darker.size(); ++i) {
        // A face can be as bright as white in one colour, but the window clips in all of them.
        const float stops_below = exposures.back().ev - exposures[i].ev;
        const cv::Mat dark = (windows & ~as_bright_as_white(exposures[i].dimmest, stops_below, 0.8f))(place);
        const cv::Mat hidden = without_noise(dark);
        cv::bitwise_or(still_hidden, narrow_places(dark & ~hidden), still_hidden);
        if (cv::countNonZero(hidden) == 0) continue;
        const cv::Mat visible = windows(place) & ~hidden;
        if (cv::countNonZero(visible) == 0) return;
        cv::Mat shares;
        cv::blur(hidden, shares, {3, 3});
        fill_frame(darker[i](in_frame), shares, visible, {as_mat(reference)(in_frame), reference.depth, stops_below});
        cv::blur(hidden & windows(place), shares, {3, 3});
        for (const cv::Mat& thumbnail : {exposures[i].gray, exposures[i].brightest})
            fill<std::uint8_t>(thumbnail(place), shares, visible,
                               [](float own, float around, int, int) { return std::max(own, around); });
    }
    constexpr int kBars = 7; // pixels; whoever stands before a window is wider
    cv::Mat whole;
    cv::morphologyEx(windows, whole, cv::MORPH_CLOSE, cv::Mat::ones(kBars, kBars, CV_8U));
    ghosts.setTo(0, whole);
    ghosts(place).setTo(255, still_hidden);
}

} // namespace nyxe
