/*
 * Makes small pictures of each frame, finds the motion between each darker one and the last, and
 * warps the gray ones into the place of the last. Brightness is matched before motion is searched,
 * since the search compares pictures. The results gather in AlignedExposure: the motion becomes
 * offsets, and the offsets drive the warps. Averages are taken before the warp. An exposure
 * without a believable motion gets zero offsets and goes through the same steps.
 */
#include "nyxa/align/align_exposures.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/thumbnail.h"
#include "registration/align.h"
#include "registration/corner_motion.h"
#include "registration/raw_warp.h"
#include "registration/registration.h"
#include "registration/valid_rectangle.h"
#include "registration/warp_bilinear.h"

namespace nyxe {

namespace {

// Starts each exposure as lying exactly on the reference and covering all of it. For the reference
// this stays so; the others are overwritten by place(). `matched` comes from the brightened
// picture, the other grays from the plain one.
AlignedExposure make_thumbnails(const _tag_RAWImage& frame, const ThumbnailLook& look) {
    const cv::Size size(frame.width / kThumbnailScale, frame.height / kThumbnailScale);
    AlignedExposure exposure;
    exposure.ev = frame.ev;
    exposure.homography = kIdentity;
    exposure.covered = {0, 0, size.width, size.height};
    exposure.colours.create(size, CV_8UC3);
    cv::Mat scaled(size, CV_8UC3);
    split_raw_bgr_down4(as_mat(frame), scaled, exposure.colours, frame.bayer, look);
    cv::cvtColor(scaled, exposure.matched, cv::COLOR_BGR2GRAY);
    cv::cvtColor(exposure.colours, exposure.gray, cv::COLOR_BGR2GRAY);
    cvtColorBGR2Max(exposure.colours, exposure.brightest);
    exposure.avg_lum_gray = calcImg_Lum(exposure.gray);
    return exposure;
}

std::vector<AlignedExposure> make_thumbnails(const std::vector<_tag_RAWImage>& frames, const effect_param& tuning) {
    std::vector<AlignedExposure> exposures;
    for (const _tag_RAWImage& frame : frames) {
        ThumbnailLook look;
        look.bits = frame.depth;
        // The last frame sets the brightness: one that is 3 stops darker is multiplied by 8.
        look.brightness = std::exp2(frames.back().ev - frame.ev);
        // `exposures` is empty just for the first frame, the darkest, so no other gets the colour
        // matrix.
        look.colour_matrix = exposures.empty() && tuning.raw_blend != 0 && tuning.demosaic_mode != 0;
        if (&frame != &frames.back())
            PRAX_qv::logPrint(PRAX_qv::kDebug, "img id %d scale_gain=%f,black[0]=%d,depth=%d, bayer=%d",
                              static_cast<int>(exposures.size()), static_cast<double>(look.brightness),
                              static_cast<int>(frame.black_level[0]), frame.depth, frame.bayer);
        exposures.push_back(make_thumbnails(frame, look));
    }
    return exposures;
}

// Without a motion the offsets stay zero and the identity gives the covered part, so later steps
// need no special case; the empty homography still tells that alignment failed.
void place(AlignedExposure& exposure, const std::optional<Homography>& motion) {
    exposure.homography = motion;
    exposure.offset_x = cv::Mat::zeros(exposure.matched.size(), CV_32FC1);
    exposure.offset_y = cv::Mat::zeros(exposure.matched.size(), CV_32FC1);
    exposure.covered = get_warp_croprect(exposure.homography.value_or(kIdentity), exposure.matched.size());
    if (exposure.homography) get_homo_offset(*exposure.homography, exposure.offset_x, exposure.offset_y);
}

// Whoever passes may make a darker exposure the brighter one, and so does a camera that reports them wrongly: such
// pictures don't lie on each other, and aren't made equally bright.
bool get_brighter(const std::vector<AlignedExposure>& exposures) {
    // Equal neighbours count as sorted, and so does a single exposure. Means of 40, 35 and 90
    // don't.
    return std::ranges::is_sorted(exposures, {}, &AlignedExposure::avg_lum_gray);
}

// Returns one motion for each exposure but the last, in the same order. It relies on at least one
// exposure being there, which get_warp_matrix() asserts.
std::vector<std::optional<Homography>> find_motions(std::vector<AlignedExposure>& exposures, Method method) {
    if (!get_brighter(exposures)) return std::vector<std::optional<Homography>>(exposures.size() - 1);
    const cv::Mat& reference = exposures.back().matched;
    std::vector<cv::Mat> darker;
    for (std::size_t i = 0; i + 1 < exposures.size(); ++i) {
        // This changes `matched` itself. The list below shares those pixels instead of copying
        // them, so the search and the later average see the matched picture.
        calcHistMatchLut(exposures[i].matched, reference);
        darker.push_back(exposures[i].matched);
    }
    const Registration registration(reference);
    std::vector<std::optional<Homography>> motions = method == Method::kPlain
                                                         ? CornerMotion(reference, CornerUser::kExposures).find(darker)
                                                         : registration.find(darker);
    // Whichever method found the motion, the registration has to confirm it. A rejected one counts
    // as not found.
    for (std::size_t i = 0; i < motions.size(); ++i)
        if (motions[i] && !registration.believes(darker[i], *motions[i])) motions[i].reset();
    return motions;
}

void place_on_last(std::vector<AlignedExposure>& exposures, Method method) {
    const std::vector<std::optional<Homography>> motions = find_motions(exposures, method);
    // There is one motion fewer than exposures, so the reference is not placed and its offsets
    // remain empty.
    for (std::size_t i = 0; i < motions.size(); ++i) place(exposures[i], motions[i]);
}

void move_thumbnails(AlignedExposure& exposure) {
    cv::Mat map_x, map_y;
    convert2Maps(exposure.offset_x, exposure.offset_y, map_x, map_y);
    // `colours` is left out on purpose: move_colours() warps it for callers that need it.
    for (cv::Mat* image : {&exposure.gray, &exposure.brightest, &exposure.matched})
        warpBilinear(*image, *image, map_x, map_y);
}

void log_alignment(const std::vector<AlignedExposure>& exposures) {
    for (int i = 0; i < static_cast<int>(exposures.size()); ++i) {
        const AlignedExposure& exposure = exposures[static_cast<std::size_t>(i)];
        PRAX_qv::logPrint(PRAX_qv::kDebug, "gray_adjust %02d avg_lum=%d", i, exposure.avg_lum);
        if (!exposure.homography) {
            PRAX_qv::logPrint(PRAX_qv::kDebug, "homo_matrix[%d]# not aligned", i);
            continue;
        }
        const Homography& h = *exposure.homography;
        PRAX_qv::logPrint(PRAX_qv::kDebug, "homo_matrix[%d]#{%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%6f,%.6f}", i, h[0],
                          h[1], h[2], h[3], h[4], h[5], h[6], h[7], h[8]);
    }
}

} // namespace

std::vector<AlignedExposure> get_warp_matrix(const std::vector<_tag_RAWImage>& frames, const effect_param& tuning,
                                             Method motion) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    QV_ASSERT(!frames.empty());
    std::vector<AlignedExposure> exposures = make_thumbnails(frames, tuning);
    place_on_last(exposures, motion);
    for (AlignedExposure& exposure : exposures) {
        // Has to come after place_on_last(), which matches the brightness, and before the warp,
        // whose empty borders of 0 would pull the mean down.
        exposure.avg_lum = calcImg_Lum(exposure.matched);
        // The reference has no offsets to build maps from, and is in place already.
        if (&exposure != &exposures.back()) move_thumbnails(exposure);
    }
    log_alignment(exposures);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s out", __func__);
    return exposures;
}

// Needs the offsets set by place(), so it is meant for the darker exposures, not for the
// reference. The channels are split into planes of their own and warped one by one, which leaves
// `colours` unmoved.
cv::Mat move_colours(const AlignedExposure& exposure) {
    cv::Mat map_x, map_y;
    convert2Maps(exposure.offset_x, exposure.offset_y, map_x, map_y);
    cv::Mat planes[3];
    cv::split(exposure.colours, planes);
    for (cv::Mat& plane : planes) warpBilinear(plane, plane, map_x, map_y);
    cv::Mat moved;
    cv::merge(planes, 3, moved);
    return moved;
}

} // namespace nyxe
