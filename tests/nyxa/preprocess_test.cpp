/*
 * Feeds simulated brackets to preprocess and checks the frame set that it leaves. Exposures go
 * through sim::simulate, the records of the capture become set.frames, some tests spoil samples or
 * metadata, and preprocess then sorts the frames, leaving one per exposure in hdr_frames and the
 * burst to merge in mf_frames. Records point at their samples, so a write through as_mat reaches
 * them, and a data pointer still names a frame that was moved. What a check needs of the input is
 * taken before the call, because preprocess changes the set in place. Levels at 10 bits grow by 16
 * on the way to 14.
 */
#include "nyxa/prepare/preprocess.h"

#include <functional>
#include <random>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "nyxa/prepare/odd_frames.h"
#include "raw/exposures.h"
#include "simulator/capture.h"

namespace nyxe {

namespace {

using sim::Exposure;

// Mode 544 is one of those for which black is expected at exactly 16 times the report, so other
// tests can count on 1024 for a black of 64.
DSKMG_Param parameters() {
    DSKMG_Param param;
    param.camerastate = 3;
    param.cameramode = 544;
    param.ai_workmode = 1;
    return param;
}

// The list comes by value, so the caller's order survives, and a fixed seed repeats the same
// shuffle from run to run.
std::vector<Exposure> shuffled(std::vector<Exposure> exposures, unsigned seed) {
    std::shuffle(exposures.begin(), exposures.end(), std::mt19937(seed));
    return exposures;
}

// Rounding forgives errors below half a stop, such as -3.98 for -4. A tiny negative value becomes
// -0, which still compares equal to 0.
std::vector<float> stops(const std::vector<_tag_RAWImage>& frames) {
    std::vector<float> evs;
    for (const _tag_RAWImage& frame : frames) evs.push_back(std::round(frame.ev));
    return evs;
}

} // namespace

TEST(Preprocess, AShuffledBracketComesOutSortedWithTheSharpestReference) {
    const sim::Scene scene = sim::street_scene(640, 528);
    unsigned seed = 1;
    // The seed is raised before it is used, so the twelve captures get seeds 2 to 13. Padding
    // cycles through 16, 0 and 8 in step with the three depths.
    for (const int bayer : {ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR})
        for (const int depth : {10, 12, 14}) {
            sim::CaptureSettings settings;
            // One frame of the burst is steady.
            settings.exposures = shuffled({{-4}, {-2}, {0, 1, 5}, {0, 1, 6}, {0, 1, 0}, {0, 1, 5}, {0, 1, 7}}, ++seed);
            settings.bayer = bayer;
            settings.depth = depth;
            settings.padding = 8 * static_cast<int>(seed % 3);
            sim::SimulatedCapture capture = sim::simulate(scene, settings);
            FrameSet set;
            set.frames = capture.records();
            // Preprocess reorders set.frames, while this copy keeps the order of
            // settings.exposures, so entry i of one describes entry i of the other.
            const std::vector<_tag_RAWImage> given = set.frames;
            DSKMG_Param param = parameters();
            ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);

            EXPECT_EQ(stops(set.frames), (std::vector<float>{-4, -2, 0, 0, 0, 0, 0}));
            EXPECT_EQ(stops(set.hdr_frames), (std::vector<float>{-4, -2, 0}));
            EXPECT_EQ(set.mf_frames.size(), 5u);
            // The buffer address tells which input frame came to lead the burst. It has to be the
            // one without blur, whose place the shuffle decides.
            for (std::size_t i = 0; i < given.size(); ++i)
                if (given[i].data == set.mf_frames[0].data) {
                    EXPECT_EQ(settings.exposures[i].ev, 0) << bayer << " " << depth;
                    EXPECT_EQ(settings.exposures[i].blur, 0) << bayer << " " << depth;
                }
            EXPECT_EQ(set.mf_frames[0].depth, 14);
            EXPECT_EQ(set.mf_frames[0].black_level[3], 1024u);
            // The longest entry of hdr_frames and the leading frame of mf_frames hold the same
            // samples, without a single difference.
            EXPECT_EQ(cv::norm(as_mat(set.hdr_frames[2]), as_mat(set.mf_frames[0]), cv::NORM_INF), 0);
        }
}

