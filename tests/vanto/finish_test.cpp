// What VANTO can do with a merged burst beyond merging it.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "base/ovlx_image.h"
#include "kinetta/images.h"
#include "vanto/burst.h"
#include "vanto/colour_guide.h"
#include "vanto/downscale.h"
#include "vanto/last_frame.h"
#include "vanto/pyramid_kernels.h"
#include "vanto/tone.h"
#include "vanto/tone_curve.h"
#include "vanto/valid_area.h"

namespace nyxe::vanto {

namespace {

constexpr int kWidth = 640;
constexpr int kHeight = 480;
constexpr int kBlack = 1024;

struct Frame {
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    View<std::uint16_t> view() { return {samples.data(), kWidth, kHeight}; }
};

const RawLayout kLayout = {0, {kBlack, kBlack, kBlack, kBlack}};

// Black is taken off, so that quotients of two means are quotients of light.
double mean_of(Frame& frame, const cv::Rect& area) {
    return cv::mean(cv::Mat(kHeight, kWidth, CV_16UC1, frame.samples.data())(area))[0] - kBlack;
}

// An NV12 picture.
struct Picture {
    cv::Mat luma = cv::Mat(kHeight, kWidth, CV_8UC1);
    cv::Mat chroma = cv::Mat(kHeight / 2, kWidth / 2, CV_8UC2, cv::Scalar(128, 128));

    // Both pitches are kWidth bytes, since a chroma row holds kWidth / 2 pairs. The image points
    // into the two planes, so the picture must outlive it, and writing through it changes even a
    // const Picture.
    OvlxImage image() const { return {kPixelsNv12, kWidth, kHeight, {luma.data, chroma.data}, {kWidth, kWidth}}; }
    // Copying a Picture plainly would share its pixels, as cv::Mat does; clones are independent.
    Picture copy() const { return {luma.clone(), chroma.clone()}; }
};

} // namespace

TEST(BurstTone, OpensShadowsAndKeepsTheOrderOfBrightness) {
    Frame frame; // steps of light, each a quarter stop brighter
    // Each step is 16 columns wide. Step 0 holds about 15 above black and step 39 about 12600.
    constexpr int kSteps = 40;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            frame.view().at(x, y) =
                static_cast<std::uint16_t>(kBlack + 15000 * std::exp2(0.25 * (x * kSteps / kWidth - kSteps)));
    Frame toned = frame;
    TonemappingBayerResultWithGuided(toned.view(), kLayout, 1, {});
    double before = 0;
    for (int step = 0; step < kSteps; ++step) {
        // The middle 8 of the step's 16 columns, clear of its neighbours: step 3 covers 48 to 63
        // and is read at 52 to 59.
        const cv::Rect area(step * kWidth / kSteps + 4, 200, 8, 80);
        const double now = mean_of(toned, area);
        EXPECT_GE(now, before * 0.92) << step;
        before = now;
        // Steps 9 to 19, about 70 to 394 above black, must more than double; the others need only
        // stay above black.
        EXPECT_GT(now, (step > 8 && step < 20 ? 2 : 0) * mean_of(frame, area)) << step;
    }
}

TEST(BurstTone, LightsFaces) {
    Frame frame;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) frame.view().at(x, y) = x > 200 && x < 400 && y > 100 && y < 400 ? 3500 : 5000;
    Frame plain = frame;
    Frame lit = frame;
    TonemappingBayerResultWithGuided(plain.view(), kLayout, 1, {});
    BurstTone tone;
    // The box surrounds the dark patch, which lies 2476 above black against 3976 around it.
    tone.faces = {{200, 100, 400, 400}};
    TonemappingBayerResultWithGuided(lit.view(), kLayout, 1, tone);
    EXPECT_GT(mean_of(lit, {260, 200, 80, 80}), 1.1 * mean_of(plain, {260, 200, 80, 80}));
    EXPECT_NEAR(mean_of(lit, {20, 200, 80, 80}), mean_of(plain, {20, 200, 80, 80}), 40);
}

