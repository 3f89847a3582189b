// The plain methods of MF and LUMFA, whose weights follow from a noise model alone.
#include <gtest/gtest.h>

#include "base/mat.h"
#include "burst/every_merge.h"
#include "burst/mf_impl.h"
#include "burst/plain_weights.h"
#include "lumfa/lumfa.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1056; // the crop that begins on a blue sample has 1040 x 784
constexpr int kHeight = 800;

_tag_RAWImage describe(cv::Mat& samples, float gain) {
    _tag_RAWImage frame;
    frame.data = samples.ptr<std::uint16_t>();
    frame.width = kWidth;
    frame.height = kHeight;
    frame.step = static_cast<std::int32_t>(samples.step);
    frame.depth = 14;
    frame.sensorGain = gain;
    frame.ispGain = 1;
    return frame;
}

cv::Mat flat(int level) { return {kHeight, kWidth, CV_16UC1, cv::Scalar(level)}; }

// How much of a second frame's difference is taken over in the middle and near the corner.
struct Taken {
    double middle, corner;
};

Taken taken(const cv::Mat& merged, int own, int other) {
    const auto share = [&](int x, int y) { return 2 * (cv::mean(merged({x, y, 16, 16}))[0] - own) / (other - own); };
    return {share(kWidth / 2 - 8, kHeight / 2 - 8), share(32, 32)};
}

Taken merge_mf(int own, int other, float gain, float csvar) {
    cv::Mat first = flat(own), second = flat(other);
    const cv::Mat gains(kHeight, kWidth, CV_16UC1, cv::Scalar(1024));
    MF_Impl merge({describe(first, gain), describe(second, gain)}, 2, gains, {csvar, 32, {}, Method::kPlain});
    EXPECT_EQ(merge.run(), KEL_NYXE_OK);
    return taken(first, own, other);
}

Taken merge_lumfa(int own, int other, float gain, float csvar, int tile) {
    cv::Mat frames[] = {flat(own), flat(other)};
    md record;
    lumfa_init(record);
    record.method = Method::kPlain;
    record.stepmask = kLumfaMerge;
    record.csvar = csvar;
    record.tilesize = tile;
    record.sensorgain = gain;
    record.count = 2;
    record.idxref = 0;
    for (int i = 0; i < 2; ++i)
        record.input[static_cast<std::size_t>(i)] = {
            KEL_NYXE_RAW14, kWidth, kHeight, {frames[i].data}, {static_cast<std::int32_t>(frames[i].step)}};
    EXPECT_EQ(lumfa_run(record), KEL_NYXE_OK);
    return taken(frames[0], own, other);
}

} // namespace

// The shares were worked out by hand from the noise model and the differences in luminance and colour. LUMFA sees finer
// luminance the smaller its tiles are, and trusts it more.
TEST(PlainMerge, TakesWhatNoiseExplains) {
    const struct {
        int own, other;
        float gain, csvar;
        Taken mf, lumfa16, lumfa32, lumfa64;
    } cases[] = {
        {3200, 4000, 16, 4, {0.638, 0.773}, {0.678, 0.734}, {0.586, 0.674}, {0.462, 0.581}},
        {3200, 4000, 4, 4, {0.125, 0.217}, {0.180, 0.262}, {0.109, 0.176}, {0.062, 0.107}},
        {800, 1200, 16, 2, {0.355, 0.515}, {0.416, 0.511}, {0.304, 0.413}, {0.200, 0.303}},
    };
    const auto expect = [](const Taken& found, const Taken& expected) {
        EXPECT_NEAR(found.middle, expected.middle, 0.004);
        EXPECT_NEAR(found.corner, expected.corner, 0.008); // patches there differ
    };
    for (const auto& [own, other, gain, csvar, mf, lumfa16, lumfa32, lumfa64] : cases) {
        SCOPED_TRACE(testing::Message() << own << " and " << other << " at gain " << gain);
        expect(merge_mf(own, other, gain, csvar), mf);
        expect(merge_lumfa(own, other, gain, csvar, 16), lumfa16);
        expect(merge_lumfa(own, other, gain, csvar, 32), lumfa32);
        expect(merge_lumfa(own, other, gain, csvar, 64), lumfa64);
    }
}