// Merges take one level for all of their frames, one of which is a brightened copy of the middle exposure.
TEST(Preprocess, FramesWithBlackLevelsOfTheirOwnComeToShareThem) {
    sim::SimulatedCapture capture =
        sim::simulate(sim::room_scene(640, 528), {.exposures = {{-4}, {-2}, {-2}, {}, {}, {}}, .sensor_gain = 8});
    FrameSet set;
    set.frames = capture.records();
    // Reported levels and samples of a frame rise together, so its light above black stays the
    // same and its report stays true.
    for (const std::size_t frame : {1, 2, 4}) {
        for (std::uint32_t& level : set.frames[frame].black_level) level += frame;
        as_mat(set.frames[frame]) += static_cast<double>(frame);
    }
    // Taken before the call, which rewrites the levels. With black at 64, frame 4 has 68 at 10
    // bits and 68 * 16 = 1088 at 14.
    const std::uint32_t highest = set.frames[4].black_level[0] << 4;
    DSKMG_Param param = parameters();
    ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
    EXPECT_EQ(set.mf_frames.size(), 4u);
    for (const _tag_RAWImage& frame : set.mf_frames) EXPECT_EQ(frame.black_level[0], highest);
}

// Sensors differ, and so do the colours of one. Some camera modes cut a little less than is reported, none cuts less
// than that.
TEST(Preprocess, KeepsTheBlackLevelsThatTheCameraReports) {
    // One level per position of the colour pattern. At 14 bits they become 960, 1024, 1056 and
    // 2080, or 954, 1022, 1054 and 2074 in mode 514. Comparing position by position catches levels
    // that were averaged or swapped.
    const std::array<std::uint32_t, 4> reported = {60, 64, 66, 130};
    struct Case {
        int mode;
        std::array<int, 4> lower; // than reported, at 14 bits
    };
    for (const Case& expected :
         {Case{544, {}}, Case{1625, {}}, Case{1633, {}}, Case{1634, {}}, Case{514, {6, 2, 2, 6}}}) {
        sim::CaptureSettings settings;
        settings.exposures = {{-4}, {}, {}, {}};
        std::copy(reported.begin(), reported.end(), settings.black_levels.begin());
        sim::SimulatedCapture capture = sim::simulate(sim::street_scene(640, 528), settings);
        FrameSet set;
        set.frames = capture.records();
        DSKMG_Param param = parameters();
        param.cameramode = expected.mode;
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        for (const _tag_RAWImage& frame : set.mf_frames)
            for (std::size_t i = 0; i < 4; ++i)
                EXPECT_EQ(static_cast<int>(frame.black_level[i]),
                          static_cast<int>(reported[i]) * 16 - expected.lower[i])
                    << "mode " << expected.mode << ", position " << i;
    }
}

// Black is higher in the last corner of the sensor. The columns above it are as they should be.
TEST(Preprocess, ACornerThatGlowsIsNotTakenForColumns) {
    constexpr int kWidth = 1024, kHeight = 768, kCorner = 64;
    // Index 0 holds the run without the glow and index 1 the run with it. The checks compare the
    // two, so what the scene itself shows there cancels out.
    double above[2], corner[2];
    for (const int glows : {0, 1}) {
        sim::SimulatedCapture capture = sim::simulate(sim::portrait_scene(kWidth, kHeight).dimmed(0.25f),
                                                      {.exposures = {{-4}, {-2}, {}, {}, {}}, .sensor_gain = 16});
        FrameSet set;
        set.frames = capture.records();
        // The glow adds 20 at the corner and fades with distance: beyond about 553 pixels, 20 *
        // exp(-d / 150) is below 0.5 and rounds to 0. The square at the top is at least 705 rows
        // away and gets the same samples in both runs. A correction that took the glow for bright
        // columns would darken it.
        for (const _tag_RAWImage& frame : set.frames)
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    frame.view().at(x, y) += static_cast<std::uint16_t>(
                        std::lround(glows * 20 * std::exp(-std::hypot(kWidth - x, kHeight - y) / 150)));
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        const _tag_RAWImage& frame = set.mf_frames[0];
        const auto light = [&](int top) {
            return cv::mean(as_mat(frame)(cv::Rect(kWidth - kCorner, top, kCorner, kCorner)))[0] - frame.black_level[0];
        };
        above[glows] = light(0);
        corner[glows] = light(kHeight - kCorner);
    }
    // The top square may move by less than one step of the 10-bit input, which is 16 here, while
    // more than half of the glow in the corner has to go.
    EXPECT_NEAR(above[1], above[0], 10);
    EXPECT_LT(corner[1] - corner[0], 100); // of 240
}

