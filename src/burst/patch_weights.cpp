/*
 * Gives each patch of each frame a weight between 0 and 1 for merging. Both passes first measure
 * all patches of all frames, then derive from them what difference is usual, and only then turn
 * each difference into a weight. The luminance pass writes the weights and the colour pass can
 * only lower them, so luminance has to come first.
 */
#include "burst/patch_weights.h"

#include <algorithm>
#include <array>

#include "base/mat.h"
#include "burst/patch_compare.h"

namespace nyxe::burst {

namespace {

using Differences = std::vector<std::vector<Difference>>; // by frame and patch

} // namespace

void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    const CornerNoise corner(reference.cols, reference.rows);
    // Sized beforehand, so that threads write to separate elements and nothing is reallocated.
    Differences differences(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    each_patch(grid, candidates, [&](std::size_t frame, std::size_t patch, int x, int y, Offset motion) {
        const Luminance other = view_of<const std::int16_t>(candidates[frame].luminance);
        // The motion must keep the patch inside the frame, since the measuring functions do not
        // check their positions.
        const int to_x = x + motion.x, to_y = y + motion.y;
        const PatchMeans means = {mean_luminance(centre, x, y), mean_luminance(other, to_x, to_y),
                                  static_cast<float>(squared_difference<kPatch>(centre, x, y, other, to_x, to_y)) /
                                      kPatchCells};
        // The same floor of 1 that luminance_difference puts under the mean, so black patches are
        // judged by the noise at 1.
        const float variance = noise.variance(std::max(means.own, 1.0f)) * corner.at(x, y);
        differences[frame][patch] = luminance_difference(means, variance);
    });
    const UsualSize usual(differences);
    parallel_each(static_cast<int>(candidates.size()), [&](int frame) {
        const auto i = static_cast<std::size_t>(frame);
        candidates[i].weights.clear();
        // A size of 3 where 1 is usual, with a shift of 12, gives 1 / (1 + 4 + 1), about 0.17.
        for (const Difference& difference : differences[i]) candidates[i].weights.push_back(trust(difference, usual));
    });
}

void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    // By position in the Bayer cell, whose colours are amplified differently.
    std::array<Differences, 4> differences;
    for (Differences& frames : differences)
        frames.assign(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    each_patch(grid, candidates, [&](std::size_t frame, std::size_t patch, int x, int y, Offset motion) {
        // Positions and motion are in cells here; compare_colours doubles them to reach the
        // samples.
        const std::array<PatchMeans, 4> means =
            compare_colours(reference, x, y, candidates[frame].samples, x + motion.x, y + motion.y);
        for (std::size_t k = 0; k < 4; ++k) differences[k][frame][patch] = colour_difference(means[k], noise);
    });
    std::array<UsualSize, 4> usual;
    parallel_each(4, [&](int colour) {
        const auto k = static_cast<std::size_t>(colour);
        usual[k] = UsualSize(differences[k]);
    });
    parallel_each(static_cast<int>(candidates.size()), [&](int frame) {
        const auto i = static_cast<std::size_t>(frame);
        // The most suspicious colour decides: 0.8 from luminance and 0.9, 0.5, 1 and 0.7 from the
        // colours leave 0.5. Without weights from the luminance pass this loop has nothing to
        // lower.
        for (std::size_t k = 0; k < 4; ++k)
            for (std::size_t patch = 0; patch < candidates[i].weights.size(); ++patch)
                candidates[i].weights[patch] =
                    std::min(candidates[i].weights[patch], trust(differences[k][i][patch], usual[k]));
    });
}

} // namespace nyxe::burst
