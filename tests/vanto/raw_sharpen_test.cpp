/*
 * Checks sharpen_structure, KVANTO_RawSharpen and the lookup tables of SharpenTables on frames
 * computed in memory. Most tests build a source Frame, sharpen it into a second one through views
 * and then measure the result: the steepness of an edge, the noise of a flat area, or single
 * samples. Neighbours of one colour lie two samples apart in a row, so comparisons along a row
 * step by two.
 */
#include "vanto/raw_sharpen.h"

#include <cmath>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "nyxe/nyxe.h"
#include "ostrel/ostrel_test.h"
#include "vanto/structure_sharpen.h"

namespace nyxe {

namespace {

constexpr int kWidth = 800;
constexpr int kHeight = 600;

// Owns a zeroed frame whose rows follow each other without padding. The view only points into the
// samples, so it must not outlive the frame.
struct Frame {
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    View<std::uint16_t> view() { return {samples.data(), kWidth, kHeight}; }
};

// Dark on the left, bright on the right, with the noise that is left after merging and denoising.
Frame noisy_edge(double noise) {
    Frame frame;
    std::mt19937 random(7);
    std::normal_distribution<double> spread(0, noise);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            // The ramp is 0 up to x = 397, 0.5 at 400 and 1 from 403 on, so the level goes from
            // 1500 to 4000 within six samples.
            const double ramp = std::clamp((x - kWidth / 2.0) / 6.0 + 0.5, 0.0, 1.0);
            // 16383 is the largest 14-bit value. Without the clamp, strong noise could push a
            // sample below zero, which the unsigned type cannot hold.
            frame.view().at(x, y) =
                static_cast<std::uint16_t>(std::clamp(1500 + 2500 * ramp + spread(random), 0.0, 16383.0));
        }
    return frame;
}

// Steps of two samples compare one colour with itself, and the mean over 200 rows hides the noise.
// Without noise the ramp gives 2500 * 2 / 6, about 833. Falling edges count as 0.
double steepest(Frame& frame) {
    double steepest = 0;
    for (int x = kWidth / 2 - 12; x < kWidth / 2 + 12; ++x) {
        double step = 0;
        for (int y = 200; y < 400; ++y) step += frame.view().at(x + 2, y) - frame.view().at(x, y);
        steepest = std::max(steepest, step / 200);
    }
    return steepest;
}

// Standard deviation over 200 rows of 100 columns, hence 20000 samples. They lie left of x = 300,
// clear of the ramp that starts at 397.
double flat_noise(Frame& frame) {
    double sum = 0, squares = 0;
    for (int y = 200; y < 400; ++y)
        for (int x = 200; x < 300; ++x) {
            sum += frame.view().at(x, y);
            squares += std::pow(frame.view().at(x, y), 2);
        }
    const double mean = sum / 20000;
    return std::sqrt(squares / 20000 - mean * mean);
}

} // namespace

TEST(StructureSharpen, RaisesEdgesAndLeavesFlatNoiseAlone) {
    for (const double noise : {4.0, 30.0}) {
        Frame source = noisy_edge(noise);
        double last = steepest(source);
        // Each strength has to beat the one before by 3 percent, starting from the unsharpened
        // source, while the noise is compared with the source both times.
        for (const int sharpness : {30, 60}) {
            SCOPED_TRACE(::testing::Message() << "noise " << noise << ", sharpness " << sharpness);
            Frame result;
            ASSERT_EQ(sharpen_structure(source.view(), result.view(), 14, sharpness), KEL_NYXE_OK);
            EXPECT_GT(steepest(result), 1.03 * last);
            EXPECT_LT(flat_noise(result), 1.02 * flat_noise(source));
            last = steepest(result);
        }
    }
}

TEST(StructureSharpen, DrawsNoRimAroundALamp) {
    Frame source;
    constexpr std::uint16_t kRow[] = {25, 38, 45, 511, 900, 900}; // of one colour, towards the lamp
    // Every entry covers two columns, one for each colour in the row: x = 304 gives (304 - 300) /
    // 2 = 2 and thus 16 * 45 = 720. Columns left of 300 get the first entry, those from 310 on the
    // last.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            source.view().at(x, y) = static_cast<std::uint16_t>(16 * kRow[std::clamp((x - 300) / 2, 0, 5)]);
    Frame result;
    ASSERT_EQ(sharpen_structure(source.view(), result.view(), 14, 60), KEL_NYXE_OK);
    // The source never falls towards the lamp, so a result below the source's previous sample of
    // that colour would be a dark rim. At x = 304 the result may drop from 720 to 608, but no
    // further.
    for (int x = 290; x < 330; ++x) EXPECT_GE(result.view().at(x, 300), source.view().at(x - 2, 300)) << x;
}