// By hand, at the edges and within.
TEST(BurstTone, PyramidKernels) {
    const cv::Mat image = (cv::Mat_<std::int16_t>(4, 5) << 0, 160, 0, -80, 32, //
                           320, 0, 0, 640, 0,                                  //
                           16, 48, 800, 0, 8,                                  //
                           0, 0, 1600, 0, 0);
    const cv::Mat small = PyramidReduceS16(image);
    // Weights 1, 2, 1 in both directions around every second sample, mirrored at the edges. For
    // the 90, row 0 gives (160 + 0 - 80) / 4 = 20 and row 1 gives 640 / 4 = 160; mirroring makes
    // the top result their mean.
    const cv::Mat expected = (cv::Mat_<std::int16_t>(2, 3) << 120, 90, 148, 56, 446, 82);
    EXPECT_EQ(cv::norm(small, expected, cv::NORM_INF), 0) << small;
    const cv::Mat large = PyramidExpandS16((cv::Mat_<std::int16_t>(2, 2) << 0, 101, 10, 20), {4, 3});
    // New samples are means of their neighbours, with halves rounded up: 0 and 101 give 50.5,
    // stored as 51, and the four corners give 32.75, stored as 33. The last column has no right
    // neighbour and repeats the one before.
    const cv::Mat between = (cv::Mat_<std::int16_t>(3, 4) << 0, 51, 101, 101, 5, 33, 61, 61, 10, 15, 20, 20);
    EXPECT_EQ(cv::norm(large, between, cv::NORM_INF), 0) << large;
    const cv::Mat single(1, 1, CV_16SC1, cv::Scalar(-7));
    EXPECT_EQ(PyramidReduceS16(single).at<std::int16_t>(0, 0), -7);
}

TEST(LastFrame, AddsItsLightButNothingThatMoved) {
    Picture reference;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) reference.luma.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(40 + x / 16);
    Picture last = reference.copy();
    last.luma *= 1.5;
    last.chroma.setTo(cv::Scalar(124, 136));
    // With the added light this place would show about 100, so brightness alone can't explain the
    // 30.
    last.luma(cv::Rect(420, 200, 80, 120)).setTo(30); // someone walked in
    const cv::Rect lamp(200, 380, 80, 64);
    reference.luma(lamp) = 200;
    last.luma(lamp) = 220;
    // Copied once the lamp is in, so that picture and reference agree; `before` keeps the state
    // from which the gain is measured.
    const Picture picture = reference.copy();
    const Picture before = reference.copy();
    ASSERT_EQ(LastFrameFusion(reference.image(), last.image(), picture.image()), KEL_NYXE_OK);
    const auto gain = [&](const cv::Rect& area) {
        return cv::mean(picture.luma(area))[0] / cv::mean(before.luma(area))[0];
    };
    EXPECT_NEAR(gain({60, 100, 160, 200}), 1.5, 0.05);
    // The place where something moved is brightened like the rest instead of taking over the 30.
    EXPECT_NEAR(gain({440, 220, 40, 80}), 1.5, 0.1);
    EXPECT_NEAR(gain({220, 396, 40, 32}), 1, 0.02); // bright enough
    EXPECT_NEAR(cv::mean(picture.chroma)[0], 124, 1);
    EXPECT_NEAR(cv::mean(picture.chroma)[1], 136, 1);

    OvlxImage raw = picture.image();
    raw.pixelFormat = KEL_NYXE_RAW14;
    EXPECT_EQ(LastFrameFusion(reference.image(), last.image(), raw), KEL_NYXE_ERR_INVALID_PARAM);
}

// Somebody stands with legs apart: what shows between them has its own new colour, and lends it to neither.
TEST(LastFrame, ColoursStayBesideWhatMoved) {
    for (const int gap : {40, 80}) {
        Picture reference;
        for (int x = 0; x < kWidth; ++x) reference.luma.col(x) = 40 + x / 16;
        const Picture last = reference.copy(), picture = reference.copy();
        const cv::Rect left(400, 160, 64, 200), between(464, 160, gap, 200), right(464 + gap, 160, 64, 200);
        // Two legs and a body across their tops form one dark shape; with gap 40 the opening spans
        // columns 464 to 503.
        for (const cv::Rect& part : {left, right, cv::Rect(400, 120, 128 + gap, 40)}) last.luma(part) = 30;
        const auto colour = [](const Picture& of, const cv::Rect& area) {
            // Chroma has half the size, so the area is halved. Its top 20 chroma rows are skipped
            // to stay clear of the body: the left leg becomes 32 x 80 at (200, 100).
            return of.chroma(cv::Rect(area.x / 2, area.y / 2 + 20, area.width / 2, area.height / 2 - 20));
        };
        colour(last, between) = cv::Scalar(158, 128);
        ASSERT_EQ(LastFrameFusion(reference.image(), last.image(), picture.image()), KEL_NYXE_OK);
        // Of the shift of 30 above neutral, more than 9 must arrive in the opening and less than 6
        // on either leg.
        EXPECT_GT(cv::mean(colour(picture, between))[0], 137) << gap;
        for (const cv::Rect& leg : {left, right}) EXPECT_LT(cv::mean(colour(picture, leg))[0], 134) << gap;
    }
}