// The last rows of a frame may never arrive. In the dark a sensor with black at 0 gives rows like these.
TEST(Preprocess, DoesWithoutTornFrames) {
    // kNone lies past the last index and stands for a capture without a torn frame. It is also
    // above kFirstOfBurst, hence the extra test where mf_frames is counted.
    constexpr std::size_t kFirstOfBurst = 2, kNone = 99;
    const std::vector<Exposure> exposures = {{-4}, {-2}, {}, {}, {}};
    const auto simulated = [&](float black, float light) {
        return sim::simulate(sim::street_scene(640, 528).dimmed(light),
                             {.exposures = exposures, .sensor_gain = 1, .black_levels = {black, black, black, black}});
    };
    for (std::size_t torn : {std::size_t{0}, std::size_t{1}, kFirstOfBurst, std::size_t{4}, kNone}) {
        sim::SimulatedCapture capture = torn == kNone ? simulated(0, 0.01f) : simulated(64, 1);
        FrameSet set;
        set.frames = capture.records();
        const std::vector<_tag_RAWImage> given = set.frames;
        // The records in given are copies, yet the write lands in the samples that set.frames
        // points at. Zero is far below the black of 64 in these captures.
        if (torn != kNone) as_mat(given[torn]).rowRange(300, 528) = 0;
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        // A torn frame leaves the set, so five become four. The burst shrinks from three to two
        // when the torn one belongs to it.
        EXPECT_EQ(set.frames.size(), given.size() - (torn != kNone)) << torn;
        EXPECT_EQ(set.mf_frames.size(), torn >= kFirstOfBurst && torn != kNone ? 2u : 3u) << torn;
        // As kFirstOfBurst is 2, the index below is ref_idx itself. It counts the frames as they
        // were given, a torn one included: with frame 0 torn, the burst still starts at 2.
        const auto place = static_cast<std::size_t>(param.ref_idx);
        EXPECT_EQ(set.reference_source, given[kFirstOfBurst + place - 2].data) << torn;
    }
}

// A bracket takes a darker exposure and two frames of the longest.
TEST(Preprocess, WholeFramesStandInForTornOnesThatAreNeeded) {
    const sim::Scene scene = sim::street_scene(640, 528);
    for (std::size_t torn = 0; torn < 3; ++torn) {
        sim::SimulatedCapture capture = sim::simulate(scene, {.exposures = {{-4}, {}, {}}, .sensor_gain = 1});
        FrameSet set;
        set.frames = capture.records();
        as_mat(set.frames[torn]).rowRange(300, 528) = 0;
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        // The capture has the bare minimum of frames, so a torn one has to be replaced rather than
        // dropped.
        ASSERT_EQ(set.frames.size(), 3u);
        // Measures rows 400 to 527, which lie inside the zeroed part. Rows left at zero would be
        // below black and give a negative light.
        const auto light = [&](std::size_t frame) {
            return cv::mean(as_mat(set.frames[frame]).rowRange(400, 528))[0] - set.frames[frame].black_level[0];
        };
        // Four stops down is 2^-4, or 1/16 of the light, while the two frames of the longest
        // exposure should match.
        EXPECT_NEAR(light(0) / light(2), 1.0 / 16, 0.01) << torn;
        EXPECT_NEAR(light(1) / light(2), 1, 0.05) << torn;
    }
}

