#include "nyxa/deghost/bright_ghosts.h"

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "nyxa/denoise/purple_fringe.h"
#include "raw/raw_filters.h"

namespace nyxe {

namespace {

// The mask with wide soft edges, enlarged to `size`.
cv::Mat soft_mask(const cv::Mat& mask, cv::Size size) {
    cv::Mat soft;
    cv::boxFilter(mask, soft, CV_8U, {9, 9});
    cv::resize(soft, soft, size, 0, 0, cv::INTER_LINEAR);
    return soft;
}

} // namespace

void mend_bright_ghosts(std::vector<cv::Mat>& darker, const cv::Mat& bright_ghosts, int bayer,
                        const effect_param& tuning, cv::Mat& work) {
    constexpr int kBits = 14;
    cv::Mat& shown = darker.back();
    reduce_purple_mask(shown, bright_ghosts, bayer, tuning.purple_reduce_low);
    if (darker.size() > 1)
        reduce_purple_mask(darker[darker.size() - 2], bright_ghosts, bayer, tuning.purple_reduce_low2);
    if (cv::countNonZero(bright_ghosts) == 0) return;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC begin");
    raw_GIC(shown, work, soft_mask(bright_ghosts, shown.size() / 2), kBits, bayer);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC end");
}

} // namespace nyxe
