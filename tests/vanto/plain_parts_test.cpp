// The steps of the plain merge, each by its numbers.
#include <algorithm>
#include <numeric>
#include <vector>

#include <gtest/gtest.h>
#include <opencv2/core.hpp>

#include "base/mat.h"
#include "registration/texture.h"
#include "vanto/plain/burst_denoise.h"
#include "vanto/plain/corner_alignment.h"

namespace nyxe::vanto::plain {

// Checks the plain merge step by step against exact numbers: cutting a frame into tiles, taking
// strengths from the gain, moving and scaling tiles, comparing guides, merging blocks and mending
// weak ones, then shrinking pictures, matching brightness and aligning frames. Flat pictures and
// single bright dots let an expected value follow from one short sum, so a wrong rounding, limit
// or colour shows. The tests share no state and may run in any order. Tiles are sized in samples,
// maps and spans in cells of 2 x 2 samples.
TEST(PlainGrid, CoversEverySizeOnceWithWholeBlocks) {
    for (int cells = 32; cells < 1100; ++cells) {
        const GridSide side(cells);
        int end = 0;
        for (int i = 0; i < side.count(); ++i) {
            const GridSide::Span span = side[i];
            ASSERT_EQ(span.core, end) << cells;
            ASSERT_GE(span.end - span.core, i + 1 < side.count() ? 4 : 8) << cells;
            ASSERT_EQ(span.size % 4, 0) << cells;
            ASSERT_LE(span.size, side.longest());
            // At least kMargin cells lie before the core and exactly kMargin after the end. The
            // margin in front may be longer, so that size can be a multiple of 4.
            ASSERT_GE(span.core - span.begin, kMargin);
            ASSERT_EQ(span.begin + span.size, span.end + kMargin);
            end = span.end;
        }
        ASSERT_EQ(end, cells);
    }
    const MergeGrid grid(4000, 3000);
    // The frame is given in samples, so 2000 x 1500 cells are cut. Of all ways to make 196 tiles,
    // only 14 x 14 covers them with lengths up to 160 and 124.
    EXPECT_EQ(grid.count(), 196);
    EXPECT_EQ(grid.across.longest(), 160);
    EXPECT_EQ(grid.down.longest(), 124);
    // Counted row by row, 73 = 5 x 14 + 3 and 122 = 8 x 14 + 10 are opposite corners of the
    // middle. The four below lie one step outside: 72 in column 2, 81 in column 11, 59 in row 4,
    // 129 in row 9.
    EXPECT_TRUE(grid.is_central(73) && grid.is_central(122));
    EXPECT_FALSE(grid.is_central(72) || grid.is_central(81) || grid.is_central(59) || grid.is_central(129));
}

TEST(PlainMerge, StrengthFollowsTheGain) {
    const struct {
        float base, gain;
        GuideFilter filter;
        int support;
    } cases[] = {{1.2f, 1, GuideFilter::kMedian, 32}, {40, 4, GuideFilter::kMedian, 57},
                 {1.2f, 8, GuideFilter::kBox3, 48},   {1.2f, 12, GuideFilter::kBox5, 41},
                 {100, 64, GuideFilter::kBox5, 82},   {120, 12, GuideFilter::kBox5, 100}};
    for (const auto& c : cases) {
        const MergeGains gains = ComputeMergeGains(c.base, c.gain);
        EXPECT_EQ(gains.filter, c.filter) << c.gain;
        EXPECT_EQ(gains.support, c.support) << c.gain;
    }
    const WeightTable table = BuildMergeWeightTable(1.2f);
    // These fit 255 exp(-place² / 750): place 25 gives 255 x 0.435 = 111, and place 50 gives 255 x
    // 0.036 = 9.
    const std::pair<std::size_t, int> weights[] = {{0, 255}, {10, 223}, {25, 111}, {50, 9}, {100, 0}};
    for (const auto& [place, weight] : weights) EXPECT_EQ(table[place], weight) << place;
    EXPECT_EQ(BuildMergeWeightTable(1000)[511], 0);
}

TEST(PlainTones, ShowLightFromBlackToWhite) {
    const auto lut = BuildToneLut(64);
    EXPECT_EQ(lut[64], 0);
    // The 959 levels above black in 63 steps make 15.2 levels a step, so the first level gets 255
    // x 0.073425 / 15.2 = 1.2, kept as 1.
    EXPECT_EQ(lut[65], 1); // 0.073425 at the first of 63 steps
    EXPECT_EQ(lut[500], 207);
    EXPECT_EQ(lut[1023], 253);
    EXPECT_TRUE(std::is_sorted(lut.begin(), lut.end()));
}

TEST(PlainMerge, NoisierCapturesExcuseMore) {
    // The zone stops growing at 50. 1e20 is beyond any int, so a limit applied only after a
    // conversion to int would come too late.
    const struct {
        float gain;
        int zone;
    } cases[] = {{9.9f, 10}, {74, 18}, {255.5f, 40}, {300, 50}, {1e20f, 50}};
    for (const auto& c : cases) EXPECT_EQ(dead_zone(c.gain), c.zone) << c.gain;
}

TEST(PlainTiles, MoveByWholeCellsAndGetTheGainAboveBlack) {
    cv::Mat frame(64, 80, CV_16UC1); // each sample tells its cell and its place in it
    fill<std::uint16_t>(frame, [](int x, int y) { return 400 * (y / 2) + 4 * (x / 2) + 2 * (y % 2) + x % 2; });
    std::vector<std::uint16_t> samples(40 * 40);
    const View<std::uint16_t> tile(samples.data(), 40, 40);
    const struct {
        double x, y;
        int left, top;
    } cases[] = {{0, 0, -8, -8}, {3.4, -1.6, 4, 8}, {-60, 0.5, 10, 20}, {1, 1, 30, 22}};
    for (const auto& c : cases) {
        // In the second case 3.4 and -1.6 round to 3 and -2 cells, so the tile at (4, 8) starts at
        // cell (7, 6). In the third, -60 puts every column left of the frame and column 0 is
        // repeated, while 0.5 rounds away from zero to 1.
        ExtractBurstTile(view_of<const std::uint16_t>(frame), {1, 0, c.x, 0, 1, c.y, 0, 0, 1}, c.left, c.top, tile);
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 40; ++x) {
                const int col = std::clamp(c.left + x / 2 + static_cast<int>(std::round(c.x)), 0, 39);
                const int row = std::clamp(c.top + y / 2 + static_cast<int>(std::round(c.y)), 0, 31);
                ASSERT_EQ(tile.at(x, y), frame.at<std::uint16_t>(2 * row + y % 2, 2 * col + x % 2)) << x << ' ' << y;
            }
    }
    // The result is black + gain x ((sample << shift) - black), held within 0 to 16383. 164 << 4
    // is 2624, which is 1600 above a black of 1024, and twice that on top of 1024 gives 4224. The
    // last case gives 1024 - 3 x 424 = -248, hence 0.
    const struct {
        int shift, black;
        float gain;
        std::uint16_t from, to;
    } gains[] = {{4, 64, 2, 164, 4224},   {4, 64, 1, 164, 2624},      {0, 1024, 1, 777, 777},
                 {0, 0, 1, 20000, 16383}, {0, 1024, 300, 1024, 1024}, {0, 1024, 3, 600, 0}};
    for (const auto& c : gains) {
        std::ranges::fill(samples, c.from);
        const int black = c.black << c.shift;
        Normaliser({c.shift, {black, black, black, black}}, c.gain).NormalizeTileTo14Bit(tile);
        EXPECT_EQ(samples[0], c.to) << c.gain;
        EXPECT_TRUE(std::ranges::all_of(samples, [&](auto s) { return s == c.to; }));
    }
}