// No frame of the burst is whole, and some rows are left in the darker exposure alone.
TEST(Preprocess, FramesThatAreAllTornCompleteEachOther) {
    sim::SimulatedCapture capture =
        sim::simulate(sim::street_scene(640, 528), {.exposures = {{-4}, {-2}, {}, {}}, .sensor_gain = 1});
    // Cloned before rows are zeroed below, so truth keeps the whole frame at 10 bits.
    const cv::Mat truth = as_mat(capture.records()[2]).clone();
    FrameSet set;
    set.frames = capture.records();
    // Rows 0 to 199 remain in both frames and 200 to 399 in the second alone; from 400 on neither
    // has them. The strips checked below start at 0, 200 and 400 and lie within one of these zones
    // each. The last one ends at 528, the height.
    as_mat(set.frames[2]).rowRange(200, 528) = 0;
    as_mat(set.frames[3]).rowRange(400, 528) = 0;
    DSKMG_Param param = parameters();
    ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
    ASSERT_EQ(set.mf_frames.size(), 2u);
    for (const _tag_RAWImage& frame : set.mf_frames)
        for (const int top : {0, 200, 400}) {
            const cv::Range rows(top, top + 128);
            const double light = cv::mean(as_mat(frame).rowRange(rows))[0] - frame.black_level[0];
            // Truth is brought to 14 bits first: a mean of 164 is 100 above black, so a light of
            // 1600 is expected.
            EXPECT_NEAR(light / (16 * (cv::mean(truth.rowRange(rows))[0] - 64)), 1, 0.1) << top;
        }
}

// The strip is over 33 times as wide as it is high. Besides the return code, the count shows that
// neither frame of the burst was dropped.
TEST(Preprocess, TakesWideStrips) {
    sim::SimulatedCapture capture = sim::simulate(sim::dusk_scene(17600, 528), {.exposures = {{-4}, {}, {}}});
    FrameSet set;
    set.frames = capture.records();
    DSKMG_Param param = parameters();
    EXPECT_EQ(preprocess(set, param), KEL_NYXE_OK);
    EXPECT_EQ(set.mf_frames.size(), 2u);
}

// The phone was turned away while one frame was taken, or something else was held before it. It would lead the burst
// for what it alone shows.
TEST(Preprocess, AFrameThatShowsSomethingElseIsNotMerged) {
    constexpr int kWidth = 800, kHeight = 600;
    const std::array<sim::Scene, 4> scenes = {sim::street_scene(kWidth, kHeight), sim::room_scene(kWidth, kHeight),
                                              sim::portrait_scene(kWidth, kHeight), sim::dusk_scene(kWidth, kHeight)};
    enum Odd { kOtherScene, kUpsideDown, kMoved, kWhite, kNone };
    struct Case {
        std::size_t scene;
        Odd odd;
        // An index into set.frames, where 0 is the darker exposure, so 1 to 5 pick a frame of the
        // burst.
        std::size_t place;
        float gain;
    };
    for (const Case& c : {Case{0, kOtherScene, 1, 2},
                          {1, kOtherScene, 3, 16},
                          {2, kOtherScene, 5, 32},
                          {3, kOtherScene, 3, 16},
                          {0, kUpsideDown, 3, 32},
                          {1, kUpsideDown, 1, 16},
                          {2, kUpsideDown, 5, 2},
                          {0, kMoved, 5, 16},
                          {1, kMoved, 1, 2},
                          {2, kMoved, 3, 16},
                          {0, kWhite, 1, 2},
                          {2, kWhite, 3, 16},
                          {0, kNone, 0, 16},
                          {1, kNone, 0, 2},
                          {3, kNone, 0, 32}}) {
        SCOPED_TRACE(testing::Message() << "scene " << c.scene << ", kind " << c.odd << ", frame " << c.place);
        const sim::CaptureSettings settings = {.exposures = {{-4}, {}, {}, {}, {}, {}}, .sensor_gain = c.gain};
        sim::Scene scene = scenes[c.scene];
        if (c.odd == kNone) scene.movers = sim::passers_by(scene, 0.3f); // they are no other scene
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        // The next scene under the same settings: a foreign frame has the right exposure and gain
        // and differs in what it shows.
        sim::SimulatedCapture other = sim::simulate(scenes[(c.scene + 1) % 4], settings);
        FrameSet set;
        set.frames = capture.records();
        // samples is a view of the frame's own buffer and whole a deep copy. The flip and the
        // shift read from the copy because their source and target overlap.
        const cv::Mat samples = as_mat(set.frames[c.place]), whole = samples.clone();
        constexpr int kFar = kWidth / 5;
        if (c.odd == kOtherScene) as_mat(other.records()[c.place]).copyTo(samples);
        // Column x lands on 798 - x and row y on 598 - y. Odd stays odd and even stays even, which
        // keeps the colour pattern in place.
        if (c.odd == kUpsideDown) // but for the edges, where the colours would change places
            cv::flip(whole(cv::Rect(1, 1, kWidth - 2, kHeight - 2)), samples(cv::Rect(0, 0, kWidth - 2, kHeight - 2)),
                     -1);
        // The shift of 160 columns is even, so colours keep their places here too. The last 160
        // columns retain their old samples.
        if (c.odd == kMoved) whole.colRange(kFar, kWidth).copyTo(samples.colRange(0, kWidth - kFar));
        if (c.odd == kWhite) cv::Mat(samples).setTo(1023);
        // With kNone the place is 0, the darker exposure, which is no part of the burst, so the
        // comparison with this pointer holds there as well.
        const std::uint16_t* odd = set.frames[c.place].data;
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        EXPECT_EQ(set.mf_frames.size(), c.odd == kNone ? 5u : 4u);
        for (const _tag_RAWImage& frame : set.mf_frames) EXPECT_NE(frame.data, odd);
    }
}

