/*
 * Turns network scores into probabilities and mask bytes, and steadies a mask over time. The
 * conversions work pixel by pixel across the class planes, mostly in place, so raw scores are gone
 * afterwards. PARTIS_SmoothMask alone carries state: it compares each mask with `prevMask` and
 * leaves its own result there for the next picture.
 */
#include "partis/scores.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kinetta/images.h"
#include "partis/partis.h"
#include "partis/state.h"

namespace nyxe::partis {

// A score of 0 gives 127.5 before truncation. For a very negative score the exponential becomes
// infinite and the result 0.
std::uint8_t score_to_byte(float score) { return truncate<std::uint8_t>(255.0 / (1.0f + std::exp(-score))); }

void PARTIS_ScoresToMask(const PARTIS_Engine& engine, const float* scores, std::uint8_t* mask) {
    // Some networks end in probabilities already. A second sigmoid would squeeze them: 0.9 would
    // become about 0.71.
    const bool ready = engine.nets[0]->outputs()[0].isProbability;
    std::transform(scores, scores + engine.output_pixels(), mask, ready ? probability_to_byte : score_to_byte);
}

void PARTIS_SoftmaxClasses(float* scores, std::size_t pixels, std::uint32_t classes) {
    if (classes == 2) {
        for (std::size_t i = 0; i < pixels; ++i) {
            const float lead = scores[i] - scores[pixels + i];
            // The exponent is never above 0, so nothing overflows. Scores 3 and 1 give a lead of
            // 2, 0.135 here, and probabilities of 0.881 and 0.119.
            const float other = std::exp(-std::abs(lead)); // the likelier class has 1
            const float first = (lead >= 0 ? 1.0f : other) / (1.0f + other);
            scores[i] = first;
            scores[pixels + i] = 1.0f - first;
        }
        return;
    }
    for (std::size_t i = 0; i < pixels; ++i) {
        // Subtracting the largest score makes the largest exponential 1. Scores of 100, 99 and 98
        // would overflow a float directly, but become 1, 0.368 and 0.135, and the first class gets
        // 0.665.
        float most = scores[i];
        for (std::uint32_t c = 1; c < classes; ++c) most = std::max(most, scores[c * pixels + i]);
        float sum = 0;
        for (std::uint32_t c = 0; c < classes; ++c)
            sum += scores[c * pixels + i] = std::exp(scores[c * pixels + i] - most);
        for (std::uint32_t c = 0; c < classes; ++c) scores[c * pixels + i] /= sum;
    }
}

void PARTIS_SoftmaxWinner(float* scores, std::size_t pixels, std::uint32_t classes) {
    for (std::size_t i = 0; i < pixels; ++i) {
        std::uint32_t winner = 0;
        // On a tie the lower class wins.
        for (std::uint32_t c = 1; c < classes; ++c)
            if (scores[c * pixels + i] > scores[winner * pixels + i]) winner = c;
        const float most = scores[winner * pixels + i];
        float sum = 0;
        for (std::uint32_t c = 0; c < classes; ++c) sum += std::exp(scores[c * pixels + i] - most);
        // The winner's own exponential is 1, hence 1 / sum. The sum had to be complete before this
        // loop overwrites the scores.
        for (std::uint32_t c = 0; c < classes; ++c) scores[c * pixels + i] = c == winner ? 1.0f / sum : 0.0f;
    }
}

void spread_first_class(float* scores, std::size_t pixels, std::uint8_t* mask) {
    // The softmax of two classes, written as a sigmoid of their difference. The second plane keeps
    // its raw scores.
    for (std::size_t i = 0; i < pixels; ++i) scores[i] = 1.0f / (1.0f + std::exp(scores[pixels + i] - scores[i]));
    const auto [least, most] = std::minmax_element(scores, scores + pixels);
    const float low = *least;
    const float range = *most - low;
    // A flat picture has no range to spread and gives a mask of zeros. Otherwise, with 0.2 to 0.7,
    // the factor is 510. At least one pixel is needed, as both ends are read from the plane.
    const float factor = range > 0 ? 255.0f / range : 0.0f;
    std::transform(scores, scores + pixels, mask,
                   [=](float value) { return truncate<std::uint8_t>(factor * (value - low)); });
}

std::int32_t PARTIS_SmoothMask(PARTIS_Engine& engine, std::uint8_t* mask) {
    constexpr std::int32_t kOff = 5;
    constexpr int kFaint = 64; // what is below after smoothing is nobody
    if (!engine.smoothEnabled || !engine.prevMask) return kOff;
    const std::size_t pixels = engine.output_pixels();
    std::uint8_t* before = engine.prevMask.data();
    // The first mask has nothing to be compared with, so it passes unchanged and only starts the
    // history.
    if (std::exchange(engine.firstFrame, false)) {
        std::copy_n(mask, pixels, before);
        return 0;
    }
    if (engine.outputWidth % 2 != 0 || engine.outputHeight % 2 != 0) return kPartisOddSize;
    const auto steady = take<std::uint8_t>(pixels, engine.memMgr);
    const auto work = take<std::uint8_t>(pixels, engine.memMgr);
    std::transform(mask, mask + pixels, before, steady.data(), [](int now, int then) {
        const auto unsure = [](int value) { return value >= 49 && value <= 239; };
        const int change = std::abs(now - then);
        // A clear change between two unsure values keeps the old one: 120 after 100 stays 100.
        if (change >= 10 && unsure(now) && unsure(then)) return static_cast<std::uint8_t>(then);
        // Other changes of 10 to 100 are halved, so 20 after 80 gives 50. Smaller ones and jumps
        // such as 0 to 255 take the new value at once.
        return static_cast<std::uint8_t>(change >= 10 && change <= 100 ? (now + then) >> 1 : now);
    });
    const auto width = static_cast<std::int32_t>(engine.outputWidth);
    const auto height = static_cast<std::int32_t>(engine.outputHeight);
    // The filters pass the picture back and forth: the median goes from `steady` to `mask`, the
    // blur from `mask` to `steady`.
    std::int32_t result = kinetta_Median3x3(steady.data(), mask, width, height);
    if (result == 0) result = kinetta_GaussianBlur5x5(mask, steady.data(), work.data(), width, height);
    if (result != 0) return result;
    std::transform(steady.begin(), steady.end(), mask,
                   [](std::uint8_t value) { return value < kFaint ? std::uint8_t{0} : value; });
    // The history is the smoothed mask, so earlier pictures keep acting through it. After a failed
    // filter it stays as it was.
    std::copy_n(mask, pixels, before);
    return 0;
}

} // namespace nyxe::partis
