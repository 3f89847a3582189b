/*
 * Runs the burst merge on simulated raw captures and judges it by picture scores, exact samples,
 * log text or result codes. record_of turns a capture into the record that lumfa_run takes; the
 * run writes the picture into the frames the record points to, and reports croprect and idxref in
 * the record itself. Because frames are changed in place, tests work on copies of a capture and
 * keep the original samples wherever they need to compare. Tests that compute expected pixels look
 * only inside croprect, so it must be read after the run.
 */
#include "lumfa/lumfa.h"

#include <cerrno>

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "base/bayer.h"
#include "base/mat.h"
#include "base/raw_format.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

namespace nyxe {

namespace {

// The record and the frames point into the capture's own samples, so the capture must outlive
// both, and a run changes it. Black level, white balance and sensor gain are taken from frame 0
// and stand for the whole burst.
md record_of(sim::SimulatedCapture& capture, std::vector<_tag_RAWImage>& frames) {
    frames = capture.records();
    md record;
    record.stepmask = kLumfaMerge;
    record.idxref = 0;
    record.count = static_cast<std::int32_t>(frames.size());
    for (std::size_t i = 0; i < frames.size(); ++i) record.input[i] = capture.descriptor(static_cast<int>(i));
    for (std::size_t i = 0; i < 4; ++i) record.blacklevel[i] = static_cast<std::int32_t>(frames[0].black_level[i]);
    // The frame lists its gains in the opposite order to the record, so index 2 goes first.
    // Copying them straight would swap the two outer colours.
    record.wbbgr = {frames[0].awb_gain[2], frames[0].awb_gain[1], frames[0].awb_gain[0]};
    record.sensorgain = frames[0].sensorGain;
    record.csvar = 4.0f;
    return record;
}

// Two copies are needed because the run overwrites the samples of frame 0: work receives the
// merged picture, while untouched still has the noisy one that the score compares it with.
sim::PictureScore merge(const sim::SimulatedCapture& capture, std::uint32_t spatial) {
    sim::SimulatedCapture work = capture;
    sim::SimulatedCapture untouched = capture;
    std::vector<_tag_RAWImage> frames;
    md record = record_of(work, frames);
    record.spatial = spatial;
    if (spatial == 0) record.csvar = 16.0f; // single frequencies scatter more than the mean of a patch
    EXPECT_EQ(lumfa_run(record), KEL_NYXE_OK);
    return sim::score(sim::picture(frames[0]), sim::picture(untouched.records()[0]), capture.truth(0),
                      &record.croprect);
}

sim::Scene dark_street(int width, int height) { return sim::street_scene(width, height).dimmed(0.125f); }

} // namespace

TEST(Lumfa, SixFramesLoseNoiseAndKeepDetailInBothDomains) {
    const sim::SimulatedCapture capture = sim::simulate(dark_street(1024, 768), sim::burst(6));
    // 1 merges by patches in the picture, 0 by frequencies. Both have to meet the same limits.
    for (const std::uint32_t spatial : {1u, 0u}) {
        SCOPED_TRACE(spatial);
        const sim::PictureScore score = merge(capture, spatial);
        // The next test equates 2.3 with noise falling by 1.3, which fits decibels: 20 *
        // log10(1.3) is 2.28. So 6.0 asks for half the noise, where a perfect mean of six frames
        // would reach the square root of 6, about 2.45 times less, or 7.8.
        EXPECT_GT(score.gain, 6.0);
        EXPECT_GT(score.detail, 0.8);
    }
}

TEST(Lumfa, TwoFramesHelpAndMovingThingsLeaveNoGhost) {
    sim::Scene scene = dark_street(1026, 770); // 2 mod 4 in both directions, in every Bayer order
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    for (const int bayer : {ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR}) {
        SCOPED_TRACE(bayer);
        sim::CaptureSettings settings = sim::burst(2);
        settings.bayer = bayer;
        const sim::PictureScore score = merge(sim::simulate(scene, settings), 1);
        // A perfect mean of two frames lowers noise by the square root of 2, which is 3.0
        // decibels, so 2.3 leaves little room for patches that are not merged.
        EXPECT_GT(score.gain, 2.3); // noise falls by 1.3
        EXPECT_LT(score.worse, 0.005);
    }
}

TEST(Lumfa, RefusesBadRecordsAndLeavesTheirFramesAlone) {
    const sim::SimulatedCapture capture = sim::simulate(dark_street(640, 528), sim::burst(2));
    // Starts from a fresh copy each time, so one fault can't carry over into the next. The samples
    // are compared as well, because a refusal has to come before anything is written to the
    // frames.
    const auto run = [&](auto&& spoil) {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        md record = record_of(work, frames);
        spoil(record);
        const int result = lumfa_run(record);
        EXPECT_EQ(work.frames[0].samples, capture.frames[0].samples);
        return result;
    };
    // Each entry spoils a record that would otherwise run. Some concern how frames relate: frame 1
    // two rows shorter than frame 0, or both using the same memory. The last shortens both frames
    // alike, so that the height of 400 itself is refused and not a mismatch. The pitch entry gives
    // a row as many bytes as it has samples, half of what 16-bit samples take.
    const std::vector<std::function<void(md&)>> faults = {
        [](md& r) { r.count = 0; },
        [](md& r) { r.count = 17; },
        [](md& r) { r.tilesize = 48; },
        [](md& r) { r.csvar = 0; },
        [](md& r) { r.sensorgain = NAN; },
        [](md& r) { r.wbbgr[1] = 0; },
        [](md& r) { r.blacklevel[2] = -1; },
        [](md& r) { r.whitelevel[0] = 40000; },
        [](md& r) { r.input[0].pixelFormat = 0x701; },
        [](md& r) { r.input[1].height -= 2; },
        [](md& r) { r.input[1].planes[0] = nullptr; },
        [](md& r) { r.input[1].planes[0] = r.input[0].planes[0]; },
        [](md& r) { r.input[0].pitches[0] = r.input[0].width; },
        [](md& r) { r.input[0].height = r.input[1].height = 400; },
    };
    for (std::size_t i = 0; i < faults.size(); ++i) EXPECT_EQ(run(faults[i]), KEL_NYXE_ERR_INVALID_PARAM) << i;
}

TEST(Lumfa, DigitalGainStaysInTheResult) {
    sim::SimulatedCapture work = sim::simulate(dark_street(640, 528), sim::burst(1));
    // Copied before the run, which writes its result over these samples.
    const std::vector<std::uint16_t> before = work.frames[0].samples;
    std::vector<_tag_RAWImage> frames;
    md record = record_of(work, frames);
    record.ispgain = 2.0f;
    // With neutral white balance and a single frame, ispgain is the only gain left to change the
    // brightness.
    record.wbbgr = {1, 1, 1};
    ASSERT_EQ(lumfa_run(record), KEL_NYXE_OK);
    double worst = 0;
    for (int y = record.croprect.top; y < record.croprect.bottom; ++y) {
        for (int x = record.croprect.left; x < record.croprect.right; ++x) {
            const int black = record.blacklevel[0];
            const int old = before[static_cast<std::size_t>(y) * 640 + x];
            // The gain works on the distance from black, not on the stored number. With black at
            // 1000, a sample of 1500 becomes 2000 and not 3000. Results stop at 16383, the largest
            // 14-bit value.
            const int expected = std::clamp(black + 2 * (old - black), 0, 16383);
            worst = std::max(worst, std::abs(static_cast<double>(frames[0].view().at(x, y)) - expected));
        }
    }
    EXPECT_LE(worst, 3);
}

// Each colour has gains of its own, and red's double from left to right.
TEST(Lumfa, LensShadingBrightensEachColourByItsPlace) {
    constexpr int kWidth = 640, kHeight = 528, kCols = 17, kRows = 13;
    std::array<std::array<float, kCols * kRows>, 4> gains;
    // The table only points into gains, one plane for each colour, so gains has to stay alive and
    // in place for all four runs.
    OvlxImage table = {0, kCols, kRows, {}, {}};
    for (int channel = 0; channel < 4; ++channel) {
        std::array<float, kCols* kRows>& plane = gains[static_cast<std::size_t>(channel)];
        // i % kCols is the column, so every row is alike. Red runs from 1 in column 0 through 1.5
        // in column 8 to 2 in column 16. The other channels are flat at 1 plus a quarter of their
        // number, so a mix-up of planes shows as a wrong brightness.
        for (std::size_t i = 0; i < plane.size(); ++i)
            plane[i] = channel == kRed ? 1 + static_cast<float>(i % kCols) / (kCols - 1)
                                       : 1 + 0.25f * static_cast<float>(channel);
        table.planes[channel] = reinterpret_cast<std::uint8_t*>(plane.data());
        // In bytes, not in values: 17 floats of 4 bytes make 68.
        table.pitches[channel] = kCols * static_cast<int>(sizeof(float));
    }
    for (const int bayer : {ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR}) {
        sim::CaptureSettings settings = sim::burst(1);
        settings.bayer = bayer;
        sim::SimulatedCapture work = sim::simulate(dark_street(kWidth, kHeight), settings);
        const std::vector<std::uint16_t> before = work.frames[0].samples;
        std::vector<_tag_RAWImage> frames;
        md record = record_of(work, frames);
        record.stepmask = kLumfaMerge | kLumfaLensShading;
        record.lsctable = table;
        record.wbbgr = {1, 1, 1};
        ASSERT_EQ(lumfa_run(record), KEL_NYXE_OK);
        const std::array<int, 4> channels = bayer_channels(bayer);
        double worst = 0;
        for (int y = record.croprect.top; y < record.croprect.bottom; ++y)
            for (int x = record.croprect.left; x < record.croprect.right; ++x) {
                // The position within the 2 by 2 cell picks the colour. For x = 5, y = 2 that is
                // entry 0 * 2 + 1 = 1 of this Bayer order.
                const int channel = channels[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
                // Red's gain is a straight line over the 320 cells of a row: 1 at x = 0, about 1.5
                // at x = 320 and 2 at x = 639. As the table is a straight line too, interpolating
                // between its 17 columns should give the same values.
                const double gain = channel == kRed ? 1 + static_cast<double>(x / 2) / (kWidth / 2 - 1)
                                                    : gains[static_cast<std::size_t>(channel)][0];
                const int black = record.blacklevel[0];
                const double expected =
                    std::clamp(black + gain * (before[static_cast<std::size_t>(y) * kWidth + x] - black), 0.0, 16383.0);
                // A relative error, softened by 100 so that dark samples aren't failed for a step
                // or two. Under the limit of 0.01, a sample expected at 1000 may be off by almost
                // 11, one expected at 100 by almost 2.
                worst = std::max(worst, std::abs(frames[0].view().at(x, y) - expected) / (expected + 100));
            }
        EXPECT_LT(worst, 0.01) << bayer;
    }
}

TEST(Lumfa, ToneStepLiftsADarkFrameWithoutInversion) {
    sim::SimulatedCapture work = sim::simulate(dark_street(640, 528), sim::burst(1));
    std::vector<_tag_RAWImage> frames;
    md plain = record_of(work, frames);
    // Copied before either run, so both start from the same samples and differ only in the tone
    // step.
    sim::SimulatedCapture toned_work = work;
    std::vector<_tag_RAWImage> toned_frames;
    md toned = record_of(toned_work, toned_frames);
    toned.stepmask = kLumfaMerge | kLumfaTone;
    ASSERT_EQ(lumfa_run(plain), KEL_NYXE_OK);
    ASSERT_EQ(lumfa_run(toned), KEL_NYXE_OK);
    // The Mat borrows the frame's memory and is given no pitch, so it relies on rows of 640
    // samples lying directly one after the other.
    const cv::Scalar before = cv::mean(cv::Mat(528, 640, CV_16UC1, frames[0].data));
    const cv::Scalar after = cv::mean(cv::Mat(528, 640, CV_16UC1, toned_frames[0].data));
    const double black = plain.blacklevel[0];
    // Black is taken off first, or it would hide the change. With black at 1000, a mean of 1100
    // has to rise above 1150, which is under 5 percent of the stored number but half as much light
    // again.
    EXPECT_GT(after[0] - black, 1.5 * (before[0] - black));
}

TEST(Lumfa, LeavesOutFramesWhenTimeRunsOut) {
    const sim::SimulatedCapture capture = sim::simulate(dark_street(1024, 768), sim::burst(3));
    sim::SimulatedCapture work = capture, alone = capture;
    std::vector<_tag_RAWImage> frames, single;
    md record = record_of(work, frames);
    // A limit of 0 has run out from the start, so frames 1 and 2 are left out. The result must
    // then equal, sample for sample, a run that was given frame 0 alone.
    record.chktime = 0;
    ASSERT_EQ(lumfa_run(record), KEL_NYXE_OK);
    md one = record_of(alone, single);
    one.count = 1;
    ASSERT_EQ(lumfa_run(one), KEL_NYXE_OK);
    EXPECT_EQ(work.frames[0].samples, alone.frames[0].samples);
}

TEST(Lumfa, TellsItsRecordAndItsTimesWhenAsked) {
    sim::SimulatedCapture capture = sim::simulate(dark_street(1024, 768), sim::burst(2));
    std::vector<_tag_RAWImage> frames;
    md record = record_of(capture, frames);
    record.idxref = 1;
    // The first take_log throws away what was logged earlier, so only this run's lines are
    // counted, and of those only the ones under the library's own tag. The record and its frames
    // are used again by each call, which does no harm here because only the text is judged.
    const auto lines = [&](std::uint32_t verbose) {
        record.verbose = verbose;
        platform::take_log();
        EXPECT_EQ(lumfa_run(record), KEL_NYXE_OK);
        std::vector<std::string> texts;
        for (const auto& line : platform::take_log())
            if (line.tag == "lumfa::printf") texts.push_back(line.text);
        return texts;
    };
    const std::vector<std::string> told = lines(kLumfaTellRecord);
    // 24 lines and three more after them, so indices 25 and 26 are the last two. The croprect is
    // written as width×height+left+top, here the whole frame.
    ASSERT_EQ(told.size(), 24u + 3);
    EXPECT_EQ(told[2], "        tilesize = 32\n");
    EXPECT_NE(told[25].find("croprect: 1024×768+0+0"), std::string::npos) << told[25];
    EXPECT_NE(told[26].find("idxref = 1"), std::string::npos);
    const std::vector<std::string> times = lines(kLumfaTellTimes);
    // Six main steps, numbered from 0 to 5, and nine nested ones, numbered from 0 to 8. The nested
    // step 8 therefore stands at index 9, and main step 5 closes the list at index 14.
    ASSERT_EQ(times.size(), 6u + 9);
    EXPECT_TRUE(times[9].starts_with("│ ├─8 ")) << times[9];
    EXPECT_TRUE(times[14].starts_with("├─5 ") && times[14].ends_with(" clip\n")) << times[14];

    record.stepmask |= kLumfaTone;
    EXPECT_NE(lines(kLumfaTellRecord).back().find("dgain = "), std::string::npos);
    const std::vector<std::string> toned = lines(kLumfaTellTimes);
    // The tone step adds five nested lines of its own. They stand at indices 13 to 17, before the
    // last main steps, so the lines after them move down by five.
    ASSERT_EQ(toned.size(), times.size() + 5);
    constexpr const char* kSteps[] = {"autogain", "exposure", "fusion", "compress", "scale"};
    for (std::size_t i = 0; i < 5; ++i) {
        const std::string& line = toned[13 + i];
        EXPECT_TRUE(line.starts_with("│ ├─" + std::to_string(i) + ' ')) << line;
        EXPECT_TRUE(line.ends_with(std::string(" ") + kSteps[i] + '\n')) << line;
    }
    EXPECT_TRUE(lines(0).empty());
    record.stepmask = 0;
    EXPECT_EQ(lines(kLumfaTellTimes).size(), 6u); // nothing is merged
}

TEST(Lumfa, ANewRecordHasItsDefaults) {
    md record;
    // Set to something other than the defaults, so the checks below prove that lumfa_init
    // overwrites both fields.
    record.count = 3;
    record.stepmask = 0;
    ASSERT_EQ(lumfa_init(record), KEL_NYXE_OK);
    EXPECT_EQ(record.count, -4);
    EXPECT_EQ(record.stepmask, 15u);
    EXPECT_NE(record.workspace, nullptr);
    // Cleared first because calls that succeed don't reset errno; EINVAL must come from this run.
    errno = 0;
    EXPECT_EQ(lumfa_run(record), KEL_NYXE_ERR_INVALID_PARAM); // nobody has said which frames
    EXPECT_EQ(errno, EINVAL);
    // The workspace that lumfa_init provided belongs to the record until lumfa_release gives it
    // back and clears the pointer.
    EXPECT_EQ(lumfa_release(record), KEL_NYXE_OK);
    EXPECT_EQ(record.workspace, nullptr);
}

// The merged part begins on a blue sample whatever the Bayer order, and the second frame keeps it as it was before its
// tone was changed.
TEST(Lumfa, PlainRunsKeepTheMergedFrameBesideTheTonedOne) {
    // The crops are left, top, right and bottom within a frame of 1000 by 756. RGGB, for one,
    // keeps 994 - 8 = 986 columns and 752 - 6 = 746 rows. Only left and top depend on the Bayer
    // order, and they are even, so a cut-out starts at the same place of the 2 by 2 cell as the
    // full frame.
    const struct {
        int bayer;
        __tag_rect crop;
    } cases[] = {{ZBP_RGGB, {8, 6, 994, 752}}, {ZBP_BGGR, {6, 4, 994, 752}}, {ZBP_GRBG, {6, 6, 994, 752}}};
    for (const auto& [bayer, crop] : cases) {
        sim::CaptureSettings settings = sim::burst(2);
        settings.bayer = bayer;
        const sim::SimulatedCapture capture = sim::simulate(dark_street(1000, 756), settings);
        const auto run = [&](std::uint32_t steps) {
            sim::SimulatedCapture work = capture;
            std::vector<_tag_RAWImage> frames;
            md record = record_of(work, frames);
            record.method = Method::kPlain;
            record.stepmask = steps;
            EXPECT_EQ(lumfa_run(record), KEL_NYXE_OK);
            const __tag_rect& found = record.croprect;
            EXPECT_TRUE(found.left == crop.left && found.top == crop.top && found.right == crop.right &&
                        found.bottom == crop.bottom)
                << bayer << ": " << found.left << " " << found.top << " " << found.right << " " << found.bottom;
            std::array<cv::Mat, 2> parts;
            // The clones are needed because as_mat only looks at samples owned by work, which is
            // gone when the lambda returns.
            for (std::size_t i = 0; i < 2; ++i)
                parts[i] =
                    as_mat(frames[i])(cv::Rect(crop.left, crop.top, crop.right - crop.left, crop.bottom - crop.top))
                        .clone();
            return parts;
        };
        const std::array<cv::Mat, 2> merged = run(kLumfaMerge), toned = run(kLumfaMerge | kLumfaTone);
        // NORM_INF is the largest difference of a single sample, so 0 means identical. Without
        // tone both frames hold the merged picture; with it frame 1 still does, and only frame 0
        // changes.
        EXPECT_EQ(cv::norm(merged[0], merged[1], cv::NORM_INF), 0);
        EXPECT_EQ(cv::norm(merged[0], toned[1], cv::NORM_INF), 0);
        EXPECT_GT(cv::norm(merged[0], toned[0], cv::NORM_INF), 100);
    }
}

// -n looks at the first n + 1 frames.
TEST(Lumfa, ChoosesTheSharpestFrameWhenAsked) {
    sim::CaptureSettings settings = sim::burst(4);
    settings.blur = 16;
    settings.sensor_gain = 2;
    const sim::SimulatedCapture capture = sim::simulate(sim::street_scene(1024, 768), settings);
    // Each pair is the request and how many frames it looks at. 7 is no frame of this burst of
    // four; its 0 marks that nothing is searched and the last frame, 3, is expected.
    const std::array<std::pair<int, int>, 4> cases = {{{-1, 2}, {-2, 3}, {-3, 4}, {7, 0}}};
    for (const auto& [request, looked_at] : cases) {
        int wanted = 3;
        if (looked_at > 0) wanted = 0;
        // The comparison is strict, so the earlier of two equally sharp frames wins. For -2 it
        // weighs frames 0, 1 and 2 and ignores frame 3 even if that is the sharpest.
        for (int i = 1; i < looked_at; ++i)
            if (capture.blur(i) < capture.blur(wanted)) wanted = i;
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        md record = record_of(work, frames);
        record.idxref = request;
        ASSERT_EQ(lumfa_run(record), KEL_NYXE_OK);
        // The run replaces the request in the record with the index it chose.
        EXPECT_EQ(record.idxref, wanted) << request;
    }
}

TEST(Lumfa, KeepsToTheThreadsItIsGiven) {
    const sim::SimulatedCapture capture = sim::simulate(dark_street(1024, 768), sim::burst(3));
    const auto merged_by = [&](int threads) {
        sim::SimulatedCapture work = capture;
        std::vector<_tag_RAWImage> frames;
        md record = record_of(work, frames);
        lumfa_set_threads(threads);
        EXPECT_EQ(lumfa_run(record), KEL_NYXE_OK);
        return work.frames[0].samples;
    };
    // OpenCV's thread count is shared by the whole process, so a run may not leave it changed for
    // other users. The samples must also be identical however many threads did the work.
    const int others = cv::getNumThreads();
    EXPECT_EQ(merged_by(1), merged_by(-1));
    EXPECT_EQ(cv::getNumThreads(), others);
}

TEST(Lumfa, TellsItsVersion) {
    const ModuleVersionInfo version = lumfa_version();
    EXPECT_STREQ(version.version, "Telvane_LUMFA_1.0.125235020.33");
    EXPECT_STREQ(version.date, "Feb 23 2021, 10:43:52");
}

} // namespace nyxe