// Sensors read row by row: somebody else's flash lights some rows of a frame, or all from one on and the frames after
// it. A finger hides a corner. The frames without them show what is there.
TEST(Preprocess, AFrameWithAnotherLightInPartIsNotMerged) {
    constexpr int kWidth = 800, kHeight = 600;
    struct Part {
        std::size_t frame; // of the burst
        cv::Rect where;
        double times;
    };
    const cv::Rect all(0, 0, kWidth, kHeight), band(0, 150, kWidth, 250), lower(0, 250, kWidth, 350),
        corner(550, 0, 250, 250);
    const sim::Scene street = sim::street_scene(kWidth, kHeight), room = sim::room_scene(kWidth, kHeight),
                     dusk = sim::dusk_scene(kWidth, kHeight), portrait = sim::portrait_scene(kWidth, kHeight);
    struct Case {
        const char* name;
        // A reference, so the scenes have to outlive the cases.
        const sim::Scene& scene;
        std::size_t burst;
        std::vector<Part> parts;
        std::vector<std::size_t> merged; // of the burst
    };
    // Lit frames can outnumber the others: in "from some row on" they are three of five, and still
    // the first two are expected. A majority vote would keep the wrong ones.
    for (const Case& c : {Case{"weak band", room, 5, {{1, band, 1.5}}, {0, 2, 3, 4}},
                          {"bright band", street, 5, {{4, band, 16}}, {0, 1, 2, 3}},
                          {"two bands", dusk, 5, {{0, band, 4}, {3, lower, 2}}, {1, 2, 4}},
                          {"last rows", portrait, 5, {{4, lower, 4}}, {0, 1, 2, 3}},
                          {"from some row on", room, 5, {{2, lower, 4}, {3, all, 4}, {4, all, 4}}, {0, 1}},
                          {"one of three", street, 3, {{0, band, 2}}, {1, 2}},
                          {"two of four", dusk, 4, {{1, band, 4}, {2, band, 4}}, {0, 3}},
                          {"finger", portrait, 5, {{2, corner, 0.05}}, {0, 1, 3, 4}},
                          {"finger, twice", room, 5, {{0, corner, 0.05}, {4, corner, 0.05}}, {1, 2, 3}}}) {
        SCOPED_TRACE(c.name);
        std::vector<Exposure> exposures = {{-4}};
        exposures.resize(1 + c.burst);
        sim::SimulatedCapture capture = sim::simulate(c.scene, {.exposures = exposures});
        FrameSet set;
        set.frames = capture.records();
        for (const Part& part : c.parts) {
            // Parts count within the burst, and set.frames has the darker exposure before it,
            // hence the 1.
            const cv::Mat samples = as_mat(set.frames[1 + part.frame])(part.where);
            // Scales the light above the black of 64 and clips at white: at 4 times, 100 becomes 4
            // * 36 + 64 = 208. The result is a matrix of its own first and is then copied back
            // into the frame's buffer.
            cv::Mat(cv::min(samples * part.times + 64 * (1 - part.times), 1023)).copyTo(samples);
        }
        // Expected pointers are collected before the call reorders the set. The comparison ignores
        // order, since the burst is led by whichever frame was chosen as its reference.
        std::vector<const std::uint16_t*> expected, merged;
        for (const std::size_t frame : c.merged) expected.push_back(set.frames[1 + frame].data);
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        for (const _tag_RAWImage& frame : set.mf_frames) merged.push_back(frame.data);
        EXPECT_TRUE(std::ranges::is_permutation(merged, expected)) << merged.size();
    }
}

