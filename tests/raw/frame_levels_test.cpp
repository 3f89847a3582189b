/*
 * Builds bursts of a noisy wall whose light a function may change by frame and place, then checks
 * that level_frames and level_exposure even out drifts and flicker but leave other frames alone.
 * The Burst owns the pixels and its records refer to them, so levelling the records shows in
 * samples. Block means are taken from the frames just before levelling.
 */
#include "raw/frame_levels.h"

#include <functional>

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024, kHeight = 796, kFrames = 4; // no whole number of blocks high
constexpr double kBlack = 1024;
constexpr int kClipped = 1023 << 4; // of a sensor with 10 bits
const cv::Rect kLamp(0, 0, 32, 32);

using Light = std::function<double(double light, int frame, double x, double y)>; // both go from 0 to 1

// A noisy wall with 8 x 6 fields, from dark to bright, and a lamp.
struct Burst {
    std::vector<cv::Mat> samples;
    std::vector<_tag_RAWImage> frames;

    explicit Burst(const Light& light) {
        cv::theRNG().state = 3;
        for (int i = 0; i < kFrames; ++i) {
            cv::Mat frame(kHeight, kWidth, CV_32FC1);
            cv::randn(frame, 0.5, 50);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    frame.at<float>(y, x) +=
                        static_cast<float>(kBlack + light(field(x, y), i, static_cast<double>(x) / kWidth,
                                                          static_cast<double>(y) / kHeight));
            samples.emplace_back();
            frame.convertTo(samples.back(), CV_16UC1);
            samples.back()(kLamp) = kClipped;
            _tag_RAWImage record = frame_of(samples.back());
            std::fill_n(record.black_level, 4, static_cast<std::uint32_t>(kBlack));
            frames.push_back(record);
        }
    }

    // Integer division makes fields of 128 x 128. As 5 and 8 share no factor, each row of fields
    // has all eight levels from 60 to 1110, so even a narrow band of rows shows dark and bright
    // parts.
    static double field(int x, int y) { return 60 + 150 * ((x / 128 * 5 + y / 128 * 3) % 8); }

    bool level() { return level_frames(frames, std::vector<BlockMeans>(frames.begin(), frames.end())); }

    // The most by which a field differs between two frames, beside its light.
    double difference() const {
        double most = 0;
        for (int y = 0; y + 128 <= kHeight; y += 128)
            for (int x = 0; x < kWidth; x += 128)
                for (const cv::Mat& frame : samples) {
                    const cv::Rect place(x, y, 128, 128);
                    const double more = cv::mean(frame(place))[0] - cv::mean(samples[0](place))[0];
                    // The added 60 tempers the darkest fields: an offset of 40 on a light of 60
                    // counts as 40 / 120, a third.
                    most = std::max(most, std::abs(more) / (field(x, y) + 60));
                }
        return most;
    }
};

} // namespace

TEST(FrameLevels, DriftingBlackAndFlickeringLampsAreEvenedOut) {
    // An offset of 0, 20, 40, 0; a gain of 1, 1.1, 1.2, 1; and bands that move by 2 radians from
    // frame to frame, which no single number per frame can undo.
    const Light changes[] = {
        [](double light, int i, double, double) { return light + 20 * (i % 3); },
        [](double light, int i, double, double) { return light * (1 + 0.1 * (i % 3)); },
        [](double light, int i, double, double y) { return light * (1 + 0.15 * std::sin(2 * i + 18 * y)); },
    };
    for (const Light& change : changes) {
        Burst burst(change);
        EXPECT_GT(burst.difference(), 0.1);
        EXPECT_TRUE(burst.level());
        EXPECT_LT(burst.difference(), 0.04);
        for (const cv::Mat& frame : burst.samples) EXPECT_EQ(cv::norm(frame(kLamp), cv::NORM_INF), kClipped);
    }
}

TEST(FrameLevels, EvenFramesStayWhateverMoves) {
    const auto even = [](double light, int, double, double) { return light; };
    const auto passing = [](double light, int i, double x, double y) {
        // 40 is darker than every field, and the passing shape covers about a third of the frame,
        // 0.4 by 0.8, in another place each time. That must not be taken for a drift.
        return x > 0.1 * i && x < 0.1 * i + 0.4 && y > 0.2 ? 40 : light;
    };
    for (const Light& scene : {Light(even), Light(passing)}) {
        Burst burst(scene);
        EXPECT_FALSE(burst.level());
    }
}

// A short exposure, which comes first, has an eighth of the light.
TEST(FrameLevels, AShortExposureUnderFlickeringLampsIsEvenedOut) {
    for (const auto& [flicker, black] : {std::pair(0.0, 0.0), std::pair(0.6, 0.0), std::pair(0.0, 30.0)}) {
        Burst burst([&](double light, int i, double x, double y) {
            // Bright in frame 0 and dark later, this part gives 187.5 against 200, far from the
            // factor of 8 between the shutters.
            if (x < 0.2) light = i == 0 ? 1500 : 200; // someone passes
            return i == 0 ? light / 8 * (1 + flicker * std::sin(15 * y)) + black : light;
        });
        burst.frames[0].shutter = 1 / 80.0f;
        for (std::size_t i = 1; i < burst.frames.size(); ++i) burst.frames[i].shutter = 1 / 10.0f;
        const _tag_RAWImage &darker = burst.frames.front(), &brightest = burst.frames.back();
        // An even offset of 30 is no flicker: the call has to return false and leave it, which is
        // why the check below subtracts black.
        EXPECT_EQ(level_exposure(darker, BlockMeans(darker), brightest, BlockMeans(brightest)), flicker > 0);
        for (int y = 0; y + 128 <= kHeight; y += 128) {
            // Starts at column 256, past the one who passes, whose part ends at 0.2 * 1024 =
            // 204.8.
            const cv::Rect rows(256, y, 768, 128);
            const double light = cv::mean(burst.samples.back()(rows))[0] - kBlack;
            EXPECT_NEAR(cv::mean(burst.samples[0](rows))[0] - kBlack - black, light / 8, 0.1 * light / 8) << y;
        }
    }
}

} // namespace nyxe
