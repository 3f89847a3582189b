// The records that carry frames and parameters through the pipeline.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>

#include "base/methods.h"
#include "base/view.h"
#include "nyxe/nyxe.h"

// One RAW frame. It does not own its samples.
struct _tag_RAWImage {
    std::uint16_t* data = nullptr;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t step = 0;  // bytes per row; the pipeline works on tight rows, 2 x width
    std::int32_t depth = 0; // bits per sample: 10, 12 or 14
    std::int32_t bayer = ZBP_RGGB;
    float ev = 0; // in stops: the caller's value, then the one measured against the brightest exposure
    float sensorGain = 1;
    float ispGain = 1; // the digital gain still to be applied
    float totalGain = 1;
    float adrc_gain = 1;
    float shutter = 0;                 // in the camera's own unit
    float awb_gain[3] = {1, 1, 1};     // R, G, B
    std::uint32_t black_level[4] = {}; // by position in the Bayer cell
    std::uint32_t luxIndex = 0;        // larger is darker
    std::int32_t frame_tag = 0;
    std::int32_t rpc_fd = 0;

    nyxe::View<std::uint16_t> view() const { return {data, width, height, step}; }
};

// Lens-shading gains: one grid per channel, from edge to edge of the frame.
struct _tag_KEL_LenshadingTable {
    static constexpr int kMaxPoints = KEL_NYXE_LSC_POINTS;

    std::int64_t enable_lsc = 0; // zero: no gains known, the lens is taken as even
    std::int32_t lsc_w = 17;
    std::int32_t lsc_h = 13;
    float table[4][kMaxPoints] = {}; // R, Gr, Gb, B; point (column, row) is entry column + lsc_w * row
};

// The faces of the scene, in frame coordinates.
struct faceInfo {
    static constexpr int kMaxFaces = 4;

    std::int32_t face_cnt = 0;
    __tag_rect rects[kMaxFaces] = {};
    std::int32_t rotation[kMaxFaces] = {}; // degrees
};

// Tuning overrides of the caller. Words outside their accepted range change nothing.
struct user_param {
    static constexpr std::int32_t kNoOverride = -9999;

    std::int64_t present = 0;
    std::int32_t words[12] = {};
};

namespace nyxe {
enum class MergeMode { kVanto = 0, kLumfa = 1, kPlexo = 2, kMf = 3 };
}

// What one context asks of the pipeline.
struct DSKMG_Param {
    std::uint32_t loglevel = 0;
    std::int32_t ai_workmode = 0;    // 0 no denoiser; 1 beside the merge and the alignment; 2 once, on the fused frame
    std::int32_t ai_model_index = 0; // negative: by camera mode
    std::int64_t enable_hvx = 0;
    std::int32_t use_hta = 0;             // the denoiser's accelerator mode
    std::int64_t use_plexo = 0;           // merge on the GPU
    std::optional<nyxe::MergeMode> merge; // this one and no other; the camera's modes choose when it is empty
    nyxe::Methods methods;                // cameras leave them as they are
    std::int32_t camerastate = 0;
    std::int32_t cameramode = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t platform = 0;
    struct user_param user_param;
    std::int32_t scene_mode = 0;
    struct faceInfo faceInfo;
    _tag_KEL_LenshadingTable lensShading;
    __tag_rect out_rect = {};                // the valid area of the output
    std::int32_t ref_idx = -1;               // the chosen reference frame plus 2
    const std::atomic<bool>* stop = nullptr; // another thread sets it to end the run, as if the caller had cancelled
};