// The frame shows the patch worse where the camera's motion has it than where it was found.
TEST(PlainMerge, DarkPatchesFollowTheCamera) {
    using namespace burst;
    constexpr Offset kFound = {32, 0}, kCamera = {64, 0};
    const NoiseModel noise = {0.1f, 1};
    const struct {
        PlainRules rules;
        int light, found_apart, camera_apart;
        bool follows;
    } cases[] = {
        {mf_rules(noise, 0), 40, 60, 69, true},          // 1.32 times as bad, 1.348 may pass
        {mf_rules(noise, 0), 40, 60, 70, false},         // 1.36
        {mf_rules(noise, 0), 51, 60, 69, true},          // dark is up to 5 %
        {mf_rules(noise, 0), 52, 60, 60, false},         //
        {mf_rules(noise, 500), 130, 60, 71, true},       // 13 % at lux index 500; 1.40 of 1.413
        {mf_rules(noise, 500), 135, 60, 60, false},      //
        {lumfa_rules(noise, 2047, 1), 40, 60, 73, true}, // 1.48 of 1.5; dark is up to 2 %
        {lumfa_rules(noise, 2047, 1), 40, 60, 74, false}, {lumfa_rules(noise, 2047, 1), 41, 60, 60, false},
    };
    cv::Mat samples(256, 512, CV_16SC1, cv::Scalar(0));
    const View<std::int16_t> all = view_of<std::int16_t>(samples);
    for (const auto& [rules, light, found_apart, camera_apart, follows] : cases) {
        SCOPED_TRACE(testing::Message() << light << ", " << found_apart << ", " << camera_apart);
        const cv::Mat reference(128, 256, CV_16SC1, cv::Scalar(light));
        cv::Mat other(128, 256, CV_16SC1, cv::Scalar(1000));
        other({kFound.x, 0, kPatch, kPatch}).setTo(light + found_apart);
        other({kCamera.x, 0, kPatch, kPatch}).setTo(light + camera_apart);
        std::vector<Candidate> frames(1);
        frames[0].luminance = other;
        frames[0].samples = all;
        frames[0].motion.resize(static_cast<std::size_t>(PatchGrid::over(256, 128).count()));
        frames[0].motion[0] = kFound;
        frames[0].camera = Homography{1, 0, kCamera.x, 0, 1, 0, 0, 0, 1};
        weigh_plainly({all, reference}, noise, rules, false, frames);
        EXPECT_EQ(frames[0].motion[0], follows ? kCamera : kFound);
    }
}

// Not as good as the other method, but a merge.
TEST(PlainMerge, LosesNoiseAndLeavesNoGhosts) {
    EveryMerge merge;
    merge.method = Method::kPlain;
    sim::Scene scene = sim::street_scene(1024, 768).dimmed(0.25f);
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    for (const float gain : {4.0f, 32.0f}) {
        sim::CaptureSettings settings = sim::burst(6);
        settings.sensor_gain = gain;
        const sim::SimulatedCapture capture = sim::simulate(scene, settings);
        for (const MergeMode mode : {MergeMode::kMf, MergeMode::kLumfa, MergeMode::kPlexo}) {
            SCOPED_TRACE(testing::Message() << name_of(mode) << ", gain " << gain);
            const EveryMerge::Merged merged = merge(mode, capture);
            ASSERT_EQ(merged.result, KEL_NYXE_OK);
            EXPECT_GT(merged.score.gain, 4);
            EXPECT_GT(merged.score.detail, 0.75);
            EXPECT_LT(merged.score.worse, 0.01);
        }
    }
}

} // namespace nyxe