TEST(PlainDifferences, SmoothTheFramesByTheirNoise) {
    raw::ToneGuide tone;
    for (std::size_t i = 0; i < tone.curve.size(); ++i) tone.curve[i] = static_cast<std::uint8_t>(std::min(i, 255ul));
    tone.gains[0] = 2;
    std::vector<std::uint16_t> samples(32 * 32, 0);
    const View<std::uint16_t> tile(samples.data(), 32, 32);
    tile.at(16, 16) = 4000; // position 0, where all counts double
    tile.at(1, 31) = 4000;  // and one at the border, position 3
    std::vector<std::uint8_t> bytes(32 * 32);
    const View<std::uint8_t> guide(bytes.data(), 32, 32);
    // The dot is worth 4000 / 16 x 2 = 500: a ninth of it is 56, a twenty-fifth 20. Averaging has
    // to come before the limit of 255, or the ninth would be 28. The one at the border is worth
    // 250 and counts four times in nine, 111, or nine times in twenty-five, 90.
    const struct {
        GuideFilter filter;
        int reach, single, corner;
    } cases[] = {{GuideFilter::kMedian, 0, 0, 250}, {GuideFilter::kBox3, 2, 56, 111}, {GuideFilter::kBox5, 4, 20, 90}};
    for (const auto& c : cases) {
        const ToneGuides guides(tone, c.filter, 32, nullptr);
        ASSERT_TRUE(guides);
        guides.build(tile, guide);
        for (int y = 10; y < 23; ++y)
            for (int x = 10; x < 23; ++x) {
                const bool near = std::abs(x - 16) <= c.reach && std::abs(y - 16) <= c.reach && (x | y) % 2 == 0;
                ASSERT_EQ(guide.at(x, y), near ? c.single : 0) << c.reach << ": " << x << ' ' << y;
            }
        EXPECT_EQ(guide.at(1, 31), c.corner) << c.reach; // the border counts again
    }
}

