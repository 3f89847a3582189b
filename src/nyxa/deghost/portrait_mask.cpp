#include "nyxa/deghost/portrait_mask.h"

#include "base/log.h"
#include "base/result.h"

namespace nyxe {

int get_portrait_mask(const cv::Mat& thumb, const faceInfo&, cv::Mat&) {
    QV_ASSERT(thumb.type() == CV_8UC3);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "no person segmentation in this build");
    return kUnavailable;
}

} // namespace nyxe