// What the lens and the merge took from hairs and threads comes back, though nothing near them is darker or brighter.
TEST(StructureSharpen, LetsThreadsStandOutMore) {
    for (const int thread : {1700, 2300}) {
        Frame source;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                source.view().at(x, y) = static_cast<std::uint16_t>(x / 2 % 5 == 0 ? thread : 2000);
        Frame result;
        ASSERT_EQ(sharpen_structure(source.view(), result.view(), 14, 60), KEL_NYXE_OK);
        const int contrast = result.view().at(400, 300) - result.view().at(404, 300);
        // Dividing by the signed difference treats dark and bright threads alike: for 1700 the
        // contrast must go below -360, for 2300 above 360.
        EXPECT_GT(contrast / (thread - 2000.0), 1.2) << thread;
    }
}

// The 12-bit frame is the 14-bit one without its two lowest bits. The results must agree to less
// than one 12-bit level on average, of which the shift alone can take up to 0.75 per sample.
TEST(StructureSharpen, EveryDepthSeesTheSamePicture) {
    Frame fine = noisy_edge(4);
    Frame fine_result;
    ASSERT_EQ(sharpen_structure(fine.view(), fine_result.view(), 14, 60), KEL_NYXE_OK);
    Frame coarse;
    for (std::size_t i = 0; i < coarse.samples.size(); ++i) coarse.samples[i] = fine.samples[i] >> 2;
    Frame coarse_result;
    ASSERT_EQ(sharpen_structure(coarse.view(), coarse_result.view(), 12, 60), KEL_NYXE_OK);
    double difference = 0;
    for (std::size_t i = 0; i < coarse.samples.size(); ++i)
        difference += std::abs(fine_result.samples[i] / 4.0 - coarse_result.samples[i]);
    EXPECT_LT(difference / static_cast<double>(coarse.samples.size()), 1.0);
}

TEST(RawSharpen, KeepsTheFrameWhenItCannotWork) {
    const auto plain = [](View<const std::uint16_t> source, View<std::uint16_t> result, int depth, int sharpness) {
        return KVANTO_RawSharpen(source, result, depth, ZBP_RGGB, {.sharpLevel = sharpness});
    };
    Frame source = noisy_edge(4);
    // The plus turns the lambda into a function pointer, so that both entries have one type and
    // the loop can go over them.
    for (const auto sharpen : {+plain, &sharpen_structure}) {
        for (int failing = 1; failing <= 2; ++failing) {
            Frame result;
            platform::memory_fault().arm(failing);
            EXPECT_EQ(sharpen(source.view(), result.view(), 14, 60), KEL_NYXE_ERR_NO_MEMORY);
            EXPECT_EQ(result.samples, source.samples);
        }
        Frame result;
        EXPECT_EQ(sharpen(source.view(), result.view(), 16, 60), KEL_NYXE_ERR_INVALID_PARAM);
        EXPECT_EQ(result.samples, source.samples);
    }
}

TEST(RawSharpen, StrengthFollowsDetailAndBrightness) {
    using vanto::SharpenTables;
    const SharpenTables usual({.sharpLevel = 60, .baseSharpLevel = 60}, 1);
    constexpr int kRise[] = {0, 1, 5, 10, 16, 24, 31, 37, 43, 48, 52, 55, 57, 58, 59, 59, 60};
    for (std::size_t i = 0; i < std::size(kRise); ++i) EXPECT_EQ(usual.inner[i], kRise[i]) << i;
    EXPECT_EQ(usual.outer[20], 24);
    EXPECT_EQ(usual.outer[60], 60);
    // Up to 70 the strength equals the level. Beyond that, 100 gives 70 + 30 * 5 = 220, and 120
    // stops at 255 where the same slope would lead to 320.
    for (const auto& [level, strength] : {std::pair{69, 69}, {70, 70}, {100, 220}, {120, 255}})
        EXPECT_EQ(SharpenTables({.sharpLevel = level, .baseSharpLevel = level}, 1).inner[127], strength);

    for (const auto& [level, gain] : {std::pair{720, 1024}, {721, 1025}, {1000, 1313}, {1292, 1535}, {1293, 1536}})
        EXPECT_EQ(usual.gain[static_cast<std::size_t>(level)], gain) << level;
    for (const auto& [level, gray] : {std::pair{0, 215}, {105, 2}, {106, 0}})
        EXPECT_NEAR(usual.gray[static_cast<std::size_t>(level)], gray, 2) << level;

    // The strongest edges have a strength of their own, and without a knee it is the only one.
    const SharpenTables softer({.sharpLevel = 60, .baseSharpLevel = 20}, 1);
    EXPECT_EQ(softer.inner[58], 60);
    EXPECT_NEAR(softer.inner[92], 20, 4);
    EXPECT_EQ(SharpenTables({.sharpLevel = 60, .baseSharpLevel = 20, .knee = 0}, 1).inner[50], 20);

    // What is going to be brightened later counts as bright, and less of it as dark.
    const SharpenTables lifted({.sharpLevel = 60, .toneLevel = 200}, 1);
    EXPECT_GT(lifted.gain[721], 1200);
    EXPECT_LT(lifted.gray[50], usual.gray[50]);
}