// It takes two frames to merge. The one without the flash stands in for the other.
TEST(Preprocess, OfTwoFramesTheOneWithoutAFlashIsMergedWithItself) {
    for (const std::size_t lit : {1, 2}) {
        sim::SimulatedCapture capture = sim::simulate(sim::street_scene(800, 600), {.exposures = {{-4}, {}, {}}});
        FrameSet set;
        set.frames = capture.records();
        const cv::Mat rows = as_mat(set.frames[lit]).rowRange(200, 400);
        // The same scaling about black, as 4 * (v - 64) + 64 is 4 * v - 192. Samples from 304 up
        // end at white.
        cv::Mat(cv::min(rows * 4 - 3 * 64, 1023)).copyTo(rows);
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        ASSERT_EQ(set.mf_frames.size(), 2u);
        EXPECT_EQ(cv::norm(as_mat(set.mf_frames[0]), as_mat(set.mf_frames[1]), cv::NORM_INF), 0) << lit;
    }
}

// Who passes close by, lamps on the mains, a hand that shakes, or black that drifts until most of a nearly dark room
// lies below it.
TEST(Preprocess, FramesThatDifferAsUsualAreAllMerged) {
    const sim::Scene street = sim::street_scene(1024, 768), room = sim::room_scene(1500, 1000);
    sim::Scene crowd = street;
    crowd.movers = sim::passers_by(crowd, 0.25f);
    const std::vector<Exposure> pair = {{-4}, {}, {}}, five = {{-4}, {}, {}, {}, {}, {}};
    const std::pair<sim::Scene, sim::CaptureSettings> cases[] = {
        {crowd, {.exposures = pair}},
        {street, {.exposures = pair, .flicker = 0.1f}},
        {street, {.exposures = five, .flicker = 0.1f, .seed = 2}},
        {street, {.exposures = five, .shake = 40}},
        {room, {.exposures = pair, .flicker = 0.1f}},
        {room.dimmed(0.25f), {.exposures = five, .sensor_gain = 24, .black_drift = 3, .seed = 8220}}};
    for (const auto& [scene, settings] : cases) {
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        std::vector<_tag_RAWImage> frames = capture.records();
        sort_by_exposure(frames);
        // The expected vector is false throughout: no frame is flagged as odd. Sorting comes
        // first, so flags refer to the frames in order of exposure.
        EXPECT_EQ(find_odd_frames(frames), std::vector<bool>(frames.size())) << settings.flicker << settings.shake;
    }
}

// It would show through every window that is white in the burst.
TEST(Preprocess, ADarkerExposureOfSomethingElseIsNotFused) {
    for (const std::vector<Exposure>& exposures :
         {std::vector<Exposure>{{-4}, {-2}, {}, {}, {}}, std::vector<Exposure>{{-4}, {}, {}}}) {
        const sim::CaptureSettings settings = {.exposures = exposures, .sensor_gain = 2};
        sim::SimulatedCapture capture = sim::simulate(sim::room_scene(800, 600).dimmed(4), settings);
        sim::SimulatedCapture other = sim::simulate(sim::street_scene(800, 600), settings);
        FrameSet set;
        set.frames = capture.records();
        as_mat(other.records()[0]).copyTo(as_mat(set.frames[0]));
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        // Both captures end with two entries. The first loses its foreign frame and keeps -2 below
        // the burst; the second has no other darker exposure and still needs an entry there.
        ASSERT_EQ(set.hdr_frames.size(), 2u);
        // White of 1023 at 10 bits is 16368 at 14. Four stops down, its light is (16368 - 1024) /
        // 16 = 959, just above the limit of 900. Were nothing white, the mean would be 0 and the
        // check would fail.
        const cv::Mat white = as_mat(set.hdr_frames[1]) >= 1023 << 4;
        EXPECT_GT(cv::mean(as_mat(set.hdr_frames[0]), white)[0] - 1024, 900) << exposures.size(); // 1/16 of white
    }
}

