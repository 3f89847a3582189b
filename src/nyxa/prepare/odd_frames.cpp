#include "nyxa/prepare/odd_frames.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <span>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/median.h"
#include "base/parallel.h"
#include "raw/block_means.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// In logarithms, after `share` of the light alone.
cv::Mat light_of(const _tag_RAWImage& frame, float share) {
    constexpr int kRowStep = 4;     // rows have noise of their own: it takes many of them
    constexpr float kDark = 0.002f; // of white: less light says little
    const BlockMeans blocks(frame, kRowStep);
    cv::Mat light(blocks.rows, blocks.cols, CV_32FC1);
    for (int i = 0; i < static_cast<int>(light.total()); ++i)
        light.at<float>(i / light.cols, i % light.cols) = share * blocks.light(static_cast<std::size_t>(i));
    const float dark = kDark * static_cast<float>(white_level(frame.depth));
    cv::log(cv::max(light, 0) + dark, light);
    return light;
}

std::vector<float> values_of(const cv::Mat& image) { return {image.begin<float>(), image.end<float>()}; }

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

struct Sight {
    explicit Sight(const _tag_RAWImage& frame, float share = 1)
        : light(light_of(frame, share)), outline(outline_of(light)) {
        std::vector<float> lights = values_of(light);
        contrast = spread(lights);
    }

    cv::Mat light;
    cv::Mat outline;
    float contrast;
};

// 1 when the frames show the same, 0 when they have nothing in common. Whoever passes before the scene changes its
// outlines, but not the light of most places; another view may have light like it, but not its outlines. Hands move a
// frame by no more than an eighth of its width.
float likeness(const Sight& own, const Sight& other) {
    const cv::Size size = own.light.size(), margin(size.width / 8, std::min(size.height, size.width) / 8);
    const cv::Rect middle({margin.width, margin.height}, size - margin * 2);
    cv::Mat found;
    cv::matchTemplate(other.outline, own.outline(middle), found, cv::TM_CCOEFF_NORMED);
    double outlines = 0;
    cv::minMaxLoc(found, nullptr, &outlines);
    float least = std::numeric_limits<float>::max();
    std::vector<float> apart(static_cast<std::size_t>(middle.area()));
    for (int y = 0; y < found.rows; ++y)
        for (int x = 0; x < found.cols; ++x) {
            auto next = apart.begin();
            for (int row = 0; row < middle.height; ++row) {
                const float* lights = own.light.ptr<float>(middle.y + row, middle.x);
                next = std::transform(lights, lights + middle.width, other.light.ptr<float>(y + row, x), next,
                                      std::minus());
            }
            least = std::min(least, spread(apart));
        }
    const float all = std::hypot(own.contrast, other.contrast);
    const float light = all > 0 ? std::max(1 - least / all, 0.0f) : 0;
    // A frame that is mostly white has no outlines, and these would be found anywhere.
    return cv::countNonZero(own.outline(middle)) > 0 ? (static_cast<float>(outlines) + light) / 2 : light;
}

// Of each frame with the one that is most like it.
std::vector<float> best_likeness(std::span<const _tag_RAWImage> frames) {
    const std::vector<Sight> sights(frames.begin(), frames.end());
    std::vector<float> best(frames.size());
    parallel_each(static_cast<int>(frames.size()), [&](int i) {
        const Sight& own = sights[static_cast<std::size_t>(i)];
        for (const Sight& other : sights)
            if (&other != &own)
                best[static_cast<std::size_t>(i)] = std::max(best[static_cast<std::size_t>(i)], likeness(own, other));
    });
    return best;
}

// What a frame of so many has to have. Where noise hides what they show, nothing can be told.
float needed_likeness(std::vector<float> best) {
    constexpr float kSure = 0.4f, kShare = 0.45f;
    const float usual = median(best);
    return usual > kSure ? kShare * usual : 0;
}

} // namespace

void leave_out_odd_frames(std::vector<_tag_RAWImage>& frames) {
    constexpr std::size_t kFewest = 3; // of two, nobody knows which one is odd
    std::vector<int> starts = exposure_groups(frames);
    starts.push_back(static_cast<int>(frames.size()));
    std::vector<_tag_RAWImage> kept;
    for (std::size_t group = 0; group + 1 < starts.size(); ++group) {
        const std::span alike(frames.begin() + starts[group], frames.begin() + starts[group + 1]);
        const std::vector<float> best =
            alike.size() < kFewest ? std::vector<float>(alike.size()) : best_likeness(alike);
        const float needed = needed_likeness(best);
        for (std::size_t i = 0; i < alike.size(); ++i)
            if (best[i] >= needed) kept.push_back(alike[i]);
    }
    if (kept.size() == frames.size()) return;
    PRAX_qv::notice("%d frames show something else than the others, and are left out",
                    static_cast<int>(frames.size() - kept.size()));
    frames = std::move(kept);
}

bool has_other_lights(const _tag_RAWImage& darker, const _tag_RAWImage& brightest) {
    constexpr float kWhite = 0.9f, kDark = 0.45f; // of white, and of what white is in the darker exposure
    constexpr float kBlack = 0.01f;               // of white: less may be an error of the black level
    constexpr int kFew = 2;                       // blocks, which lie on an edge
    constexpr float kMoved = 0.25f;               // share that somebody may hide
    constexpr float kOther = 0.45f;               // likeness; where only lamps move, all else is alike
    const auto white = static_cast<float>(white_level(darker.depth));
    const float share = share_of_light(darker, brightest), dark = kDark * share * white;
    if (!(dark > kBlack * white)) return false;
    const BlockMeans lights(brightest), found(darker);
    const int right = lights.cols / 8, down = lights.rows / 8; // hands move a frame by no more
    for (int dy = -down; dy <= down; ++dy)
        for (int dx = -right; dx <= right; ++dx) {
            int all = 0, missing = 0;
            for (int y = std::max(-dy, 0); y < lights.rows - std::max(dy, 0); ++y)
                for (int x = std::max(-dx, 0); x < lights.cols - std::max(dx, 0); ++x) {
                    if (lights.light(static_cast<std::size_t>(y * lights.cols + x)) < kWhite * white) continue;
                    ++all;
                    missing += found.light(static_cast<std::size_t>((y + dy) * found.cols + x + dx)) < dark;
                }
            if (static_cast<float>(missing) <= kFew + kMoved * static_cast<float>(all)) return false;
        }
    return likeness(Sight(darker), Sight(brightest, share)) < kOther;
}

} // namespace nyxe