// A single red sample that stands out of an even gray.
TEST(RawSharpen, SamplesMoveAwayFromTheirSurroundings) {
    constexpr struct {
        int gray, apart, x, expected;
    } kCases[] = {{1000, 225, 400, 1295}, // no more than 150 of the 200 count
                  {300, 40, 400, 356},    // little in dark places is much
                  {2000, 90, 400, 2155},  // bright places get more
                  {1000, 45, 400, 1071},
                  {1000, 45, 40, 1062}}; // the border gets less
    for (const int depth : {10, 12, 14})
        for (const auto& [gray, apart, x, expected] : kCases) {
            SCOPED_TRACE(::testing::Message() << depth << " bits, " << gray << " + " << apart << " at " << x);
            // The cases are in 12-bit units: 10 bits scale them by 0.25, 14 bits by 4.
            const double scale = std::exp2(depth - 12);
            Frame source, result;
            std::fill(source.samples.begin(), source.samples.end(), static_cast<std::uint16_t>(gray * scale));
            source.view().at(x, 300) = static_cast<std::uint16_t>((gray + apart) * scale);
            ASSERT_EQ(KVANTO_RawSharpen(source.view(), result.view(), depth, ZBP_RGGB,
                                        {.sharpLevel = 60, .baseSharpLevel = 60}),
                      KEL_NYXE_OK);
            // One 10-bit level is worth 4 units here, so rounding alone calls for a wider
            // tolerance, while at 12 bits the match must be exact.
            EXPECT_NEAR(result.view().at(x, 300) / scale, expected, depth == 10 ? 6 : depth == 12 ? 0 : 1);
            EXPECT_NEAR(result.view().at(x + 20, 300), static_cast<int>(gray * scale), depth == 14 ? 1 : 0);
        }
}

// A frame with its rows for columns comes out as the same picture, up to its edges.
TEST(RawSharpen, TreatsRowsAndColumnsAlike) {
    Frame frame = noisy_edge(400), turned, result, turned_result;
    // Takes the first 360000 samples as 600 rows of 600. Because the frame's own rows have 800,
    // the edge shifts from row to row, which gives the comparison structure along both directions.
    const auto square = [](Frame& whole) { return View<std::uint16_t>(whole.samples.data(), kHeight, kHeight); };
    // Swapping x and y leaves red and blue of RGGB in place and only exchanges the two greens, so
    // the turned frame is still RGGB.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kHeight; ++x) square(turned).at(y, x) = square(frame).at(x, y);
    const SharpenTuning tuning = {.sharpLevel = 60, .baseSharpLevel = 60, .edgeFalloff = false};
    ASSERT_EQ(KVANTO_RawSharpen(square(frame), square(result), 14, ZBP_RGGB, tuning), KEL_NYXE_OK);
    ASSERT_EQ(KVANTO_RawSharpen(square(turned), square(turned_result), 14, ZBP_RGGB, tuning), KEL_NYXE_OK);
    int apart = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kHeight; ++x)
            apart = std::max(apart, std::abs(square(result).at(x, y) - square(turned_result).at(y, x)));
    EXPECT_EQ(apart, 0);
}

TEST(RawSharpen, OnlyTheDeepestShadowsLoseTheirColour) {
    for (const int bayer : {ZBP_RGGB, ZBP_GBRG})
        for (const auto& [level, left] : {std::pair{0, 80}, {50, 33}, {100, 10}}) {
            Frame frame, result;
            const int colours[3] = {2, 1, 0}; // blue
            const std::array<int, 4> blue = bayer_spread(colours, bayer);
            // The colours get 1, 2 and 3 times the base: 40, 80 and 120 in the dark half, 2000 to
            // 6000 in the bright one.
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    frame.view().at(x, y) = static_cast<std::uint16_t>(
                        (x < kWidth / 2 ? 40 : 2000) * (3 - blue[static_cast<std::size_t>(y % 2 * 2 + x % 2)]));
            // Spread within one 2 by 2 cell, which holds all colours. In the source it is 80 in
            // the dark half and 4000 in the bright one.
            const auto range = [&](int x) {
                const auto [least, most] = std::minmax({result.view().at(x, 0), result.view().at(x + 1, 0),
                                                        result.view().at(x, 1), result.view().at(x + 1, 1)});
                return most - least;
            };
            ASSERT_EQ(KVANTO_RawSharpen(frame.view(), result.view(), 14, bayer, {.darkLevel = level}), KEL_NYXE_OK);
            SCOPED_TRACE(level);
            EXPECT_NEAR(range(600), 4000, 2);
            EXPECT_NEAR(range(100), left, 2);
        }
}

} // namespace nyxe