// Signs and windows need the darker exposures, wherever a car has its headlights.
TEST(Preprocess, ADarkerExposureStaysWhenOnlyLampsMove) {
    constexpr int kLamp = 130;
    cv::Mat lamp(kLamp, kLamp, CV_32FC4, cv::Scalar::all(0));
    cv::circle(lamp, {kLamp / 2, kLamp / 2}, kLamp / 2, {20, 20, 20, 1}, cv::FILLED);
    // Capturing the Mat copies its header and shares the samples, so both lamps show the same
    // disc, whatever the argument.
    const auto draw = [lamp](float) { return lamp; };
    sim::Scene scene = sim::street_scene(800, 600);
    scene.movers = {{draw, {70, 200}, {40, 0}}, {draw, {600, 270}, {-40, 0}}};
    sim::SimulatedCapture capture = sim::simulate(scene, {.exposures = {{-4}, {-2}, {}, {}, {}}});
    FrameSet set;
    set.frames = capture.records();
    DSKMG_Param param = parameters();
    ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
    EXPECT_EQ(set.hdr_frames.size(), 3u);
}

// One frame's metadata is another one's.
TEST(Preprocess, SeesWhichExposureAFrameReallyHas) {
    for (const float wrong : {2.0f, 0.5f}) {
        sim::SimulatedCapture capture = sim::simulate(sim::street_scene(640, 528), {.sensor_gain = 8});
        FrameSet set;
        set.frames = capture.records();
        // Frame 4 belongs to the burst. If a doubled gain were believed, it would be the longest
        // exposure by itself and the first frame would come out at -5. A halved gain would leave
        // four frames in the burst.
        set.frames[4].sensorGain *= wrong;
        set.frames[4].totalGain *= wrong;
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK) << wrong;
        EXPECT_EQ(set.mf_frames.size(), 5u);
        EXPECT_NEAR(set.frames[0].ev, -4, 0.01);
    }
}

// Each of these gave a useless picture, or none.
TEST(Preprocess, BelievesTheFramesWhereReportsContradictThem) {
    using Reports = std::vector<_tag_RAWImage>;
    // Changes the reports and leaves the samples alone. The inner lambda copies the offsets
    // because it outlives this call. A negative offset wraps as unsigned and the sum wraps back:
    // 64 + (2^32 - 3) is 61.
    const auto reported_black = [](std::array<int, 7> above) {
        return [=](Reports& frames) {
            for (std::size_t i = 0; i < above.size(); ++i)
                for (std::uint32_t& level : frames[i].black_level) level += static_cast<std::uint32_t>(above[i]);
        };
    };
    const std::pair<const char*, std::function<void(Reports&)>> cases[] = {
        {"shutters in reverse",
         [](Reports& frames) {
             // Swapping from the ends inwards gives frames 5 and 6 the shutters of -2 and -4, and
             // frames 0 and 1 that of the burst.
             for (std::size_t i = 0; i < 3; ++i) std::swap(frames[i].shutter, frames[6 - i].shutter);
         }},
        {"one shutter for all",
         [](Reports& frames) {
             // By these reports there is no darker exposure, so the order can be found from the
             // samples alone.
             for (_tag_RAWImage& frame : frames) frame.shutter = frames[6].shutter;
         }},
        {"shutters inverted",
         [](Reports& frames) {
             // The reciprocal turns a ratio of 1/16 into 16, so the darkest frame claims the
             // longest time.
             for (_tag_RAWImage& frame : frames) frame.shutter = 0.01f / frame.shutter;
         }},
        {"black rises", reported_black({0, 3, 6, 9, 12, 15, 18})},
        {"black falls", reported_black({0, -3, -6, -9, -12, -15, -18})},
        {"black of the burst", reported_black({0, 0, 6, 6, 6, 6, 6})},
    };
    for (const auto& [name, spoil] : cases) {
        sim::SimulatedCapture capture = sim::simulate(sim::street_scene(1024, 768), {.sensor_gain = 16});
        FrameSet set;
        set.frames = capture.records();
        spoil(set.frames);
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK) << name;
        EXPECT_EQ(stops(set.frames), (std::vector<float>{-4, -2, 0, 0, 0, 0, 0})) << name;
        // The tolerance is half a step at 10 bits. An offset of 6, if believed, would give 70 * 16
        // = 1120, which is 96 too high.
        for (const _tag_RAWImage& frame : set.mf_frames) EXPECT_NEAR(frame.black_level[0], 1024, 8) << name;
    }
}

