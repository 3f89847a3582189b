/*
 * Turns the brightness of each exposure at a pixel into its share of the blend. calc_weight_mask
 * builds one lookup table per exposure from the preferences for four or five exposures, looks up
 * each exposure's own sample, and scales the results to a common sum. The tables are finished and
 * the output planes allocated before the rows run in parallel; after that each row writes only its
 * own samples.
 */
#include "nyxa/blend/exposure_weights.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr std::size_t kMostExposures = 5;
// An index from the darkest exposure: the brightest of four, but the second brightest of five.
constexpr std::size_t kFallback = 3; // takes all the weight where no exposure is any good

constexpr Preference kFour[] = {
    {158, Preference::kFlatAbove}, {148, Preference::kBell}, {138, Preference::kBell}, {128, Preference::kFlatBelow}};
constexpr Preference kFive[] = {{138, Preference::kFlatAbove},
                                {138, Preference::kBell},
                                {158, Preference::kBell},
                                {128, Preference::kFlatBelow},
                                {108, Preference::kFlatBelow}};

} // namespace

std::vector<float> build_gaussian_lut(const Preference& preference, int bits) {
    std::vector<float> table(std::size_t{1} << bits);
    for (std::size_t i = 0; i < table.size(); ++i) {
        // The index is brought to 8-bit levels, so `bits` must be at least 8. With 10 bits and
        // centre 158, index 632 gives distance 0 and weight 1; index 504 gives -32 and, on a bell
        // of width 32, exp(-0.5), about 0.61.
        const float distance =
            static_cast<float>(i) / static_cast<float>(1 << (bits - 8)) - static_cast<float>(preference.centre);
        const bool flat = (preference.shape == Preference::kFlatAbove && distance >= 0) ||
                          (preference.shape == Preference::kFlatBelow && distance < 0);
        table[i] = flat ? 1.0f : std::exp(-distance * distance / (2 * preference.width * preference.width));
    }
    return table;
}

std::vector<cv::Mat> calc_weight_mask(const std::vector<cv::Mat>& exposures, int bits) {
    QV_ASSERT(exposures.size() == 4 || exposures.size() == 5);
    const std::size_t count = exposures.size();
    const int white = (1 << bits) - 1;
    std::vector<std::vector<float>> tables;
    for (const Preference& preference : count == 4 ? std::span<const Preference>(kFour) : kFive)
        tables.push_back(build_gaussian_lut(preference, bits));

    std::vector<cv::Mat> weights(count);
    for (cv::Mat& plane : weights) plane.create(exposures[0].size(), CV_16SC1);
    parallel_rows(exposures[0].rows, exposures[0].cols, [&](int y) {
        const std::int16_t* in[kMostExposures];
        std::int16_t* out[kMostExposures];
        for (std::size_t k = 0; k < count; ++k) {
            in[k] = exposures[k].ptr<std::int16_t>(y);
            out[k] = weights[k].ptr<std::int16_t>(y);
        }
        for (int x = 0; x < exposures[0].cols; ++x) {
            float weight[kMostExposures];
            float sum = 0;
            for (std::size_t k = 0; k < count; ++k) {
                // Samples outside 0..white would index past the table, so they are clamped first.
                weight[k] = tables[k][static_cast<std::size_t>(std::clamp<int>(in[k][x], 0, white))];
                sum += weight[k];
            }
            // Truncation can leave the sum a few steps short: at 10 bits, weights 1, 0.5, 0.5 and
            // 0 become 511, 255, 255 and 0, which is 1021 of 1023. When the sum is close to zero
            // the scale is not used.
            const float scale = static_cast<float>(white) / sum;
            for (std::size_t k = 0; k < count; ++k)
                out[k][x] = static_cast<std::int16_t>(sum > 0.0001f ? weight[k] * scale : (k == kFallback ? white : 0));
        }
    });
    return weights;
}

} // namespace nyxe
