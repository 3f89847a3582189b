/*
 * Compares what is reported of the frames with the light that they show, and corrects the records
 * where the two clearly disagree; samples are only read. Light is averaged in blocks and compared
 * by medians, so that a few places where something moved don't decide. Shutters are corrected
 * first, then black levels, and whole exposures only if the sorted frames are no bracket, since
 * each step relies on the share of light that the records give.
 */
#include "nyxa/prepare/wrong_reports.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/convert.h"
#include "base/log.h"
#include "base/median.h"
#include "raw/block_means.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// The first frame of the exposure that most frames have.
const _tag_RAWImage& most_usual(const std::vector<_tag_RAWImage>& by_exposure) {
    std::vector<int> starts = exposure_groups(by_exposure);
    // An end for the last group, so that it has a length too.
    starts.push_back(static_cast<int>(by_exposure.size()));
    int usual = 0, most = 0;
    for (std::size_t i = 0; i + 1 < starts.size(); ++i) {
        const int count = starts[i + 1] - starts[i];
        // Of groups of the same size the later one wins, which is the brighter: groups of 1, 3 and
        // 3 frames give position 4.
        if (count < most) continue;
        most = count;
        usual = starts[i];
    }
    return by_exposure[static_cast<std::size_t>(usual)];
}

// By how many stops the frame is brighter where neither is black or clipped; nothing when too little is left to tell.
std::optional<float> stops_brighter(const _tag_RAWImage& frame, const BlockMeans& blocks, const BlockMeans& usual) {
    constexpr float kBlack = 0.005f, kBright = 0.5f; // of white
    constexpr std::size_t kLeastBlocks = 16;
    const auto white = static_cast<float>(white_level(frame.depth));
    std::vector<float> stops;
    for (std::size_t i = 0; i < blocks.means.size(); ++i) {
        // Both frames must lie within the limits, which also keeps zero and negative light out of
        // the logarithm.
        const auto [least, most] = std::minmax({blocks.light(i), usual.light(i)});
        if (least > kBlack * white && most < kBright * white)
            stops.push_back(std::log2(blocks.light(i) / usual.light(i)));
    }
    return stops.size() < kLeastBlocks ? std::nullopt : std::optional(median(stops));
}

// The brightest frame as the caller names them, or the one in the middle of several: the shutter of one may be wrong.
const _tag_RAWImage& normal_frame(const std::vector<_tag_RAWImage>& frames) {
    std::vector<const _tag_RAWImage*> brightest;
    for (const _tag_RAWImage& frame : frames) {
        if (!brightest.empty() && frame.ev > brightest[0]->ev) brightest.clear();
        if (brightest.empty() || frame.ev == brightest[0]->ev) brightest.push_back(&frame);
    }
    const auto shorter = [](const _tag_RAWImage* a, const _tag_RAWImage* b) { return a->shutter < b->shutter; };
    // By shutter, the middle one of three, and the longer of two.
    const auto middle = brightest.begin() + static_cast<std::ptrdiff_t>(brightest.size() / 2);
    std::nth_element(brightest.begin(), middle, brightest.end(), shorter);
    return **middle;
}

// By how much less light the frame has than its share of the normal one's, in the darkest places: there it hardly
// matters how well the share is known.
float missing_light(const BlockMeans& blocks, const BlockMeans& normal, float share) {
    constexpr double kDark = 0.25;
    std::vector<float> lights, missing;
    for (std::size_t i = 0; i < normal.means.size(); ++i) lights.push_back(normal.light(i));
    const float dark = quantile(lights, kDark);
    // With a share of 0.25, a place with 400 in the normal frame should have 100 here; if it has
    // 90, then 10 are missing. Black reported too high looks like this.
    for (std::size_t i = 0; i < normal.means.size(); ++i)
        if (normal.light(i) <= dark) missing.push_back(share * normal.light(i) - blocks.light(i));
    return median(missing);
}

float mean_black(const _tag_RAWImage& frame) {
    return static_cast<float>(std::accumulate(frame.black_level, frame.black_level + 4, 0u)) / 4;
}

} // namespace