// 12 bits to 10, with the curve's ends in place whatever the strengths.
TEST(BurstTone, CurveRisesAndFollowsItsStrengths) {
    cv::Mat ramp(1, 4096, CV_16SC1);
    for (int i = 0; i < 4096; ++i) ramp.at<std::int16_t>(0, i) = static_cast<std::int16_t>(i);
    // Works on a copy of the ramp and checks every curve it makes: it may dip by one between
    // neighbours, must start at 2 or less and must end at 1023. What it returns looks up the
    // output for a 12-bit input.
    const auto curve = [&](const BurstTone& tone) {
        cv::Mat result = ramp.clone();
        ApplyBurstToneCurve(result, tone);
        for (int i = 1; i < 4096; ++i)
            EXPECT_GE(result.at<std::int16_t>(0, i), result.at<std::int16_t>(0, i - 1) - 1) << i;
        EXPECT_LE(result.at<std::int16_t>(0, 0), 2);
        EXPECT_EQ(result.at<std::int16_t>(0, 4095), 1023);
        // The captured Mat shares ownership of its samples, so they outlive this call.
        return [result](int i) { return result.at<std::int16_t>(0, i); };
    };
    BurstTone plain;
    plain.contrastStrength = 0;
    for (const int i : {400, 1024, 2048, 3500}) EXPECT_NEAR(curve(plain)(i), i / 4, 1);
    EXPECT_NEAR(curve({})(1024), 256 - 25, 1); // the contrast that is there by default
    EXPECT_NEAR(curve({})(3072), 768 + 25, 1);
    BurstTone tone = plain;
    tone.gammaStrength = 100;
    EXPECT_NEAR(curve(tone)(1024), 512, 2); // the square root
    EXPECT_LT(curve(tone)(4), 33);          // but no steeper than 32 at the start
    tone.gammaStrength = -100;
    // The square: half of the range becomes a quarter.
    EXPECT_NEAR(curve(tone)(2048), 256, 2);
    tone = plain;
    tone.whiteCut = 20;
    EXPECT_EQ(curve(tone)(3300), 1023);
    EXPECT_NEAR(curve(tone)(1000), 250, 1);
    tone = plain;
    tone.blackOffset = 64;
    // 256 would be 64 without the offset, which is just what the offset takes away.
    EXPECT_LE(curve(tone)(256), 1);
    tone = plain;
    tone.highlightStrength = 50;
    EXPECT_GT(curve(tone)(3072), 900);
}

TEST(BurstTone, FacesEndWhereTheirColourDoes) {
    cv::Mat guide(60, 80, CV_8UC3, cv::Scalar(90, 100, 110)); // as bright as what is beside it
    guide.colRange(40, 80) = cv::Scalar(110, 100, 90);
    cv::Mat mask = cv::Mat::zeros(guide.size(), CV_8UC1);
    // The mask stops 4 columns short of the colour edge at 40; the filter must carry it to 39 but
    // not over to 41.
    mask.colRange(0, 36) = 255; // not quite to the edge
    GuidedFilterColor(guide, mask, 8, 16);
    EXPECT_GT(mask.at<std::uint8_t>(30, 39), 100);
    EXPECT_LT(mask.at<std::uint8_t>(30, 41), 40);
    cv::Mat alone = mask.clone();
    GuidedFilterColor(guide, alone, 0, 16);
    EXPECT_EQ(cv::norm(alone, mask, cv::NORM_INF), 0);
}

