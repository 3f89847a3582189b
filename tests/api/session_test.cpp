// Whole captures through the exported functions: how the frames lie in memory must not show in the picture.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "fixture.h"
#include "qnnhtp/qnnhtp_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;
namespace tools = nyxe::tools;

namespace {

constexpr int kWidth = 640;
constexpr int kHeight = 528;
constexpr std::uint16_t kUntouched = 0xABCD;

struct Picture {
    int result;
    __tag_rect rect;
    std::vector<std::uint16_t> samples; // tight
};

tools::Capture simulated(int padding, std::uint32_t seed = 1) {
    return sim::simulate(sim::street_scene(kWidth, kHeight), {.padding = padding, .seed = seed});
}

Picture take(const tools::Capture& capture, KEL_NYXE_ProgressCallback callback = nullptr) {
    Shot shot(capture);
    ClientCapture& client = shot.client();
    client.callback = callback;
    const int row = client.pitch / 2;
    auto* output = static_cast<std::uint16_t*>(client.output);
    std::fill_n(output, row * kHeight, kUntouched);
    Picture picture{client_run(&client), client.rect, {}};
    for (int y = 0; y < kHeight; ++y, output += row) {
        picture.samples.insert(picture.samples.end(), output, output + kWidth);
        for (int x = kWidth; x < row; ++x) EXPECT_EQ(output[x], kUntouched) << "padding of row " << y;
    }
    return picture;
}

// How much samples differ from their neighbours of the same colour.
double grain(const Picture& picture) {
    double sum = 0;
    for (std::size_t i = 2; i + 2 < picture.samples.size(); ++i)
        sum += std::abs(2 * picture.samples[i] - picture.samples[i - 2] - picture.samples[i + 2]);
    return sum;
}

} // namespace

TEST(Session, PaddingAndCopiesDoNotShow) {
    const Picture plain = take(simulated(0));
    ASSERT_EQ(plain.result, KEL_NYXE_OK);
    EXPECT_LT(plain.rect.left, 32);
    EXPECT_GT(plain.rect.right, kWidth - 32);
    const Picture padded = take(simulated(24));
    EXPECT_EQ(padded.result, KEL_NYXE_OK);
    EXPECT_EQ(padded.samples, plain.samples);

    Shot in_place(simulated(0));
    ClientCapture& client = in_place.client();
    client.output = client.frames[0].samples;
    EXPECT_EQ(client_run(&client), KEL_NYXE_OK);
    EXPECT_EQ(in_place.capture().frames[0].samples, plain.samples) << "the picture takes the place of a frame";

    const Property hard_copy("vendor.telvane.nyxe_isHardCopy", "1");
    EXPECT_EQ(take(simulated(0)).samples, plain.samples);
    EXPECT_EQ(take(simulated(24)).samples, plain.samples);
}

// Some cameras leave them out, and hardly anything is as good as nothing.
TEST(Gains, ThatAreMissingAreThoseOfTheFirstFrame) {
    const tools::Capture capture = simulated(0);
    const Picture plain = take(capture);
    for (const float gain : {0.0f, 1e-6f, 0.001f}) {
        tools::Capture spoilt = capture;
        spoilt.frames[1].info.ispGain = gain;
        EXPECT_EQ(take(spoilt).samples, plain.samples) << gain;
    }
}

// By which a camera engineer sees how far a capture came.
TEST(Session, TheLogHasAllMarkersInOrder) {
    setenv("NYXE_LOG", "1", 1);
    platform::take_log();
    EXPECT_EQ(take(simulated(0)).result, KEL_NYXE_OK);
    unsetenv("NYXE_LOG");
    std::string markers;
    for (const auto& [priority, tag, line] : platform::take_log())
        if (const std::size_t marker = line.find("POINT"); marker != line.npos)
            markers += line.substr(marker + 5, line.find_first_of("\n", marker) - marker - 5) + " ";
    EXPECT_EQ(markers, "1 2 3 4 5 6 7 8 9 10 11 12 14 15 ");
}

TEST(Session, ContextsOnTwoThreadsDoNotMix) {
    const tools::Capture captures[] = {simulated(0, 1), simulated(0, 2)};
    const Picture alone[] = {take(captures[0]), take(captures[1])};
    EXPECT_NE(alone[0].samples, alone[1].samples);
    for (int round = 0; round < 3; ++round) {
        Picture together[2];
        std::thread other([&] { together[1] = take(captures[1]); });
        together[0] = take(captures[0]);
        other.join();
        for (int i = 0; i < 2; ++i) EXPECT_EQ(together[i].samples, alone[i].samples) << i;
    }
}

TEST(Session, AnyOtherAnswerGoesOn) {
    const Picture plain = take(simulated(0));
    constexpr KEL_NYXE_ProgressCallback kAnswers[] = {
        [](std::int64_t, std::int64_t, void*) -> std::int64_t { return KEL_NYXE_MERGED_NOT_FUSED; },
        [](std::int64_t, std::int64_t, void*) -> std::int64_t { return 0x100000006; }};
    for (const KEL_NYXE_ProgressCallback answer : kAnswers) {
        const Picture answered = take(simulated(0), answer);
        EXPECT_EQ(answered.result, plain.result);
        EXPECT_EQ(answered.samples, plain.samples);
    }
}

TEST(Session, CallerCancelsAtAnyPoint) {
    static int asked;
    static int cancelled_at;
    const KEL_NYXE_ProgressCallback callback = [](std::int64_t, std::int64_t, void*) -> std::int64_t {
        return ++asked == cancelled_at ? KEL_NYXE_ERR_CANCELLED : 0;
    };
    const tools::Capture capture = simulated(0);
    std::vector<double> grains;
    platform::set_htp_idle(true); // a network takes longer than the rest of the capture
    for (cancelled_at = 1;; ++cancelled_at) {
        asked = 0;
        const Picture picture = take(capture, callback);
        EXPECT_EQ(Balance::now(), Balance{});
        if (asked < cancelled_at) break; // the run was over before
        EXPECT_EQ(picture.result, KEL_NYXE_ERR_CANCELLED) << "at point " << cancelled_at;
        EXPECT_GT(picture.rect.right, kWidth - 32);
        grains.push_back(grain(picture));
        EXPECT_EQ(asked, cancelled_at) << "asked again";
        EXPECT_EQ(std::ranges::count(picture.samples, kUntouched), 0) << "there is a single frame at least";
    }
    platform::set_htp_idle(false);
    ASSERT_GE(grains.size(), 4u);
    EXPECT_LT(grains.back(), 0.8 * grains.front()) << "the merged frame was there already";
}
