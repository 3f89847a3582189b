// Runs the GPU merge as the pipeline does.
#pragma once

#include "base/mat.h"
#include "nyxa/engine_state.h"
#include "nyxa/merge/merge.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

namespace nyxe {

// GpuEngine ties the GPU context to a scope and keeps the start's result for the caller to check,
// merge() runs a whole capture on its engine, and picture_of() wraps the output for measuring.
class GpuEngine {
public:
    explicit GpuEngine(int demosaic = 0) { result = plexo_initialize(&engine.plexo, demosaic); }
    ~GpuEngine() { plexo_uninitialize(&engine.plexo); }

    int result;
    Engine engine;
};

struct Merged {
    int result = -1;
    cv::Mat output; // CV_16UC1
    __tag_rect rect = {};
};

// The frames of `capture` are rewritten.
inline Merged merge(Engine& engine, tools::Capture& capture, float digital_gain = 1, float gain_div = 0,
                    Method method = Method::kBest) {
    Merged merged;
    std::vector<_tag_RAWImage> frames = capture.records();
    DSKMG_Param param;
    param.methods.merge = method;
    param.lensShading = capture.lens_shading();
    param.out_rect = {0, 0, capture.width, capture.height};
    effect_param tuning;
    tuning.plexo_gain_div = gain_div;
    MergeJob job = {engine, frames, cv::Mat(), param, tuning, {}, digital_gain};
    merged.result = run_plexo(job);
    // The merged picture is read from the last frame's record. The subtraction saturates, so
    // samples below the black level become 0, and its result has memory of its own.
    merged.output = as_mat(frames.back()) - kMergedBlack;
    merged.rect = param.out_rect;
    return merged;
}

inline sim::Picture picture_of(const cv::Mat& samples) {
    return {{samples.ptr<std::uint16_t>(), samples.cols, samples.rows}, 0};
}

} // namespace nyxe
