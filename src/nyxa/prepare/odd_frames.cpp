#include "nyxa/prepare/odd_frames.h"

#include <algorithm>
#include <limits>
#include <span>

#include "base/median.h"
#include "base/parallel.h"
#include "nyxa/prepare/odd_parts.h"
#include "nyxa/prepare/sight.h"
#include "raw/block_means.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// What a frame of so many has to have. Where noise hides what they show, nothing can be told, and of two, nobody knows
// which one is odd.
float needed_likeness(std::vector<float> best) {
    constexpr float kSure = 0.4f, kShare = 0.45f;
    const float usual = median(best);
    return best.size() > 2 && usual > kSure ? kShare * usual : 0;
}

// One or two frames that a flash lights may be half of a burst. Then all differ from the others, and the brighter ones
// are lit. In a larger burst something else makes them differ, and all stay.
void leave_out_brighter(const std::vector<Sight>& sights, std::vector<bool>& odd) {
    constexpr std::size_t kLargest = 4;
    std::vector<double> lights;
    for (const Sight& sight : sights) lights.push_back(cv::mean(sight.light)[0]);
    std::vector<double> sorted = lights;
    std::ranges::sort(sorted);
    for (std::size_t i = 0; i < odd.size(); ++i)
        odd[i] = odd.size() <= kLargest && lights[i] > sorted[sorted.size() / 2 - 1];
}

// A flash that begins in one frame may light all of the next ones, which are white soon: those without it are merged.
void leave_out_lit(const std::vector<Sight>& sights, std::vector<bool>& odd) {
    constexpr float kLit = 2, kDark = 0.004f; // times the light, and of white
    std::vector<float> lights;
    for (const Sight& sight : sights) {
        std::vector<float> places = values_of(sight.light);
        lights.push_back(quantile(places, 0.75) + kDark); // where enough is to be seen
    }
    float least = std::numeric_limits<float>::max();
    for (std::size_t i = 0; i < odd.size(); ++i)
        if (!odd[i]) least = std::min(least, lights[i]);
    for (std::size_t i = 0; i < odd.size(); ++i) odd[i] = odd[i] || lights[i] > kLit * least;
}

// Of frames of one exposure.
std::vector<bool> find_odd_frames(std::span<const _tag_RAWImage> frames) {
    const std::vector<Sight> sights(frames.begin(), frames.end());
    std::vector<float> best(frames.size());
    std::vector<char> parts(frames.size()); // whether a part of it is odd
    parallel_each(static_cast<int>(frames.size()), [&](int i) {
        const auto frame = static_cast<std::size_t>(i);
        const Sight& own = sights[frame];
        std::vector<std::vector<float>> signs;
        for (const Sight& other : sights) {
            if (&other == &own) continue;
            const Match found = match(own, other);
            best[frame] = std::max(best[frame], found.likeness);
            signs.push_back(signs_of_parts(own, other, found.moved));
        }
        parts[frame] = has_odd_part(signs);
    });
    const float needed = needed_likeness(best);
    std::vector<bool> odd;
    for (std::size_t i = 0; i < frames.size(); ++i) odd.push_back(best[i] < needed || parts[i] != 0);
    if (std::ranges::find(odd, false) == odd.end())
        leave_out_brighter(sights, odd);
    else if (std::ranges::find(parts, 1) != parts.end())
        leave_out_lit(sights, odd);
    return odd;
}

} // namespace

std::vector<bool> find_odd_frames(const std::vector<_tag_RAWImage>& frames) {
    std::vector<int> starts = exposure_groups(frames);
    starts.push_back(static_cast<int>(frames.size()));
    std::vector<bool> odd;
    for (std::size_t group = 0; group + 1 < starts.size(); ++group) {
        const std::span alike(frames.begin() + starts[group], frames.begin() + starts[group + 1]);
        const std::vector<bool> found = alike.size() < 2 ? std::vector<bool>(1) : find_odd_frames(alike);
        odd.insert(odd.end(), found.begin(), found.end());
    }
    return odd;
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
    return match(Sight(darker), Sight(brightest, share)).likeness < kOther;
}

} // namespace nyxe