TEST(PlainDifferences, PreferTheGreensAndAreCutOff) {
    // The bytes fit this rule: take off the dead zone, halve, round down and stay within 15 of
    // 128. So 12 less 5 is 7 and gives 131, and -3 gives 126. The other colours decide when they
    // differ more than twice as much as the greens: 25 against 10 gives 140, but 20 against 10
    // leaves 133.
    const struct {
        int greens, others, dead_zone, byte;
    } cases[] = {{0, 0, 0, 128},  {40, 40, 10, 143}, {10, 25, 0, 140}, {10, 20, 0, 133},
                 {-3, 0, 0, 126}, {-3, 0, 3, 128},   {12, 0, 5, 131},  {-200, 0, 0, 113}};
    for (const int green : {0, 1})
        for (const auto& c : cases) {
            std::vector<std::uint8_t> reference(8 * 8, 200), other(8 * 8), map(4 * 4);
            if (c.greens > 0) std::ranges::fill(reference, 20);
            const int level = reference[0];
            for (int i = 0; i < 64; ++i) {
                const bool is_green = (i % 2 + i / 8) % 2 == green;
                other[static_cast<std::size_t>(i)] =
                    static_cast<std::uint8_t>(level + (is_green ? c.greens : c.others));
            }
            CompareGuides({reference.data(), 8, 8}, {other.data(), 8, 8}, green, c.dead_zone, {map.data(), 4, 4});
            EXPECT_TRUE(std::ranges::all_of(map, [&](int byte) { return byte == c.byte; })) << c.greens << ' ' << green;
        }
}

