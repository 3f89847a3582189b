// MF, the merge that needs no accelerator. A burst of equal exposures becomes one frame with less noise: every frame is
// matched to the first one patch by patch, coarse to fine; each patch is weighed by how well it agrees under a noise
// model, and the weighted average replaces the first frame. What moved gets no weight, so it stays as the first frame
// shows it.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "burst/merge.h"

namespace nyxe {

struct MergeSettings {
    float csvar = 4.0f;              // how much more noise than the model's is still taken for noise
    int tile_size = 64;              // of the coarse search, in half-resolution pixels: 16, 32 or 64
    std::function<bool()> cancelled; // polled between the stages
    Method method = Method::kBest;
    int black = 0; // what the merged frame counts as black: so much of the noise below it is kept
};

class MF_Impl {
public:
    // Merges the first `count` frames. Their samples are the working memory. `gain_map` holds lens shading and white
    // balance for every sample, 1024 = 1.0.
    MF_Impl(const std::vector<_tag_RAWImage>& frames, int count, const cv::Mat& gain_map, MergeSettings settings);

    // Returns 0, 2 for frames that it cannot merge, or 6 when cancelled. Afterwards the first frame holds the merged
    // picture on the 14-bit scale, with lens shading, white balance and digital gain applied.
    int run();

    // The part of the frame that run() merges.
    __tag_rect valid_rect() const;

private:
    bool usable() const;
    std::vector<burst::Frame> normalise() const;
    bool cancelled() const;

    std::vector<_tag_RAWImage> frames_;
    const cv::Mat& gain_map_;
    MergeSettings settings_;
    int width_; // both rounded down to whole 16 x 16 blocks
    int height_;
};

} // namespace nyxe
