// Compares the aligned exposures and decides which of them may contribute where.
#include <cstdint>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "nyxa/deghost/face_light.h"
#include "nyxa/deghost/ghost_area.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/portrait_mask.h"
#include "nyxa/raw_hdr.h"
#include "registration/align.h"
#include "registration/raw_warp.h"
#include "registration/warp_bilinear.h"

namespace nyxe {

namespace {

// In these modes the exposure below the reference shows people better.
bool portrait_from_darker(int cameramode) { return cameramode == 5376 || cameramode == 5397; }

// Camera software may code the rotation as 1..4 in place of degrees.
int in_degrees(int rotation) { return rotation >= 1 && rotation <= 4 ? (rotation - 1) * 90 : rotation; }

void warp_colours(cv::Mat& thumb, const cv::Mat& map_x, const cv::Mat& map_y) {
    cv::Mat planes[3];
    cv::split(thumb, planes);
    for (cv::Mat& plane : planes) warpBilinear(plane, plane, map_x, map_y);
    cv::merge(planes, 3, thumb);
}

// Pixels on the edges of bright ghosts that still differ between the two brightest exposures.
int count_differing_edges(const cv::Mat& bright_ghosts, const std::vector<cv::Mat>& grays) {
    cv::Mat soft;
    cv::boxFilter(bright_ghosts, soft, CV_8U, {9, 9});
    cv::Mat difference;
    cv::absdiff(grays.back(), grays[grays.size() - 2], difference);
    // For a mask of 0 and 255, 3 set pixels of the 81 give 9, 40 give 126 and 41 give 129. So a
    // place counts when 3 to 40 pixels around it are set: on an edge, neither deep inside nor far
    // off.
    return cv::countNonZero((soft >= 9) & (soft <= 127) & (difference >= 16));
}

} // namespace

// Aligns the exposures below `ref_id`; that one and those after it stay as they are. `thumb_grays`
// and `thumb_maxs` are overwritten, so a second call would shift them again, while `scaled_grays`
// keeps its unwarped pictures.
std::vector<cv::Mat> RAW_HDR::warp_thumbnails(bool colours_below_reference) {
    std::vector<cv::Mat> grays = scaled_grays;
    const auto last = static_cast<std::size_t>(ref_id);
    for (std::size_t i = 0; i < last; ++i) {
        cv::Mat map_x, map_y;
        convert2Maps(offset_x[i], offset_y[i], map_x, map_y);
        // A matrix whose last element is 0 counts as not set; the identity takes its place.
        crop_rects[i] = get_warp_croprect(homo_matrix[i][8] != 0 ? homo_matrix[i] : kIdentity, {thumb_w, thumb_h});
        warpBilinear(thumb_grays[i], thumb_grays[i], map_x, map_y);
        warpBilinear(thumb_maxs[i], thumb_maxs[i], map_x, map_y);
        // The copied vector still shares its pixels with `scaled_grays`. An empty matrix makes the
        // warp write to memory of its own.
        grays[i] = cv::Mat();
        warpBilinear(scaled_grays[i], grays[i], map_x, map_y);
        if (i + 1 == last && colours_below_reference) warp_colours(thumbs[i], map_x, map_y);
    }
    return grays;
}

// Needs the warped thumbnails, and `scaled_grays` while it still holds gray pictures. Degrees such
// as 90 fall outside 1..4, so converting the rotations again changes nothing.
void RAW_HDR::look_at_faces(int cameramode) {
    for (int i = 0; i < face_info.face_cnt; ++i) face_info.rotation[i] = in_degrees(face_info.rotation[i]);
    const int source = portrait_from_darker(cameramode) ? ref_id - 1 : ref_id;
    get_portrait_mask(thumbs[static_cast<std::size_t>(source)], face_info, portrait_mask);
    const FaceLight light = calc_face_adrcgain(scaled_grays.back(), face_info, portrait_mask);
    face_gain = light.gain;
    face_lum = light.luminance;
    face_hl_ratio = light.bright_share;
}

void RAW_HDR::deghost_hardmask(const effect_param& tuning) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const bool faces = face_info.face_cnt > 0;
    const std::vector<cv::Mat> grays = warp_thumbnails(faces && portrait_from_darker(tuning.cameramode));
    if (faces) look_at_faces(tuning.cameramode);

    calc_ghost_area({grays, ev, crop_rects}, eparam, ref_total_gain, ghost_mask, bright_ghost_mask);
    // Reset first, or a run without the count would keep the number of the run before.
    hl_edge_diff = 0;
    if (demosaic_mode == 0) {
        const cv::Mat greens = downsample4_G(raws.back(), {thumb_w, thumb_h}, bayer, bits);
        const cv::Mat person = tuning.hl_ghost_portrait != 0 ? portrait_mask : cv::Mat();
        // From here on `scaled_grays` holds the weights of the exposures and no longer pictures,
        // so whatever reads the pictures has to come before.
        scaled_grays = calc_hl_ghost_area({thumb_grays, thumb_maxs, greens}, {ghost_mask, bright_ghost_mask, person});
    } else {
        hl_edge_diff = count_differing_edges(bright_ghost_mask, grays);
        PRAX_qv::logPrint(PRAX_qv::kDebug, "hl_edge_diff=%d", hl_edge_diff);
    }
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s out", __func__);
}

} // namespace nyxe
