/*
 * Derives EVs from shutter and gains, orders frames by them and splits the ordered list into
 * groups. Sorting takes two passes: the caller's EVs pick a centre frame and rank the others by
 * their distance from it, then calculateEV overwrites those EVs and a stable sort by the new ones
 * keeps the ranking among equals. exposure_groups compares neighbours only, so it relies on that
 * order.
 */
#include "raw/exposures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "base/convert.h"
#include "base/log.h"

namespace nyxe {

namespace {

constexpr float kSameExposure = 0.35f; // stops

// What the caller said of each frame, in capture order.
int second_darkest(const std::vector<_tag_RAWImage>& frames) {
    const auto darker = [](const _tag_RAWImage& a, const _tag_RAWImage& b) { return a.ev < b.ev; };
    const auto darkest = std::min_element(frames.begin(), frames.end(), darker);
    // A single frame is its own second-darkest, index 0; among equal EVs the earliest wins.
    auto second = darkest;
    for (auto frame = frames.begin(); frame != frames.end(); ++frame)
        if (frame != darkest && (second == darkest || frame->ev < second->ev)) second = frame;
    return static_cast<int>(second - frames.begin());
}

void log_frames(const std::vector<_tag_RAWImage>& frames) {
    for (std::size_t i = 0; i < frames.size(); ++i)
        PRAX_qv::logPrint(PRAX_qv::kInfo, "input[%02d] EV:%9.6f Data:%p", static_cast<int>(i), frames[i].ev,
                          static_cast<void*>(frames[i].data));
}

void log_exposures(const std::vector<_tag_RAWImage>& frames) {
    for (std::size_t i = 0; i < frames.size(); ++i)
        PRAX_qv::logPrint(PRAX_qv::kInfo, "input[%02d] EV:%.6f", static_cast<int>(i), frames[i].ev);
}

} // namespace

void calculateEV(std::vector<_tag_RAWImage>& frames) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const auto exposure = [](const _tag_RAWImage& frame) {
        return usable_gain(frame.shutter) * usable_gain(frame.sensorGain) * usable_gain(frame.ispGain);
    };
    float longest = 0;
    for (const _tag_RAWImage& frame : frames) longest = std::max(longest, exposure(frame));
    // The longest exposure gets 0 and a quarter of it log2(0.25) = -2.
    for (_tag_RAWImage& frame : frames) frame.ev = std::log2(exposure(frame) / longest);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

void sort_by_exposure(std::vector<_tag_RAWImage>& frames) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    log_frames(frames);
    // The list must not be empty. Reversing comes before the centre is sought, as ranks count
    // positions in the final direction.
    if (frames.front().ev > frames.back().ev) std::reverse(frames.begin(), frames.end());
    PRAX_qv::logPrint(PRAX_qv::kInfo, "real ev list:");
    log_exposures(frames);
    const int centre = second_darkest(frames);
    std::vector<std::pair<int, _tag_RAWImage>> ranked;
    for (int i = 0; i < static_cast<int>(frames.size()); ++i)
        ranked.emplace_back(std::abs(i - centre), frames[static_cast<std::size_t>(i)]);
    // With five frames and centre 1 the distances are 1, 0, 1, 2, 3, which gives the order 1, 0,
    // 2, 3, 4.
    std::stable_sort(ranked.begin(), ranked.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::transform(ranked.begin(), ranked.end(), frames.begin(), [](const auto& entry) { return entry.second; });

    // The caller's EVs may be rounded: the measured ones decide.
    calculateEV(frames);
    // Whole steps keep the comparison transitive, which a plain tolerance would not: -0.17 rounds
    // to step 0, -0.18 to step -1.
    const auto step = [](const _tag_RAWImage& frame) { return std::round(frame.ev / kSameExposure); };
    std::stable_sort(frames.begin(), frames.end(),
                     [&](const _tag_RAWImage& a, const _tag_RAWImage& b) { return step(a) < step(b); });
    PRAX_qv::logPrint(PRAX_qv::kInfo, "reverse and sort end");
    log_frames(frames);
    log_exposures(frames);
    for (std::size_t i = 0; i < frames.size(); ++i)
        PRAX_qv::logPrint(PRAX_qv::kInfo, "input[%02d] ispGain:%.6f", static_cast<int>(i), frames[i].ispGain);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

float share_of_light(const _tag_RAWImage& darker, const _tag_RAWImage& brightest) {
    const float light = darker.shutter * darker.sensorGain;
    // A share of 0 would pass the test for less than 1 in level_exposure; NaN fails it.
    if (!(light > 0)) return std::numeric_limits<float>::quiet_NaN();
    return light / (brightest.shutter * brightest.sensorGain);
}

std::vector<int> exposure_groups(const std::vector<_tag_RAWImage>& frames) {
    std::vector<int> starts = {0};
    // EVs of -2, -2, 0 give starts 0 and 2. Small gaps chain: -0.6, -0.3, 0 stay one group.
    for (std::size_t i = 1; i < frames.size(); ++i)
        if (frames[i].ev - frames[i - 1].ev > kSameExposure) starts.push_back(static_cast<int>(i));
    return starts;
}

} // namespace nyxe