// Exposure values may mean what they like to a camera, as long as the shutter times are true, and sensors drift.
TEST(Preprocess, BelievesReportsThatTheFramesConfirm) {
    sim::SimulatedCapture capture = sim::simulate(sim::street_scene(1024, 768), {.sensor_gain = 16});
    FrameSet set;
    set.frames = capture.records();
    for (std::size_t i = 0; i < 7; ++i) {
        _tag_RAWImage& frame = set.frames[i];
        // The checks still expect -4, -2 and 0, so ev has to be worked out anew and not passed
        // through.
        frame.ev = -frame.ev;
        frame.shutter *= i % 2 == 0 ? 1.04f : 0.96f;
        // Report and samples rise by the same amount and agree. The last frame gets 12, the most,
        // and the burst comes to share its level of 76 * 16 = 1216.
        for (std::uint32_t& level : frame.black_level) level += 2 * i;
        as_mat(frame) += static_cast<double>(2 * i);
    }
    DSKMG_Param param = parameters();
    ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
    EXPECT_EQ(stops(set.frames), (std::vector<float>{-4, -2, 0, 0, 0, 0, 0}));
    for (const _tag_RAWImage& frame : set.mf_frames) EXPECT_EQ(frame.black_level[0], (64u + 12u) << 4);
}

TEST(Preprocess, RefusesWhatIsNoBracket) {
    const sim::Scene scene = sim::street_scene(640, 528);
    // In turn: no darker exposure, a single frame of the longest, four different exposures, and a
    // darker one just 0.3 stops below the burst.
    const std::vector<std::vector<Exposure>> captures = {
        {{}, {}, {}}, {{-2}, {}}, {{-6}, {-4}, {-2}, {}, {}}, {{-0.3f}, {}, {}}};
    for (const auto& exposures : captures) {
        sim::CaptureSettings settings;
        settings.exposures = exposures;
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        FrameSet set;
        set.frames = capture.records();
        DSKMG_Param param = parameters();
        EXPECT_EQ(preprocess(set, param), KEL_NYXE_ERR_INVALID_PARAM) << exposures.size();
        // Conversion to 14 bits comes before the refusal, so a caller must not take a refused set
        // for untouched.
        EXPECT_EQ(set.frames[0].depth, 14);
    }
}

// Several frames of a darker exposure: each exposure keeps a buffer of its own, and entry j of the frames leads it.
TEST(Preprocess, SpareFramesNeverMixWithTheExposures) {
    const sim::Scene scene = sim::street_scene(640, 528);
    const std::vector<std::vector<Exposure>> captures = {
        {{-4}, {-2}, {-2}, {}, {}, {}},   {{-4}, {-2}, {-2}, {-2}, {}, {}},     {{-4}, {-4}, {-2}, {}, {}, {}},
        {{-4}, {-4}, {-2}, {-2}, {}, {}}, {{-4}, {-0.4f}, {-0.4f}, {}, {}, {}}, // nearly as long as the burst: a copy
                                                                                // of it is brightened
    };
    for (const auto& exposures : captures) {
        sim::CaptureSettings settings;
        settings.exposures = exposures;
        settings.sensor_gain = exposures[1].ev > -1 ? 8.0f : 16.0f;
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        FrameSet set;
        set.frames = capture.records();
        DSKMG_Param param = parameters();
        ASSERT_EQ(preprocess(set, param), KEL_NYXE_OK);
        ASSERT_EQ(set.hdr_frames.size(), 3u);
        EXPECT_NEAR(set.frames[0].ev, -4, 0.01);
        // The lists have six frames each, so this is entry 2, the middle exposure: -2 in four of
        // them and -0.4 in the last. In {-4, -4, -2, ...} a spare left in its place would put -4
        // here.
        EXPECT_NEAR(set.frames[1].ev, exposures[exposures.size() - 4].ev < 0 ? exposures[exposures.size() - 4].ev : -2,
                    0.01);
        std::vector<const std::uint16_t*> buffers = {set.frames[0].data, set.frames[1].data};
        for (const _tag_RAWImage& frame : set.mf_frames) buffers.push_back(frame.data);
        // Sorting brings equal pointers side by side, so adjacent_find reaches the end when no
        // buffer occurs twice.
        std::sort(buffers.begin(), buffers.end());
        EXPECT_EQ(std::adjacent_find(buffers.begin(), buffers.end()), buffers.end()) << "a buffer serves twice";
    }
}

} // namespace nyxe