TEST(PlainBlocks, CountByTheirDifferences) {
    constexpr int kCells = 32, kBlocks = kCells / 2;
    BlockMerger merger(kCells, kCells, nullptr);
    ASSERT_TRUE(merger);
    // The reference counts 255 against the other frame's weight: 203 gives 1000 + 1000 x 203 / 458
    // = 1443. A sharpness of 128 changes nothing, 102 gives 255 x 102 / 128 = 203, and 153 would
    // give 304 but is held at 256.
    const struct {
        int difference, sharpness, weight;
        std::uint16_t merged;
    } cases[] = {{0, 128, 255, 1500},
                 {-15, 128, 0, 1000},
                 {0, 153, 256, 1501},
                 {0, 102, 203, 1443},
                 {1, 128, 183, 1418}}; // 255 exp(-4 / 12)
    for (const auto& c : cases) {
        std::vector<std::uint16_t> samples[3];
        for (std::size_t i = 0; i < 3; ++i) samples[i].assign(4 * kCells * kCells, i == 1 ? 2000 : 1000);
        std::vector<std::uint8_t> maps[2], ratios(kBlocks * kBlocks, static_cast<std::uint8_t>(c.sharpness));
        maps[0].assign(kCells * kCells, 90);
        maps[1].assign(kCells * kCells, static_cast<std::uint8_t>(kSameTone + c.difference));
        const auto tile = [&](std::size_t i) { return View<std::uint16_t>(samples[i].data(), 2 * kCells, 2 * kCells); };
        const auto map = [&](std::size_t i) {
            return FrameMaps{{maps[i].data(), kCells, kCells}, {ratios.data(), kBlocks, kBlocks}};
        };
        const View<std::uint16_t> tiles[] = {tile(0), tile(1)};
        const FrameMaps both[] = {map(0), map(1)};
        merger.MergeTileBlocks(tiles, both, 0, {BuildMergeWeightTable(12), 1, 32}, tile(2));
        EXPECT_EQ(merger.totals().at(3, 5), c.weight);
        EXPECT_TRUE(std::ranges::all_of(samples[2], [&](int s) { return s == c.merged; })) << c.weight;
    }
}

TEST(PlainBlocks, LeanOnTheirSurroundingsWhereFramesDont) {
    constexpr int kCells = 32;
    std::vector<std::uint16_t> merged(4 * kCells * kCells, 1000), support(64, 0);
    std::vector<std::uint8_t> greens(kCells * kCells, 50);
    const View<std::uint16_t> tile(merged.data(), 2 * kCells, 2 * kCells);
    for (int y = 32; y < 36; ++y) std::fill_n(tile.row(y) + 32, 4, std::uint16_t{2000});
    // Each call mends a fresh copy, because support and greens change between the calls and no
    // result may build on an earlier one.
    const auto refine = [&] {
        std::vector<std::uint16_t> mended = merged;
        RefineWeakBlocks8(tile, {greens.data(), kCells, kCells}, {support.data(), 8, 8},
                          {BuildMergeWeightTable(1.2f), 1, 400}, {mended.data(), 2 * kCells, 2 * kCells});
        return mended[32 * 2 * kCells + 32];
    };
    EXPECT_EQ(refine(), 1618); // three of eight neighbours lie in the bright block: (400 x 1375 + 255 x 2000) / 655
    // Entry (4, 4) of the 8 x 8 supports covers samples 32 to 39 both ways, where the bright block
    // lies. With 300 it lacks 100 of the 400 wanted, and that is the share its surroundings get.
    support[4 * 8 + 4] = 300;
    EXPECT_EQ(refine(), 1905); // (100 x 1375 + 555 x 2000) / 655
    support[4 * 8 + 4] = 400;
    EXPECT_EQ(refine(), 2000);
    support[4 * 8 + 4] = 0;
    for (int y = 16; y < 18; ++y) std::fill_n(greens.begin() + y * kCells + 16, 2, std::uint8_t{200});
    EXPECT_EQ(refine(), 2000); // nothing around it looks the same
}

