/*
 * Corrects the black levels of an exposure series by comparing blocks of the darker frames with
 * the averaged blocks of the burst. Each usable darker frame yields, by position of the Bayer
 * cell, a median offset of black and its error; offsets well beyond their error are moved into
 * that frame at once. The offsets are also summed, and where the sum is sure enough, their mean
 * moves the burst's frames last. The burst is averaged before anything moves, so every darker
 * frame meets the same reference.
 */
#include "raw/measured_black.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <vector>

#include "base/median.h"
#include "raw/exposures.h"

namespace nyxe {

namespace {

using Levels = std::array<float, 4>; // by position of the Bayer cell

// The middle of some values, and the standard deviation that their spread gives it.
struct Middle {
    // Overwrites the values with their distances from the median, so the caller cannot use them
    // afterwards.
    explicit Middle(std::vector<float>& values) : value(median(values)) {
        const double count = static_cast<double>(values.size());
        for (float& other : values) other = std::abs(other - value);
        // For Gaussian noise, 1.4826 turns the median distance into a standard deviation, and a
        // median of n values scatters by 1.2533 / sqrt(n) of that: a distance of 2 among 100
        // values gives 0.37.
        error = static_cast<float>(1.4826 * 1.2533 * median(values) / std::sqrt(count));
    }

    float value;
    float error;
};

BlockMeans mean_of(std::span<const BlockMeans> burst) {
    BlockMeans mean = burst[0];
    for (std::size_t block = 0; block < mean.means.size(); ++block)
        for (std::size_t position = 0; position < 4; ++position) {
            float sum = 0;
            for (const BlockMeans& blocks : burst) sum += blocks.means[block][position];
            mean.means[block][position] = sum / static_cast<float>(burst.size());
        }
    return mean;
}

// By how much black typically differs between the frames of the burst.
float drift_of(std::span<const BlockMeans> burst, const BlockMeans& mean) {
    constexpr float kDark = 0.25f; // share of the blocks
    std::vector<float> lights;
    for (std::size_t block = 0; block < mean.means.size(); ++block) lights.push_back(mean.light(block));
    // The quantile gets a copy, because the loop below needs `lights` in the order of the blocks.
    std::vector<float> sorted = lights;
    const float dark = quantile(sorted, kDark);
    float squares = 0;
    for (const BlockMeans& blocks : burst) {
        std::vector<float> differences;
        for (std::size_t block = 0; block < lights.size(); ++block)
            if (lights[block] <= dark) differences.push_back(blocks.light(block) - lights[block]);
        const float difference = median(differences);
        squares += difference * difference;
    }
    // A burst of one frame equals its own mean, so its drift is 0; the lower limit of 1 only keeps
    // the division valid.
    return std::sqrt(squares / static_cast<float>(std::max<std::size_t>(burst.size() - 1, 1)));
}

// What a darker exposure, which has that share of the light, shows of black beside its reported level.
struct Finding {
    Levels above = {};
    Levels error = {};
};

std::optional<Finding> compare(const BlockMeans& darker, const BlockMeans& brightest, float share) {
    constexpr float kLargestShare = 0.5f;
    constexpr float kMostLight = 80; // in the darker one
    constexpr float kDoubt = 0.1f;   // of it: shutters are a little off, and lamps flicker
    constexpr std::size_t kFewest = 20;
    // Written this way round, the test also turns away a share that is NaN.
    if (!(share < kLargestShare)) return {};
    Finding found;
    for (std::size_t position = 0; position < 4; ++position) {
        std::vector<float> values, lights;
        for (std::size_t block = 0; block < darker.means.size(); ++block) {
            const DarkerSample sample(darker.means[block][position], brightest.means[block][position], share);
            if (sample.light > kMostLight) continue;
            values.push_back(sample.black);
            lights.push_back(std::abs(sample.light));
        }
        // One position with too few dark blocks rejects the whole frame, so a finding has all four
        // positions filled.
        if (values.size() < kFewest) return {};
        const Middle middle(values);
        found.above[position] = middle.value;
        // With a median light of 10 the doubt is 1, which outweighs a middle's error of 0.1: the
        // sum is about 1.005.
        found.error[position] = std::hypot(middle.error, kDoubt * median(lights));
    }
    return found;
}

// Returns the most by which a level changes.
int move_black(_tag_RAWImage& frame, BlockMeans& blocks, const Levels& by) {
    int most = 0;
    for (std::size_t position = 0; position < 4; ++position) {
        const int level = static_cast<int>(frame.black_level[position]);
        // Levels are whole and unsigned, so the step is rounded and stops at zero: -3.6 on a level
        // of 2 becomes -2, not -4.
        const int step = std::max(static_cast<int>(std::lround(by[position])), -level);
        frame.black_level[position] = static_cast<std::uint32_t>(level + step);
        // The means lie above black, so they fall by the step really taken, not by the one asked
        // for.
        for (Levels& means : blocks.means) means[position] -= static_cast<float>(step);
        most = std::max(most, std::abs(step));
    }
    return most;
}

} // namespace

int measure_black_levels(std::span<_tag_RAWImage> frames, std::span<BlockMeans> blocks, int burst) {
    constexpr float kSure = 4; // standard deviations
    const std::size_t darker = frames.size() - static_cast<std::size_t>(burst);
    const BlockMeans brightest = mean_of(blocks.subspan(darker));
    const float drift = drift_of(blocks.subspan(darker), brightest);
    Levels sums = {}, errors = {};
    int count = 0;
    for (std::size_t i = 0; i < darker; ++i) {
        const std::optional<Finding> found = compare(blocks[i], brightest, share_of_light(frames[i], frames[darker]));
        if (!found) continue;
        ++count;
        Levels own = {};
        for (std::size_t position = 0; position < 4; ++position) {
            const float above = found->above[position], error = found->error[position];
            sums[position] += above;
            // Variances add up, and drift counts once per frame. Offsets of 2, 3 and 4 with error
            // and drift of 0.5 sum to 9 against 4 * sqrt(1.5) = 4.9, so the burst moves by 3.
            errors[position] += error * error + drift * drift;
            if (std::abs(above) > kSure * error) own[position] = above;
        }
        move_black(frames[i], blocks[i], own);
    }
    if (count == 0) return 0;
    Levels common = {};
    for (std::size_t position = 0; position < 4; ++position)
        if (std::abs(sums[position]) > kSure * std::sqrt(errors[position]))
            common[position] = sums[position] / static_cast<float>(count);
    int most = 0;
    for (std::size_t i = darker; i < frames.size(); ++i)
        most = std::max(most, move_black(frames[i], blocks[i], common));
    return most;
}

} // namespace nyxe
