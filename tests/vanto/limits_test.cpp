// VANTO with awkward sizes, and with memory that runs out.
#include <gtest/gtest.h>

#include "api/heap_fault.h"
#include "ostrel/ostrel_test.h"
#include "vanto/burst.h"

namespace nyxe {

// Whatever rest the tiles leave at the right and the bottom.
TEST(Vanto, EverySizeAndFormatIsMergedToItsEdges) {
    const sim::Scene scene = sim::street_scene(728, 728);
    for (int i = 0; i < 9; ++i) {
        sim::Scene part = scene;
        // Even sizes from 528 to 704 wide and 616 to 728 high, each within the scene's 728: i = 3
        // gives 594 x 686.
        part.width = 528 + 2 * (11 * i % 101);
        part.height = 728 - 2 * (7 * i % 101);
        sim::CaptureSettings settings = sim::burst(3);
        // Nine rounds cover all four Bayer patterns and depths of 10, 12 and 14 bits.
        settings.bayer = i % 4;
        settings.depth = 10 + 2 * (i % 3);
        settings.padding = i;
        sim::SimulatedCapture capture = sim::simulate(part, settings);
        const VantoResult run = run_vanto(capture);
        ASSERT_EQ(run.result, KEL_NYXE_OK);
        const _tag_RAWImage single = capture.records()[0];
        const sim::Picture picture = {{run.samples.data(), part.width, part.height},
                                      static_cast<float>(single.black_level[0])};
        // Bands of 72 samples along the top, right and bottom. Each is scored alone, so that a bad
        // edge can't hide in a good picture.
        const __tag_rect edges[] = {{0, 0, part.width, 72},
                                    {part.width - 72, 0, part.width, part.height},
                                    {0, part.height - 72, part.width, part.height}};
        for (const __tag_rect& edge : edges) {
            const sim::PictureScore score = sim::score(picture, sim::picture(single), capture.truth(0), &edge);
            SCOPED_TRACE(testing::Message() << part.width << " x " << part.height);
            EXPECT_GT(score.gain, 3);
            EXPECT_LT(score.worse, 0.01);
        }
    }
}

TEST(Vanto, AFailedAllocationIsReportedAndTouchesNothing) {
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 3);
    // The same 0xAAAA with which run_vanto() fills its output.
    const std::vector<std::uint16_t> untouched(640 * 528, 0xAAAA);
    ASSERT_EQ(run_vanto(capture).result, KEL_NYXE_OK);
    // Counted after one full run, so that what a first run may keep for good is not taken for a
    // leak.
    const long blocks = platform::live_memory_blocks();
    for (const VantoWorkMode mode : {VantoWorkMode::kAllFramesReady, VantoWorkMode::kOneByOne})
        for (int n = 1;; ++n) {
            platform::memory_fault().arm(n);
            const VantoResult run = run_vanto(capture, {}, {}, mode);
            // Request n was never reached, so each earlier one has been failed once and the loop
            // can end.
            if (platform::memory_fault().pending()) break;
            EXPECT_EQ(run.result, KEL_NYXE_ERR_NO_MEMORY) << n;
            EXPECT_EQ(run.samples, untouched) << n;
            EXPECT_EQ(platform::live_memory_blocks(), blocks);
        }
    platform::memory_fault().arm(0);
    const auto run_failing = [&](long n) { return run_vanto(capture, {}, [n] { test::arm_heap_fault(n); }); };
    // Nothing is meant to fail here; this run serves to count the allocations.
    run_failing(0);
    const long allocations = test::heap_allocations();
    ASSERT_GT(allocations, 100);
    int failures = 0;
    for (long i = 0; i < 50; ++i) {
        // Spreads 50 failures over the whole run: 200 allocations would give 1, 5, 9 and so on up
        // to 197.
        const VantoResult run = run_failing(1 + allocations * i / 50);
        // Disarmed before the checks, which may allocate themselves.
        test::arm_heap_fault(0);
        if (run.result == KEL_NYXE_OK) continue; // allocations that can be done without, such as those of a search
        ++failures;
        EXPECT_EQ(run.result, KEL_NYXE_ERR_NO_MEMORY) << i;
        EXPECT_EQ(run.samples, untouched) << i;
    }
    // At most 9 of the 50 may be failures that VANTO gets by without.
    EXPECT_GT(failures, 40);
}

} // namespace nyxe
