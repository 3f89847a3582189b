// Moves the RAW exposures onto the reference and cleans up what the reference cannot cover.
#include <algorithm>
#include <utility>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "nyxa/deghost/red_area.h"
#include "nyxa/denoise/purple_fringe.h"
#include "nyxa/raw_hdr.h"
#include "raw/raw_filters.h"
#include "raw/thumbnail.h"
#include "registration/raw_warp.h"

namespace nyxe {

namespace {

constexpr int kWorkingBits = 14;

// The warp moves blocks, which is less exact along the borders.
void narrow(__tag_rect& rect, const __tag_rect& covered, int scale) {
    rect.left = std::max(rect.left, scale * covered.left + 8);
    rect.right = std::min(rect.right, scale * covered.right - 8);
    rect.top = std::max(rect.top, scale * covered.top + 2);
    rect.bottom = std::min(rect.bottom, scale * covered.bottom - 2);
}

cv::Mat soft_mask(const cv::Mat& mask, cv::Size size) {
    cv::Mat soft;
    cv::boxFilter(mask, soft, CV_8U, {9, 9});
    cv::resize(soft, soft, size, 0, 0, cv::INTER_LINEAR);
    return soft;
}

} // namespace

void RAW_HDR::bind_frames(const std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& mf_frames) {
    raws.clear();
    for (int i = 0; i < ref_id; ++i) raws.push_back(as_mat(frames[static_cast<std::size_t>(i)]));
    raws.emplace_back(); // the merged reference is not ready yet
    for (std::size_t i = 1; i < mf_frames.size(); ++i) raws.push_back(as_mat(mf_frames[i]));
}

void RAW_HDR::raw_warp(const std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& mf_frames,
                       __tag_rect& out_rect, const effect_param&) {
    QV_ASSERT(fusion_num >= 2);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    bind_frames(frames, mf_frames);
    const auto first_scratch = static_cast<std::size_t>(fusion_num);
    const auto below_reference = static_cast<std::size_t>(ref_id) - 1;

    // Each warped exposure takes the spare buffer and leaves its own as the next one.
    const bool has_scratch = raws.size() > first_scratch;
    cv::Mat spare = has_scratch ? raws[first_scratch] : cv::Mat(height, width, CV_16UC1);
    for (std::size_t i = 0; i <= below_reference; ++i) {
        if (homo_matrix[i] == kIdentity || homo_matrix[i][8] == 0) continue;
        warp_rawimage_by_grid(raws[i], spare, offset_x[i], offset_y[i]);
        std::swap(raws[i], spare);
    }
    if (has_scratch) raws[first_scratch] = spare;

    reduce_purple_mask(raws[below_reference], bright_ghost_mask, bayer, eparam.purple_reduce_low);
    if (fusion_num > 2)
        reduce_purple_mask(raws[below_reference - 1], bright_ghost_mask, bayer, eparam.purple_reduce_low2);
    if (cv::countNonZero(bright_ghost_mask) > 0)
        raw_GIC(raws[below_reference], spare, soft_mask(bright_ghost_mask, {width / 2, height / 2}), kWorkingBits,
                bayer);
    if (demosaic_mode == 1) mark_areas();

    for (const __tag_rect& covered : crop_rects) narrow(out_rect, covered, thumb_scale);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "output crop_rect={%d,%d,%d,%d}", out_rect.left, out_rect.top, out_rect.right,
                      out_rect.bottom);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

// Masks that only the fusion after demosaicing reads.
void RAW_HDR::mark_areas() {
    ThumbnailLook look;
    look.bits = bits;
    for (std::size_t i = 0; i < static_cast<std::size_t>(ref_id); ++i)
        split_raw_bgr_down4(raws[i], scaled_thumbs[i], thumbs[i], bayer, look);
    red_mask = calc_red_area(thumbs, crop_rects[0], bright_ghost_mask);
    ghost_full = soft_mask(bright_ghost_mask, {width, height});
}

} // namespace nyxe
