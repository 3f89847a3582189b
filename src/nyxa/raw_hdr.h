// The bracketed exposures of one capture while they are aligned, deghosted and fused. The operations run in the
// order in which they are declared; each reads what the ones before it left in the members.
//
// Exposures are sorted from the darkest (0) to the reference (ref_id, the last). A thumbnail is an 8-bit image in
// which each pixel stands for 4 x 4 samples of the frame.
#pragma once

#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

class RAW_HDR {
public:
    RAW_HDR(const std::vector<_tag_RAWImage>& hdrArray, int _fnum, int ai_workmode, int demosaic_mode,
            const faceInfo& face_info, const effect_param& eparam);

    // Thumbnails, homographies and offset maps. Sets `skip_fusion` when the exposures are not ordered by brightness.
    void get_warp_matrix(int& skip_fusion);

    // Warped thumbnails, portrait mask, face gain, ghost masks and exposure weight maps.
    void deghost_hardmask(const effect_param& eparam);

    // Warps the RAW frames onto the reference and narrows the valid rectangle of the output.
    void raw_warp(const std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& mf_frames,
                  __tag_rect& out_rect, const effect_param& eparam);

    // Brings the darker exposures to one scale and blends them into one another.
    void pre_linear_fusion();

    // Fuses the merged reference with them and tone-maps the result into `output`. Returns 0, or 14 when it wrote the
    // reference instead; `fusion_failed` becomes 1 when even that is in doubt.
    int linearfusion_vantoplus(const _tag_RAWImage& merged, cv::Mat& output, int& fusion_failed);

    static constexpr int thumb_scale = 4;

    // CV_16UC1, over the samples of the exposures. After the warp further ones follow as scratch, and which of the
    // frames' buffers holds which exposure is known here alone.
    std::vector<cv::Mat> raws;
    std::vector<cv::Mat> thumb_grays;   // gray, at the exposure's own brightness
    std::vector<cv::Mat> thumb_maxs;    // largest of B, G, R
    std::vector<cv::Mat> scaled_grays;  // gray, matched to the reference; then exposure weights, 128 = full
    std::vector<cv::Mat> scaled_thumbs; // BGR, brightened to the reference
    std::vector<cv::Mat> thumbs;        // BGR, at the exposure's own brightness
    cv::Mat ghost_mask;                 // 0..255 with soft edges, thumbnail size
    cv::Mat bright_ghost_mask;
    cv::Mat red_mask;      // with ghost_full, made for the fusion after demosaicing alone
    cv::Mat portrait_mask; // 0..255, thumbnail size; empty without faces
    cv::Mat blue_mask;
    cv::Mat ghost_full; // bright_ghost_mask, blurred, at frame size

    int bayer = ZBP_RGGB;
    int fusion_num = 0;
    int ref_id = 0;
    int width = 0;
    int height = 0;
    int thumb_w = 0;
    int thumb_h = 0;
    int bits = 0;
    float ref_total_gain = 1;
    float ref_adrc_gain = 1;
    float first_total_gain = 1;
    std::uint32_t ref_lux_index = 0;

    std::vector<float> ev;               // in stops, relative to the brightest exposure
    std::vector<int> avg_lum;            // means of scaled_grays
    std::vector<int> avg_lum_gray;       // means of thumb_grays
    std::vector<Homography> homo_matrix; // in thumbnail pixels; entry 8 is 0 in an exposure that could not be aligned
    std::vector<cv::Mat> offset_x;       // CV_32FC1, thumbnail size and pixels
    std::vector<cv::Mat> offset_y;
    std::vector<__tag_rect> crop_rects; // valid area of each exposure, in thumbnail pixels

    int demosaic_mode = 0;
    int ai_workmode = 0;
    faceInfo face_info;
    float face_gain = 1;
    int face_lum = 0;
    float face_hl_ratio = 0; // share of bright pixels inside the portrait
    int hl_edge_diff = 0;    // highlight-edge pixels that still differ after alignment
    effect_param eparam;

private:
    void make_thumbnails(std::size_t exposure);
    std::vector<cv::Mat> warp_thumbnails(bool colours_below_reference); // returns the warped scaled_grays
    void look_at_faces(int cameramode);
    void bind_frames(const std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& mf_frames);
    void mark_areas();
};

} // namespace nyxe
