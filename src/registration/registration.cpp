/*
 * Finds the motion of several images in two parallel passes with a joint decision between them.
 * The first pass gives each image its pyramid and the shifts that could explain it, CameraWays
 * then chooses the starts from those of all images, and the second pass refines each start on the
 * tiles. The noise is measured once, in the reference, and divides every pyramid, so that gray
 * levels stay comparable between them.
 */
#include "registration/registration.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/median.h"
#include "base/parallel.h"
#include "registration/corner_motion.h"

namespace nyxe {

using namespace registration;

namespace {

constexpr int kBlock = 16;          // pixels
constexpr double kCalm = 0.25;      // the share of the blocks that show little but noise
constexpr double kCalmShare = 0.85; // what these show of its variance
constexpr double kRounding = 1.0 / 12;

// Steps that neighbours show in both directions at once, which little but noise makes.
double variance_of_block(const cv::Mat& gray, int left, int top) {
    int squares = 0;
    for (int y = top; y < top + kBlock; ++y) {
        const auto* upper = gray.ptr<std::uint8_t>(y) + left;
        const auto* lower = gray.ptr<std::uint8_t>(y + 1) + left;
        for (int x = 0; x < kBlock; ++x) {
            // Even brightness, a steady slope and an upright or level edge cancel out here.
            // Independent noise leaves four times its variance, hence the 4 in the divisor.
            const int step = upper[x] - upper[x + 1] - lower[x] + lower[x + 1];
            squares += step * step;
        }
    }
    return squares / (4.0 * kBlock * kBlock);
}

double noise_of(const cv::Mat& gray) {
    std::vector<double> variances;
    // A block also reads the row and column after it, so the comparison is strict: 32 rows hold
    // one row of blocks, 33 hold two.
    for (int top = 0; top + kBlock < gray.rows; top += kBlock)
        for (int left = 0; left + kBlock < gray.cols; left += kBlock)
            variances.push_back(variance_of_block(gray, left, top));
    // A lower quartile of 3.4 gives 3.4 / 0.85 = 4 and so a noise of 2. The lower bound keeps a
    // flat image from giving 0, by which pyramid_of would divide.
    return std::sqrt(std::max(quantile(variances, kCalm) / kCalmShare, kRounding));
}

NoisePyramid pyramid_of(const cv::Mat& gray, double noise) {
    cv::Mat image;
    gray.convertTo(image, CV_32F, 1 / noise);
    return noise_pyramid(image);
}

template <class Body> void each_of(std::size_t count, Body&& body) {
    parallel_each(static_cast<int>(count), [&](int i) { body(static_cast<std::size_t>(i)); });
}

} // namespace

// Each member is built from earlier ones, and they are initialised as the class declares them, so
// that order must stay.
Registration::Registration(const cv::Mat& reference)
    : reference_(reference), noise_(noise_of(reference)), tiles_(pyramid_of(reference, noise_)),
      shifts_(tiles_.pictures()) {}

std::optional<Homography> Registration::refine(const cv::Mat& image, const NoisePyramid& frame,
                                               std::optional<Start> start) const {
    // What does not stand out in the picture as a whole may still have corners.
    if (!start) {
        const auto map = CornerMotion(reference_, CornerUser::kRescue).find({image})[0];
        if (!map) return std::nullopt;
        start = Start{*map, {}};
    }
    return tiles_.refine(frame, *start);
}

std::vector<std::optional<Homography>> Registration::find(const std::vector<cv::Mat>& images) const {
    CameraWays ways;
    return find(images, ways);
}

std::vector<std::optional<Homography>> Registration::find(const std::vector<cv::Mat>& images, CameraWays& ways) const {
    std::vector<NoisePyramid> frames(images.size());
    std::vector<Ways> found(images.size());
    each_of(images.size(), [&](std::size_t i) {
        frames[i] = pyramid_of(images[i], noise_);
        found[i] = shifts_.find(frames[i]);
    });
    // Needs the finished first pass of all images, and runs on one thread because `ways` is
    // shared.
    const std::vector<std::optional<Start>> starts = ways.choose(found);
    std::vector<std::optional<Homography>> motions(images.size());
    each_of(images.size(), [&](std::size_t i) { motions[i] = refine(images[i], frames[i], starts[i]); });
    return motions;
}

bool Registration::believes(const cv::Mat& image, const Homography& motion) const {
    const NoisePyramid frame = pyramid_of(image, noise_);
    // The motion is in full-size pixels and has to shrink to the overview: level 2 gives a factor
    // of 1/4.
    return !rather_stays(overview(tiles_.pictures()), overview(frame),
                         enlarged(motion, 1.0 / (1 << overview_level(frame))));
}

} // namespace nyxe
