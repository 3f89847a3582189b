/*
 * Goes through the same patches twice: the first frame alone teaches the noise, and then all
 * frames tell the blur, which is judged against that noise. load() is therefore called twice for a
 * patch, and from several threads at once.
 */
#include "raw/burst_findings.h"

#include "base/parallel.h"

namespace nyxe::raw {

BurstFindings look_at_patches(const std::vector<cv::Point>& places, cv::Size cells, std::size_t frames,
                              const std::function<bool(std::size_t i, PatchStack& patch)>& load) {
    // A fixed number, so that the grouping of the patches does not depend on the threads.
    constexpr int kGroups = 8;
    BurstFindings found = {{cells.width, cells.height}, BlurMeter(frames)};
    const auto each_patch = [&](std::size_t shown, auto&& body) {
        parallel_each(kGroups, [&](int group) {
            PatchStack patch(shown);
            for (auto i = static_cast<std::size_t>(group); i < places.size(); i += kGroups)
                if (load(i, patch)) body(static_cast<std::size_t>(group), places[i], patch);
        });
    };
    // Each group learns into a copy of its own, taken while there is nothing in it yet, so no
    // patch counts twice.
    std::vector<PatchNoise> noises(kGroups, found.noise);
    each_patch(1, [&](std::size_t group, const cv::Point& place, const PatchStack& alone) {
        noises[group].learn(place.x, place.y, alone);
    });
    for (const PatchNoise& noise : noises) found.noise.learn(noise);
    found.noise.settle();
    std::vector<BlurMeter> meters(kGroups, found.blur);
    each_patch(frames, [&](std::size_t group, const cv::Point& place, const PatchStack& patch) {
        const ColourValues variances = found.noise.at(place.x, place.y, patch);
        if (stood_still(patch, variances)) meters[group].add(patch, variances);
    });
    for (const BlurMeter& meter : meters) found.blur.add(meter);
    return found;
}

} // namespace nyxe::raw
