// Registers every exposure to the reference, on thumbnails brought to the reference's brightness.
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/raw_hdr.h"
#include "raw/thumbnail.h"
#include "registration/align.h"
#include "registration/raw_warp.h"
#include "registration/registration.h"

namespace nyxe {

namespace {

// Where blue outshines red and green.
cv::Mat find_blue(const cv::Mat& thumb) {
    cv::Mat mask(thumb.size(), CV_8UC1);
    parallel_rows(thumb.rows, thumb.cols, [&](int y) {
        const auto* bgr = thumb.ptr<cv::Vec3b>(y);
        auto* out = mask.ptr<std::uint8_t>(y);
        for (int x = 0; x < thumb.cols; ++x) {
            // The sum of blue's lead over green and over red. With blue 120, green 100 and red 110
            // it is 30, which gives 150 in the mask; from 51 on the mask is full, and negative
            // sums become 0.
            const int excess = 2 * bgr[x][0] - bgr[x][1] - bgr[x][2];
            out[x] = cv::saturate_cast<std::uint8_t>(5 * excess);
        }
    });
    // Averaging softens the edges and nearly removes single pixels: a lone 255 drops to 28.
    cv::boxFilter(mask, mask, CV_8U, {3, 3});
    return mask;
}

} // namespace

// Writes into slot `i` of the lists, which get_warp_matrix() must have resized before. The
// brightened picture serves registration, the plain one shows the exposure as taken.
void RAW_HDR::make_thumbnails(std::size_t i) {
    const cv::Size size(thumb_w, thumb_h);
    scaled_thumbs[i].create(size, CV_8UC3);
    thumbs[i].create(size, CV_8UC3);
    ThumbnailLook look;
    look.bits = bits;
    look.brightness = std::exp2(ev.back() - ev[i]);
    look.colour_matrix = i == 0 && eparam.raw_blend != 0 && demosaic_mode == 1;
    split_raw_bgr_down4(raws[i], scaled_thumbs[i], thumbs[i], bayer, look);
    cv::cvtColor(scaled_thumbs[i], scaled_grays[i], cv::COLOR_BGR2GRAY);
    cv::cvtColor(thumbs[i], thumb_grays[i], cv::COLOR_BGR2GRAY);
    cvtColorBGR2Max(thumbs[i], thumb_maxs[i]);
}

void RAW_HDR::get_warp_matrix(int& skip_fusion) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const auto count = static_cast<std::size_t>(fusion_num);
    const std::size_t last = count - 1;
    // Sized before the loops below, which write by index, partly from several threads.
    for (auto* list : {&thumb_grays, &scaled_grays, &thumb_maxs, &scaled_thumbs, &thumbs, &offset_x, &offset_y})
        list->resize(count);
    for (std::size_t i = 0; i < count; ++i) make_thumbnails(i);

    const Registration reference(scaled_grays[last]);
    // The threads share the reference and its registration, and each writes to its own index
    // alone. Matching the brightness must precede find(), which works on the matched gray.
    parallel_each(ref_id, [&](int exposure) {
        const auto i = static_cast<std::size_t>(exposure);
        calcHistMatchLut(scaled_grays[i], scaled_grays[last]);
        offset_x[i] = cv::Mat::zeros(thumb_h, thumb_w, CV_32FC1);
        offset_y[i] = cv::Mat::zeros(thumb_h, thumb_w, CV_32FC1);
        const auto found = reference.find(scaled_grays[i]);
        homo_matrix[i] = found.value_or(kIdentity);
        if (found)
            get_homo_offset(homo_matrix[i], offset_x[i], offset_y[i]);
        else
            homo_matrix[i][8] = 0;
    });

    // Cleared because the loop appends. It runs after the parallel part, so avg_lum measures the
    // grays already matched to the reference, while avg_lum_gray shows the exposures' own
    // brightness.
    avg_lum.clear();
    avg_lum_gray.clear();
    for (std::size_t i = 0; i < count; ++i) {
        avg_lum.push_back(calcImg_Lum(scaled_grays[i]));
        avg_lum_gray.push_back(calcImg_Lum(thumb_grays[i]));
        const Homography& h = homo_matrix[i];
        PRAX_qv::logPrint(PRAX_qv::kDebug, "gray_adjust %02d avg_lum=%d", static_cast<int>(i), avg_lum[i]);
        PRAX_qv::logPrint(PRAX_qv::kDebug, "homo_matrix[%d]#{%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%6f,%.6f}",
                          static_cast<int>(i), h[0], h[1], h[2], h[3], h[4], h[5], h[6], h[7], h[8]);
    }
    const std::vector<int>& light = avg_lum_gray;
    // Exposures must not get darker toward the reference; equal means pass. With two exposures,
    // light[1] is the reference and the tests coincide. The flag is set but not cleared here, so
    // its starting value is up to the caller.
    if (count > 1 && (light[0] > light[1] || light[0] > light[last] || light[1] > light[last])) skip_fusion = 1;
    if (eparam.raw_blend != 0) blue_mask = find_blue(thumbs[0]);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s out", __func__);
}

} // namespace nyxe