TEST(Downscale, PlanesOfEveryCameraPicture) {
    constexpr int kSide = 66; // more than whole pairs of blocks
    const cv::Mat luma(kSide, kSide, CV_8UC1, cv::Scalar(90));
    const cv::Mat first(kSide, kSide, CV_8UC1, cv::Scalar(30)), second(kSide, kSide, CV_8UC1, cv::Scalar(200));
    cv::Mat pairs, swapped, packed(kSide, 2 * kSide, CV_8UC1);
    cv::merge(std::vector{first, second}, pairs);
    cv::merge(std::vector{second, first}, swapped);
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < 2 * kSide; ++x) packed.at<std::uint8_t>(y, x) = x % 2 == 0 ? 90 : x % 4 == 1 ? 30 : 200;
    const struct {
        std::uint32_t format;
        // The loop below takes a pointer and a pitch from all three, so formats with fewer planes
        // repeat one as filler.
        cv::Mat planes[3];
    } cases[] = {{0x501, {packed, packed, packed}}, {0x601, {luma, first, second}},  {0x603, {luma, first, second}},
                 {0x801, {luma, pairs, pairs}},     {0x802, {luma, swapped, pairs}}, {0x803, {luma, pairs, pairs}}};
    for (const auto& c : cases)
        for (int factor = 1; factor <= 8; ++factor) {
            OvlxImage source = {c.format, kSide, kSide, {}, {}};
            OvlxImage target = {0x604, kSide, kSide, {}, {}};
            std::vector<cv::Mat> small(3);
            for (int i = 0; i < 3; ++i) {
                source.planes[i] = c.planes[i].data;
                source.pitches[i] = static_cast<int>(c.planes[i].step);
                // 7 occurs in none of the planes, so it marks what was not written.
                small[static_cast<std::size_t>(i)] = cv::Mat(kSide, kSide, CV_8UC1, cv::Scalar(7));
                target.planes[i] = small[static_cast<std::size_t>(i)].data;
                target.pitches[i] = kSide;
            }
            ASSERT_EQ(DownscaleImageByFactor(source, target, factor), 0);
            // The reduced side is rounded down to an even number: 66 stays 66 at factor 1, and
            // becomes 16 at factor 4 and 8 at factor 8.
            const int side = kSide / (2 * factor) * 2;
            for (std::size_t i = 0; i < 3; ++i) {
                const cv::Mat inside = small[i](cv::Rect(0, 0, side, side));
                EXPECT_EQ(cv::countNonZero(inside != (i == 0 ? 90 : i == 1 ? 30 : 200)), 0) << c.format << factor;
                EXPECT_EQ(cv::countNonZero(small[i] == 7), kSide * kSide - side * side);
            }
        }
    EXPECT_EQ(DownscaleImageByFactor({0x801, 8, 8, {}, {}}, {}, 9), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(DownscaleImageByFactor({KEL_NYXE_RAW14, 8, 8, {}, {}}, {}, 2), kUnsupportedFormat);
}

