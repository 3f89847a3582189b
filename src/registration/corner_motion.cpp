#include "registration/corner_motion.h"

#include "base/parallel.h"
#include "registration/ransac.h"
#include "registration/track.h"

namespace nyxe {

using namespace registration;

CornerMotion::CornerMotion(const cv::Mat& reference, CornerUser user) : reference_(reference), user_(user) {}

std::vector<std::optional<Homography>> CornerMotion::find(const std::vector<cv::Mat>& images) const {
    const ReferenceFeatures features = track_features(reference_);
    std::vector<std::optional<Homography>> motions(images.size());
    parallel_each(static_cast<int>(images.size()), [&](int i) {
        const auto index = static_cast<std::size_t>(i);
        motions[index] = ransac_homography(track_frame(features, images[index]), reference_.size());
    });
    return motions;
}

} // namespace nyxe
