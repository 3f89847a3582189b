/*
 * Changes local brightness in a gray picture of 10-bit codes. Each code becomes a logarithmic
 * level, the levels give a tone index, and the index gives a gain that fades out in bright pixels
 * and is then smoothed along edges. The last pass expands the codes to 12 bits, multiplies them by
 * the gain and returns to 10 bits through a table that also adds the contrast. The picture itself
 * stays unchanged until that pass, because the earlier steps keep reading it.
 */
#include "nyxa/tone/local_tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "base/guided_filter.h"
#include "base/monotone_curve.h"
#include "base/parallel.h"
#include "nyxa/tone/tone_index.h"

namespace nyxe {

namespace {

// Gains are applied in a 12-bit domain that lies between the encoded and the linear one.
constexpr CurvePoint kExpandPoints[] = {
    {0, 0},      {1, 2},      {2, 4},      {3, 7},      {4, 9},      {5, 11},     {6, 13},     {7, 16},
    {8, 18},     {9, 20},     {10, 22},    {11, 24},    {12, 26},    {13, 28},    {14, 30},    {15, 32},
    {64, 109},   {128, 179},  {192, 246},  {256, 327},  {320, 426},  {384, 542},  {448, 675},  {512, 826},
    {576, 1010}, {640, 1248}, {704, 1536}, {768, 1943}, {832, 2388}, {896, 2887}, {960, 3475}, {1023, 4095}};
constexpr CurvePoint kCompressPoints[] = {{0, 0},      {3, 1},      {6, 2},       {8, 3},      {11, 4},     {13, 5},
                                          {256, 200},  {512, 368},  {768, 488},   {1024, 580}, {1280, 648}, {1536, 704},
                                          {1792, 744}, {2048, 784}, {2304, 820},  {2560, 856}, {2816, 888}, {3072, 916},
                                          {3328, 944}, {3584, 972}, {3840, 1000}, {4095, 1023}};

// Built at the first call and kept for later ones; C++ makes other threads wait until it is
// complete.
const std::vector<std::uint16_t>& dro_core_expand_lut() {
    static const std::vector<std::uint16_t> table = make_table(MonotoneCurve(kExpandPoints), 1024);
    return table;
}

// Derived from the expanding table, which is fetched through its function so that it exists by
// then, whichever of the two is asked for first.
const std::vector<std::uint16_t>& dro_core_compress_lut() {
    static const std::vector<std::uint16_t> table =
        make_inverse_table(dro_core_expand_lut(), 1, 1, kCompressPoints, 4096);
    return table;
}

// From the 12-bit domain back to 10 bits, with the shadows pulled down and the mid-tones lifted on the way.
std::vector<std::uint16_t> output_table(int contrast) {
    // Contrast 20 gives 0.1 and 100 gives 0.5. At 0.5 or less the bend below never reverses the
    // order of two values.
    const double f = 0.005 * (contrast >= 0 && contrast <= 100 ? contrast : 20);
    const std::vector<std::uint16_t>& compress = dro_core_compress_lut();
    std::vector<std::uint16_t> table(compress.size());
    for (int i = 0; i < static_cast<int>(table.size()); ++i) {
        // Both bends vanish at their ends, 0 and 736, then 737 and 4095, so the parts meet and the
        // index stays within the table. With contrast 20, 368 reads the entry of 332 and 2416 that
        // of 2583.
        const int bent = i <= 736 ? i - static_cast<int>(f * (368 - std::abs(i - 368)))
                                  : i + static_cast<int>(f * (1679 - std::abs(i - 2416)));
        table[static_cast<std::size_t>(i)] = compress[static_cast<std::size_t>(bent)];
    }
    return table;
}

// The gain for a tone index: none at 0, and never more than e^x up or down.
class GainCurve {
public:
    // A negative strength counts as 0, where x is 0 and all gains are 1. At 100, x is 2.66 and the
    // gain nears e^2.66, about 14, or its inverse. The scale falls as x grows, so a stronger
    // setting needs a larger index to come as near to its limit.
    explicit GainCurve(int strength) {
        const double x = std::max(strength, 0) * 1.33 * 0.02;
        scale_ = static_cast<float>(kSteps / (1024 * std::pow(x + 0.0625, 0.25)));
        for (int i = 0; i < kSize; ++i)
            table_[static_cast<std::size_t>(i)] =
                static_cast<float>(std::exp(x * std::tanh(static_cast<double>(i - kSize / 2) / kSteps)));
    }

