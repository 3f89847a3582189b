/*
 * Weighs the patches of each candidate against the reference by one ratio: expected noise over
 * expected noise plus what was measured. The luminance pass comes first, as it may also replace a
 * dark patch's motion by the camera's. The colour pass then compares at the motion that was kept
 * and takes the luminance weight as a factor of its noise. Weights and changed motion both stay in
 * the candidates.
 */
#include "burst/plain_weights.h"

#include <algorithm>

#include "base/mat.h"
#include "burst/global_motion.h"
#include "burst/patch_compare.h"

namespace nyxe::burst {

namespace {

// Keeps references to the noise model and the rules, so both must outlive it. corner_ is built
// from luminance_, which therefore has to be declared before it.
class PlainWeights {
public:
    PlainWeights(const Frame& reference, const NoiseModel& noise, const PlainRules& rules)
        : luminance_(view_of<const std::int16_t>(reference.luminance)), samples_(reference.samples), noise_(noise),
          rules_(rules), corner_(luminance_.width(), luminance_.height()) {}

    float by_luminance(Candidate& frame, std::size_t patch, int x, int y) const {
        const float mean = mean_luminance(luminance_, x, y);
        Offset& motion = frame.motion[patch];
        float difference = mean_square(frame, x, y, motion);
        if (frame.camera && mean <= rules_.dark) {
            const Offset camera = patch_motion(*frame.camera, x, y);
            // The camera's motion can point outside the frame, where there is nothing to compare.
            if (inside(x + camera.x, y + camera.y)) {
                const float there = mean_square(frame, x, y, camera);
                // With a slack of 1.35 that falls by 0.05 / 1023 a step, a mean of 50 leaves about
                // 1.348: a difference of 100 gives way to one below 134.8.
                if (there < difference * (rules_.slack - mean * rules_.slack_slope)) {
                    difference = there;
                    motion = camera;
                }
            }
        }
        const float off_centre = corner_.at(x, y) - 1;
        const float variance = rules_.luminance.variance(std::max(mean, static_cast<float>(rules_.least))) *
                               (1 + rules_.corner_noise * off_centre);
        // Without a corner share, a difference as large as the variance gives 1/2 and none gives
        // 1. Corner trust can lift the result above 1.
        return variance * (1 + rules_.corner_trust * off_centre) / (variance + difference);
    }

    // Lowers the weight to what the colour that agrees least deserves.
    float by_colour(const Candidate& frame, std::size_t patch, int x, int y, float weight) const {
        const Offset motion = frame.motion[patch];
        float lowest = 1;
        for (const PatchMeans& colour :
             compare_colours(samples_, x, y, frame.samples, x + motion.x, y + motion.y, rules_.least)) {
            // A variance of 4 and a weight of 0.5 allow a noise of 2; colours 2 apart then give 2
            // / (2 + 4) = 1/3.
            const float noise = sample_variance(noise_, colour.own) * weight;
            lowest = std::min(lowest, noise / (noise + colour.apart * colour.apart));
        }
        return lowest;
    }

private:
    bool inside(int x, int y) const {
        // The last place where a whole patch still fits is the side less kPatch, hence <=.
        return x >= 0 && y >= 0 && x <= luminance_.width() - kPatch && y <= luminance_.height() - kPatch;
    }

    float mean_square(const Candidate& frame, int x, int y, Offset motion) const {
        const Luminance other = view_of<const std::int16_t>(frame.luminance);
        return static_cast<float>(squared_difference<kPatch>(luminance_, x, y, other, x + motion.x, y + motion.y)) /
               kPatchCells;
    }

    Luminance luminance_;
    View<const std::int16_t> samples_;
    const NoiseModel& noise_;
    const PlainRules& rules_;
    CornerNoise corner_;
};

} // namespace

void weigh_plainly(const Frame& reference, const NoiseModel& noise, const PlainRules& rules, bool by_colour,
                   std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.luminance.cols, reference.luminance.rows);
    for (Candidate& frame : candidates) frame.weights.resize(static_cast<std::size_t>(grid.count()));
    const PlainWeights weights(reference, noise, rules);
    // The offset handed in goes unused, since by_luminance may replace it; by_colour reads the
    // motion again from the frame.
    each_patch(grid, candidates, [&](std::size_t i, std::size_t patch, int x, int y, Offset) {
        Candidate& frame = candidates[i];
        const float weight = weights.by_luminance(frame, patch, x, y);
        frame.weights[patch] = by_colour ? weights.by_colour(frame, patch, x, y, weight) : weight;
    });
}

} // namespace nyxe::burst