void correct_shutters(std::vector<_tag_RAWImage>& frames) {
    constexpr float kDoubtful = 1.5f; // stops; the caller's values are cut to whole ones
    // A copy, because the loop may change the shutter of this very frame.
    const _tag_RAWImage normal = normal_frame(frames);
    std::optional<BlockMeans> normal_blocks;
    for (_tag_RAWImage& frame : frames) {
        const float reported = std::log2(share_of_light(frame, normal));
        // The caller's difference less that of the digital gains, to be set beside the reported
        // share.
        const float named = frame.ev - normal.ev - std::log2(usable_gain(frame.ispGain) / usable_gain(normal.ispGain));
        // Written so that a value that is not a number skips the frame.
        if (!(std::abs(reported - named) > kDoubtful)) continue;
        if (!normal_blocks) normal_blocks.emplace(normal);
        const std::optional<float> seen = stops_brighter(frame, BlockMeans(frame), *normal_blocks);
        // The frame must speak for the caller at least twice as clearly as for the report.
        // Reported -1, named -4 and seen -3.5 are 0.5 and 2.5 apart, so the shutter is corrected
        // by -2.5 stops.
        if (!seen || std::abs(*seen - named) > std::abs(*seen - reported) / 2) continue;
        PRAX_qv::notice("a shutter time was reported %.1f stops from what the frame shows", reported - *seen);
        frame.shutter *= std::exp2(*seen - reported);
    }
}

void correct_black_levels(std::vector<_tag_RAWImage>& frames) {
    const auto like_first = [&](const _tag_RAWImage& frame) {
        return std::ranges::equal(frame.black_level, frames[0].black_level);
    };
    if (std::ranges::all_of(frames, like_first)) return;
    const _tag_RAWImage& normal = normal_frame(frames);
    const BlockMeans normal_blocks(normal);
    std::vector<float> shares, missing;
    for (const _tag_RAWImage& frame : frames) {
        shares.push_back(share_of_light(frame, normal));
        // Without a usable share nothing can be compared, and all levels stay as reported: they
        // are written only at the end.
        if (!std::isfinite(shares.back())) return;
        missing.push_back(missing_light(BlockMeans(frame), normal_blocks, shares.back()));
    }
    // How badly the frames fit together when black lies at this level in all of them.
    const auto misfit = [&](const _tag_RAWImage& level) {
        // Moving black to another level adds light to the frame and, by its share, to the normal
        // one. If 10 are missing and the frame's black was reported 10 above a level that the
        // normal one has already, nothing is missing at that level.
        float sum = 0;
        for (std::size_t i = 0; i < frames.size(); ++i)
            sum += std::abs(missing[i] - (mean_black(frames[i]) - mean_black(level)) +
                            shares[i] * (mean_black(normal) - mean_black(level)));
        return sum;
    };
    // Only levels that some frame reported are tried. The best is copied, as the loop below
    // overwrites the frames.
    const _tag_RAWImage best = *std::ranges::min_element(frames, {}, misfit);
    const auto add = [](float sum, float value) { return sum + std::abs(value); };
    constexpr float kClearly = 1.5f;
    // The reports stand unless one common level fits clearly better: if they leave 30 missing in
    // all, it must leave less than 20.
    if (kClearly * misfit(best) >= std::accumulate(missing.begin(), missing.end(), 0.0f, add)) return;
    PRAX_qv::notice("black levels were reported that differ by frame, but the frames' own do not");
    for (_tag_RAWImage& frame : frames) std::ranges::copy(best.black_level, frame.black_level);
}

bool correct_reports(std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& by_exposure) {
    constexpr float kAlike = 0.25f; // stops
    const _tag_RAWImage& usual = most_usual(by_exposure);
    const BlockMeans usual_blocks(usual);
    bool corrected = false;
    for (_tag_RAWImage& frame : frames) {
        const float reported = std::log2(share_of_light(frame, usual));
        // Only frames reported more than half a stop from the usual exposure are doubted, and they
        // are corrected only if they look the same within a quarter.
        if (!(std::abs(reported) > 2 * kAlike)) continue;
        const std::optional<float> seen = stops_brighter(frame, BlockMeans(frame), usual_blocks);
        if (!seen || std::abs(*seen) > kAlike) continue;
        PRAX_qv::notice("a frame was reported %.1f stops brighter than it is", reported);
        // Takes all that describes the exposure from the usual frame, so that sorting puts both in
        // one group. `usual` lies in the other list and is not changed by this.
        frame.shutter = usual.shutter;
        frame.sensorGain = usual.sensorGain;
        frame.ispGain = usual.ispGain;
        frame.totalGain = usual.totalGain;
        frame.ev = usual.ev;
        corrected = true;
    }
    return corrected;
}

} // namespace nyxe