// Where the chroma samples lie shows only in a picture that changes.
TEST(Downscale, ChromaBetweenItsSamples) {
    constexpr int kSide = 8;
    const cv::Mat luma(kSide, kSide, CV_8UC1, cv::Scalar(90));
    cv::Mat pairs(kSide, kSide / 2, CV_8UC2);
    // Values rise by 20 per pair and by 4 per row, so a result tells which samples it was made of.
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide / 2; ++x)
            pairs.at<cv::Vec2b>(y, x) = {static_cast<std::uint8_t>(20 * x + 4 * y),
                                         static_cast<std::uint8_t>(100 + 20 * x + 4 * y)};
    OvlxImage source = {0x803, kSide, kSide, {luma.data, pairs.data}, {kSide, kSide}};
    const auto reduced = [&](int factor) {
        std::vector<cv::Mat> planes(3);
        OvlxImage target = {0x604, kSide, kSide, {}, {}};
        for (std::size_t i = 0; i < 3; ++i) {
            planes[i] = cv::Mat::zeros(kSide, kSide, CV_8UC1);
            target.planes[i] = planes[i].data;
            target.pitches[i] = kSide;
        }
        EXPECT_EQ(DownscaleImageByFactor(source, target, factor), 0);
        return planes;
    };
    const auto row = [](const cv::Mat& plane, int y) { return std::vector<int>(plane.ptr(y), plane.ptr(y) + kSide); };
    const std::vector<cv::Mat> same = reduced(1), half = reduced(2);
    EXPECT_EQ(row(same[1], 1), (std::vector{4, 4, 24, 14, 44, 34, 64, 54}));
    // Samples 100, 120, 140 and 160 land on the odd columns; the even ones between get means, such
    // as 110 in column 2, and column 0 repeats the first.
    EXPECT_EQ(row(same[2], 0), (std::vector{100, 100, 110, 120, 130, 140, 150, 160}));
    // Row 1 at factor 2 stands for rows 2 and 3, and 8 is the value of row 2 alone. Four columns
    // are written; the rest keep their zeros.
    EXPECT_EQ(row(half[1], 1), (std::vector{8, 28, 48, 68, 0, 0, 0, 0})); // the upper of two rows

    source.pixelFormat = 0x501; // the same bytes as pairs of pixels: luma, first, luma, second
    cv::Mat packed(kSide, 2 * kSide, CV_8UC1, cv::Scalar(90));
    for (int x = 0; x < kSide / 2; ++x) packed.col(4 * x + 1) = 20 * x, packed.col(4 * x + 3) = 100 + 20 * x;
    source.planes[0] = packed.data;
    source.pitches[0] = 2 * kSide;
    const std::vector<cv::Mat> unpacked = reduced(1);
    EXPECT_EQ(row(unpacked[1], 0), (std::vector{0, 10, 20, 30, 40, 50, 60, 60}));
    EXPECT_EQ(row(unpacked[2], 0), (std::vector{100, 100, 110, 120, 130, 140, 150, 160}));
    for (int x = 0; x < kSide; ++x) packed.col(2 * x) = x % 3 == 1 ? 90 : 0;
    const std::vector<cv::Mat> third = reduced(3); // all three columns count
    // Columns 0 to 2 hold 0, 90, 0, hence 30. The reduced side is 8 / 6 * 2 = 2 in whole numbers,
    // so columns 6 and 7 don't count.
    EXPECT_EQ(row(third[0], 0), (std::vector{30, 30, 0, 0, 0, 0, 0, 0}));
    // Each pixel counts with its pair's sample: (0 + 0 + 20) / 3 gives 6 and (20 + 40 + 40) / 3
    // gives 33, both rounded down.
    EXPECT_EQ(row(third[1], 0), (std::vector{6, 33, 0, 0, 0, 0, 0, 0}));
}

// What another frame shows at the edges of the area lies within that frame, and no more is left out than must be.
TEST(ValidArea, OfTurnedAndTiltedFrames) {
    const cv::Size cells(1000, 750);
    const Homography maps[] = {{1, 0, 3, 0, 1, -2, 0, 0, 1},
                               {1, 0.004, -2.5, -0.004, 1, 1.5, 0, 0, 1},
                               {0.995, -0.003, 4, 0.003, 0.995, 2, 0, 0, 1},
                               {1.01, 0, 0, 0, 1.01, 0, 2e-6, -3e-6, 1}};
    for (const Homography& map : maps) {
        // The area is counted in samples, two to a cell, hence the halving and doubling below.
        const __tag_rect area = find_valid_area({{map, {}}}, cells);
        const auto room = [&](double x, double y) { // between what is shown there and each side of the frame
            const cv::Point2d p = map_point(map, {x, y});
            return std::array{p.x, p.y, cells.width - p.x, cells.height - p.y};
        };
        std::array<double, 4> least = {99, 99, 99, 99};
        // Room is taken at 21 points along each side, and the tightest is kept.
        for (int i = 0; i <= 20; ++i) {
            const double x = i * cells.width / 20.0, y = i * cells.height / 20.0;
            least[0] = std::min(least[0], room(area.left / 2, y)[0]);
            least[1] = std::min(least[1], room(x, area.top / 2)[1]);
            least[2] = std::min(least[2], room(area.right / 2, y)[2]);
            least[3] = std::min(least[3], room(x, area.bottom / 2)[3]);
        }
        // With the shift by 3, the right side must come in to about 1994 of 2000, while the left
        // one has room to spare and must stay at 0.
        const bool cut[4] = {area.left > 0, area.top > 0, area.right < 2 * cells.width, area.bottom < 2 * cells.height};
        for (std::size_t side = 0; side < 4; ++side) {
            EXPECT_GE(least[side], -0.1) << side << " of " << map[2];
            // A cut side may waste at most 2.1 cells at its tightest point; for an uncut one the
            // bound is the starting value, which can't be exceeded.
            EXPECT_LE(least[side], cut[side] ? 2.1 : 99.0) << side << " of " << map[2];
        }
    }
}

} // namespace nyxe::vanto