    // Index 0 lands on entry 2560, where the gain is 1. The added half rounds to the nearest
    // entry, and the clamp ends at 5119, the last one that the constructor fills.
    float operator()(float index) const {
        const float place = std::clamp(index * scale_, -kSize / 2.0f, kSize / 2.0f - 1);
        return table_[static_cast<std::size_t>(place + kSize / 2.0f + 0.5f)];
    }

private:
    static constexpr int kSteps = 512; // for each unit of the tangent
    static constexpr int kSize = 10 * kSteps;

    std::array<float, kSize + 1> table_{};
    float scale_;
};

// Bright pixels keep their brightness.
float fade_out(float gain, int value) {
    // The full gain holds up to 384 and none is left from 768 on. Halfway, at 576, a gain of 3
    // becomes 2.
    constexpr int kFull = 384;
    constexpr int kNone = 768;
    const float share = static_cast<float>(std::clamp(kNone - value, 0, kNone - kFull)) / (kNone - kFull);
    return 1 + share * (gain - 1);
}

// Makes every value of a plane from the image's, in floating point.
template <class Function> cv::Mat map_image(const cv::Mat& image, Function&& function) {
    // Rows may be handled at the same time, so `function` must not change anything that the calls
    // share.
    cv::Mat result(image.size(), CV_32FC1);
    parallel_rows(image.rows, image.cols, [&](int y) {
        const auto* row = image.ptr<std::int16_t>(y);
        auto* out = result.ptr<float>(y);
        for (int x = 0; x < image.cols; ++x) out[x] = function(row[x]);
    });
    return result;
}

// The logarithm of every code's brightness, as the tone index takes it.
std::array<float, 1024> level_table() {
    std::array<float, 1024> table;
    // The added 30 keeps the logarithm finite at code 0 and stops tiny differences in the deepest
    // shadows from counting as large ones.
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = 1024 * std::log(static_cast<float>(dro_core_expand_lut()[i]) + 30);
    return table;
}

} // namespace

void dro_core_process(cv::Mat& image, const dro_core_param& param) {
    // The levels don't depend on `param`, so one table serves all calls, while the output table
    // and the gain curve are made anew each time.
    static const std::array<float, 1024> level_of = level_table();
    const std::vector<std::uint16_t>& expand = dro_core_expand_lut();
    const std::vector<std::uint16_t> output = output_table(param.contrast);
    const GainCurve gain_of(param.strength);

    // Values outside 0..1023 would read beyond the table, here and in the last pass.
    cv::Mat levels = map_image(image, [&](int value) { return level_of[static_cast<std::size_t>(value)]; });
    cv::Mat gain = dro_core_tone_index(levels);
    levels.release();
    // `gain` still holds the tone index here; each entry is replaced by its gain in the same
    // plane. The fading goes by the pixel's original code.
    parallel_rows(image.rows, image.cols, [&](int y) {
        const auto* row = image.ptr<std::int16_t>(y);
        auto* out = gain.ptr<float>(y);
        for (int x = 0; x < image.cols; ++x) out[x] = fade_out(gain_of(out[x]), row[x]);
    });

    // Smoothed along the edges of the picture, so that no halo surrounds them.
    const cv::Mat guide = map_image(image, [](int value) { return static_cast<float>(value >> 2); });
    FastGuidedFilter(guide, gain, gain, 2, 4.0, CV_32F, 1);
    parallel_rows(image.rows, image.cols, [&](int y) {
        auto* row = image.ptr<std::int16_t>(y);
        const auto* factor = gain.ptr<float>(y);
        for (int x = 0; x < image.cols; ++x) {
            // Code 512 expands to 826; a gain of 2 makes that 1652, which with contrast 20 takes
            // the compressed value of 1743. The clamp keeps strong gains within the 4096 entries.
            const float value = static_cast<float>(expand[static_cast<std::size_t>(row[x])]) * factor[x];
            row[x] = static_cast<std::int16_t>(output[static_cast<std::size_t>(std::clamp(value, 0.0f, 4095.0f))]);
        }
    });
}

} // namespace nyxe
