/*
 * Picks corners from the reference once, follows them into each image and fits one homography per
 * image to the pairs found; the rules of the chosen user steer both tracking and fit.
 */
#include "registration/corner_motion.h"

#include "base/log.h"
#include "base/parallel.h"
#include "registration/ransac.h"

namespace nyxe {

using namespace registration;

CornerMotion::CornerMotion(const cv::Mat& reference, CornerUser user)
    : user_(user), tracker_(reference, corner_rules(user).track) {
    if (corner_rules(user).tells)
        PRAX_qv::logPrint(PRAX_qv::kDebug, "ref img valid point =%d ", static_cast<int>(tracker_.corners().size()));
}

std::vector<std::optional<Homography>> CornerMotion::find(const std::vector<cv::Mat>& images) const {
    const CornerRules& rules = corner_rules(user_);
    std::vector<std::optional<Homography>> motions(images.size());
    // Each call writes only the element of its own image, in a vector sized beforehand, so the
    // parallel calls need no lock and the results keep the order of the images.
    parallel_each(static_cast<int>(images.size()), [&](int i) {
        const auto index = static_cast<std::size_t>(i);
        const Tracks tracks = tracker_.track_frame(images[index]);
        if (rules.tells)
            PRAX_qv::logPrint(PRAX_qv::kDebug, "cur img %d valid point =%d count=%d", i,
                              static_cast<int>(tracks.pairs.size()), tracks.followed);
        motions[index] = ransac_homography(rules.fit, tracks.pairs, tracker_.size());
    });
    return motions;
}

} // namespace nyxe