TEST(SmallRawPictures, ShowLightAsEyesDo) {
    cv::Mat frame(300, 400, CV_16UC1, cv::Scalar(164));
    const auto view = view_of<const std::uint16_t>(frame);
    RawLight light{10, ZBP_RGGB, {64, 64, 64, 64}, {2, 1, 1, 1}};
    const cv::Mat by2 = DownscaleRawBy2(view, light), by4 = DownscaleRawBy4(view, light);
    const cv::Mat by8 = DownscaleRawBy8(view, light);
    EXPECT_EQ(by2.size(), cv::Size(200, 150));
    // Heights are cut down to even numbers: 300 / 4 = 75 becomes 74, and 300 / 8 = 37 becomes 36.
    EXPECT_EQ(by4.size(), cv::Size(100, 74));
    EXPECT_EQ(by8.size(), cv::Size(50, 36));
    EXPECT_EQ(by2.at<std::uint8_t>(9, 9), 6408 >> 6);
    EXPECT_EQ(by4.at<std::uint8_t>(9, 9), 182); // levels 400 of green, 200 of red and 100 of blue
    EXPECT_EQ(by8.at<std::uint8_t>(9, 9), 182);
    light.black = {164, 164, 164, 164};
    EXPECT_EQ(DownscaleRawBy2(view, light).at<std::uint8_t>(9, 9), 0);
    EXPECT_EQ(DownscaleRawBy4(view, light).at<std::uint8_t>(9, 9), 0);
    EXPECT_EQ(DownscaleRawBy8(view, light).at<std::uint8_t>(9, 9), 0);
    // Red and blue change places with the order, and the frame's depth changes nothing.
    frame *= 16;
    // The view reads the frame's own memory, so it sees the scaled samples: 164 x 16 - 1024 = 1600
    // on 14 bits is the same light as 100 on 10. Red now has the last place, and its gain of 2
    // moves there.
    light = {14, ZBP_BGGR, {1024, 1024, 1024, 1024}, {1, 1, 1, 2}};
    EXPECT_EQ(DownscaleRawBy4(view, light).at<std::uint8_t>(9, 9), 182);
    EXPECT_EQ(DownscaleRawBy8(view, light).at<std::uint8_t>(9, 9), 182);
}

TEST(PlainAlignment, MatchesBrightness) {
    Histogram picture{}, reference{};
    for (std::size_t i = 0; i < 100; ++i) {
        picture[i + 50] = 10;
        reference[2 * i + 50] = 10;
    }
    const auto same = BuildHistogramMatchLut(picture, picture, 1000);
    for (int v = 0; v < 256; ++v) EXPECT_EQ(same[static_cast<std::size_t>(v)], std::min(v, 149)) << v;
    const auto brighter = BuildHistogramMatchLut(picture, reference, 1000);
    for (int v = 60; v < 150; ++v) EXPECT_NEAR(brighter[static_cast<std::size_t>(v)], 2 * (v - 50) + 50, 1) << v;
    // The line continues below the first filled level: 2 x (39 - 50) + 50 = 28. At 0 it would
    // reach -50, so the table is held at 0.
    EXPECT_EQ(brighter[39], 28); // the second tenth leads on into the dark
    EXPECT_EQ(brighter[0], 0);
}

TEST(PlainAlignment, FollowsCornersIntoADarkerFrame) {
    const cv::Size size(1024, 768);
    const Homography shake = hand_shake(size, 0, 16, -8);
    cv::Mat reference, darker;
    textured_image(size).convertTo(reference, CV_16U, 40);
    textured_image(size, shake).convertTo(darker, CV_16U, 10);
    const Burst burst = {{view_of<const std::uint16_t>(reference), view_of<const std::uint16_t>(darker)}, 0, {}, {}};
    const Homography found = CornerAlignment(burst, {}).align(0, 2)[1].camera;
    // A shift of 16 and -8 samples is 8 and -4 cells, so the truth is made again for half the
    // size.
    EXPECT_LT(corner_error(found, hand_shake(size / 2, 0, 8, -4), size / 2), 0.5);
}

} // namespace nyxe::vanto::plain
