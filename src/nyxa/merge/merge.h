// The multi-frame merge: one burst of equal exposures becomes one frame with less noise.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "base/view.h"
#include "nyxa/tuning/tuning.h"

namespace nyxe {

struct Engine;

// What merged frames count as black, of 14 bits: the denoiser and the colours of shadows need the noise below it, too.
constexpr int kMergedBlack = 2048;

// The record of samples that count `black` as black in every place.
inline _tag_RAWImage with_black(_tag_RAWImage frame, std::uint32_t black) {
    std::ranges::fill(frame.black_level, black);
    return frame;
}

// Black becomes 0.
void copy_above_black(const _tag_RAWImage& frame, View<std::uint16_t> to);

// What every merge module is given.
struct MergeJob {
    Engine& engine;
    std::vector<_tag_RAWImage>& frames;
    const cv::Mat& gain_map; // lens shading and white balance, 1024 = 1.0
    DSKMG_Param& param;      // out_rect is narrowed
    const effect_param& tuning;
    std::function<std::int64_t(std::int64_t done, std::int64_t all)> ask = {}; // KEL_NYXE_ERR_CANCELLED ends the merge
    float digital_gain = 1;
    std::function<void()> ready = {}; // called once the merged frame is there, while the merge still tidies up

    // Receives the merged frame. The other frames hold nothing of use then.
    View<std::uint16_t> output() const { return frames.back().view(); }

    void hand_over() {
        if (ready) std::exchange(ready, {})();
    }

    bool cancelled() const { return ask && ask(0, 0) == KEL_NYXE_ERR_CANCELLED; }
};

// One launcher a module. They return 0 or the module's code; after a failure the frames hold no picture.
int mfdenoise(MergeJob& job);
int run_lumfa(MergeJob& job);
int run_plexo(MergeJob& job);
int run_raw_mf(MergeJob& job);

// The output is valid where the merged area is, less the samples that later filters reach over its edge.
void narrow_valid_area(__tag_rect& area, const __tag_rect& merged);

// Merges the middle exposures into the first of them, in place.
int lumfa_merge_frames(std::vector<_tag_RAWImage>& frames, int count, bool low_noise, DSKMG_Param& param);

// The merges that a capture may take, the best one first; each takes the place of one that is not available.
std::vector<MergeMode> choose_merges(const Engine& engine, const DSKMG_Param& param, const CaptureTuning& tuning);

const char* name_of(MergeMode mode);

// Returns the code of the launcher.
int multi_frames_denoise(MergeJob& job, MergeMode mode);

// How many times as bright the denoiser shall see the merged frame: it knows total gains up to 1024.
float gain_for_denoiser(const _tag_RAWImage& merged);

} // namespace nyxe
