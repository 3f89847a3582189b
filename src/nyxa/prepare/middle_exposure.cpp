#include "nyxa/prepare/middle_exposure.h"

#include <algorithm>
#include <cstdlib>

#include "base/convert.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/merge/merge.h"
#include "raw/raw_scale.h"
#include "raw/thumbnail.h"

namespace nyxe {

namespace {

constexpr int kCandidates = 2;
constexpr float kLowGain = 10;        // below it the frame has little noise to amplify
constexpr double kLongShutter = 0.75; // of the burst's
constexpr int kLightTolerance = 6;    // of 255

int frame_luminance(const _tag_RAWImage& frame) {
    cv::Mat gray;
    RAWImage_G_downsample(frame, gray);
    return calcImg_Lum(gray);
}

// Writes `from`, `ratio` times as bright, into the samples of `to`. Each has a black level of its own.
void brighten(const _tag_RAWImage& from, const _tag_RAWImage& to, float ratio) {
    constexpr int kLargestGain = (1 << 17) - 1; // times a sample of 14 bits still fits 32
    const int gain = std::min(truncate<std::int32_t>(ratio * 1024.0f), kLargestGain);
    const int white = static_cast<int>(white_level(from.depth));
    parallel_rows(from.height, from.width, [&](int y) {
        const std::uint16_t* in = from.view().row(y);
        std::uint16_t* out = to.view().row(y);
        for (int x = 0; x < from.width; ++x) {
            const int position = y % 2 * 2 + x % 2, black = static_cast<int>(to.black_level[position]);
            const int light = in[x] - static_cast<int>(from.black_level[position]);
            out[x] = static_cast<std::uint16_t>(std::clamp(((light * gain + 512) >> 10) + black, black, white));
        }
    });
}

} // namespace

bool merge_middle_exposure(std::vector<_tag_RAWImage>& middle, const _tag_RAWImage& burst_first,
                           const _tag_RAWImage& burst_last, DSKMG_Param& param, FrameChoice choice) {
    const int alike = select_frames_in(middle, std::min(static_cast<int>(middle.size()), kCandidates), param, choice);
    const _tag_RAWImage& leader = middle.front();
    if (const int result = lumfa_merge_frames(middle, alike, true, param); result != KEL_NYXE_OK)
        PRAX_qv::logPrint(PRAX_qv::kWarning, "the middle exposure stays a single frame, error code=%d", result);
    if (leader.shutter <= kLongShutter * burst_first.shutter && leader.totalGain >= kLowGain) return false;

    _tag_RAWImage& spare = middle.back();
    const float ratio = burst_last.shutter * burst_last.sensorGain / (leader.sensorGain * leader.shutter);
    std::ranges::copy(burst_last.black_level, spare.black_level); // merges take one for all of their frames
    brighten(leader, spare, ratio);
    spare.ev = burst_last.ev;
    spare.sensorGain = leader.sensorGain * ratio; // its noise, which has grown by as much
    spare.ispGain = burst_last.ispGain;
    spare.shutter = burst_last.shutter;
    return std::abs(frame_luminance(spare) - frame_luminance(burst_first)) < kLightTolerance;
}

} // namespace nyxe
