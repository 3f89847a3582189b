/*
 * Reduces purple fringes in the brightest frame of `darker` and the one before it, then runs
 * raw_GIC on the brightest where the mask is set; `darker` must not be empty.
 */
#include "nyxa/deghost/bright_ghosts.h"

#include "base/log.h"
#include "nyxa/denoise/purple_fringe.h"
#include "raw/raw_filters.h"

namespace nyxe {

void mend_bright_ghosts(std::vector<cv::Mat>& darker, const cv::Mat& bright_ghosts, int bayer,
                        const effect_param& tuning, cv::Mat& work) {
    constexpr int kBits = 14;
    cv::Mat& shown = darker.back();
    reduce_purple_mask(shown, bright_ghosts, bayer, tuning.purple_reduce_low);
    if (darker.size() > 1)
        reduce_purple_mask(darker[darker.size() - 2], bright_ghosts, bayer, tuning.purple_reduce_low2);
    if (cv::countNonZero(bright_ghosts) == 0) return;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC begin");
    // The mask is made at half the frame's size, one value for each Bayer cell.
    raw_GIC(shown, work, soften_mask(bright_ghosts, 9, shown.size() / 2), kBits, bayer);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC end");
}

} // namespace nyxe
