#include "nyxa/prepare/wrong_reports.h"

#include <algorithm>
#include <cmath>
#include <optional>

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
    starts.push_back(static_cast<int>(by_exposure.size()));
    int usual = 0, most = 0;
    for (std::size_t i = 0; i + 1 < starts.size(); ++i) {
        const int count = starts[i + 1] - starts[i];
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
        const auto [least, most] = std::minmax({blocks.light(i), usual.light(i)});
        if (least > kBlack * white && most < kBright * white)
            stops.push_back(std::log2(blocks.light(i) / usual.light(i)));
    }
    return stops.size() < kLeastBlocks ? std::nullopt : std::optional(median(stops));
}

} // namespace

bool correct_reports(std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& by_exposure) {
    constexpr float kAlike = 0.25f; // stops
    const _tag_RAWImage& usual = most_usual(by_exposure);
    const BlockMeans usual_blocks(usual);
    bool corrected = false;
    for (_tag_RAWImage& frame : frames) {
        const float reported = std::log2(share_of_light(frame, usual));
        if (!(std::abs(reported) > 2 * kAlike)) continue;
        const std::optional<float> seen = stops_brighter(frame, BlockMeans(frame), usual_blocks);
        if (!seen || std::abs(*seen) > kAlike) continue;
        PRAX_qv::notice("a frame was reported %.1f stops brighter than it is", reported);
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
