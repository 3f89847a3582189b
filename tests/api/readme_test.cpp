// The function that the README shows, as it is printed there.
#include <gtest/gtest.h>

#include "fixture.h"
#include "ostrel/ostrel_test.h"

using namespace nyxe::test;
namespace sim = nyxe::sim;

extern "C" std::int32_t take_night_picture(std::uint32_t count, const OvlxImage* frames, const float* ev,
                                           const _tag_RAWFrameInfo* infos, const OvlxImage* picture, __tag_rect* valid);

namespace {

struct Burst {
    Burst() {
        for (int i = 0; i < 7; ++i) {
            const nyxe::tools::CapturedFrame& frame = shot.capture().frames[static_cast<std::size_t>(i)];
            frames.push_back(shot.capture().descriptor(i));
            ev.push_back(frame.ev);
            infos.push_back(frame.info);
        }
        picture = frames[0];
        picture.planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
    }

    int take() { return take_night_picture(7, frames.data(), ev.data(), infos.data(), &picture, &valid); }

    Shot shot{sim::simulate(sim::street_scene(kSmall, kSmall))};
    std::vector<OvlxImage> frames;
    std::vector<float> ev;
    std::vector<_tag_RAWFrameInfo> infos;
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kSmall * kSmall);
    OvlxImage picture{};
    __tag_rect valid = {1, 2, 3, 4}; // of the caller's last picture
};

} // namespace

TEST(Readme, FunctionTakesAPicture) {
    Burst burst;
    EXPECT_EQ(burst.take(), KEL_NYXE_OK);
    EXPECT_GT(burst.valid.right, kSmall - 32);
    EXPECT_GT(*std::ranges::max_element(burst.samples), 0);
    EXPECT_EQ(Balance::now(), Balance{});
}

TEST(Readme, FunctionLeavesNoRectangleWithoutAPicture) {
    const std::pair<const char*, void (*)(Burst&)> cases[] = {
        {"opening fails", [](Burst& burst) { burst.picture.width = 100; }},
        {"starting fails", [](Burst&) { platform::memory_fault().arm(1, 1000); }},
        {"a frame is refused", [](Burst& burst) { burst.infos[3].shutter = 0; }},
        {"the capture is refused", [](Burst& burst) { burst.frames[3] = burst.frames[2]; }},
    };
    for (const auto& [name, spoil] : cases) {
        Burst burst;
        spoil(burst);
        EXPECT_NE(burst.take(), KEL_NYXE_OK) << name;
        platform::memory_fault().arm(0);
        EXPECT_LE(burst.valid.right, burst.valid.left) << name;
        EXPECT_EQ(Balance::now(), Balance{}) << name;
    }
}
