// Frames of which only a part shows: that part comes out as if all of the frame had been denoised, in less time.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <initializer_list>
#include <vector>

#include "quietnet/dark_frame.h"
#include "quietnet/quietnet.h"

using namespace nyxe;

namespace {

// The frame measures 2440 x 1460 samples.
constexpr int kWidth = 2 * 1220, kHeight = 2 * 730; // three tiles by two
// Rounded up, so that what is left over at the right or lower edge has an area of its own.
constexpr int kColumns = (kWidth + kQuietnetArea - 1) / kQuietnetArea;
constexpr int kRows = (kHeight + kQuietnetArea - 1) / kQuietnetArea;

using test::Frame;
using Areas = std::vector<std::uint8_t>;

struct Box {
    int x, y, width, height; // in areas
};

// Marks with 1 the areas that show: {4, 4, 3, 3} sets columns 4 to 6 of rows 4 to 6. Boxes may
// overlap but have to lie within the grid, as nothing here checks their bounds.
Areas areas(std::initializer_list<Box> boxes) {
    Areas result(kColumns * kRows);
    for (const Box& box : boxes)
        for (int y = box.y; y < box.y + box.height; ++y)
            std::fill_n(result.begin() + y * kColumns + box.x, box.width, std::uint8_t{1});
    return result;
}

// The output together with the number of times Process called back, which the tests take as the
// number of tiles.
struct Denoised {
    Frame frame;
    int tiles;
};

// One way through the denoiser: the work mode, the Bayer phase and, to go with the phase, where
// the first red sample lies. Phase 1 has it at 0, phase 0 at 1.
struct Road {
    std::uint32_t mode, phase;
    int first_red; // sample, each way
};

class Shown : public testing::TestWithParam<Road> {
protected:
    void SetUp() override {
        param_.iWidth = kWidth;
        param_.iHeight = kHeight;
        param_.iModelindex = 11;
        param_.iUse_hta = GetParam().mode;
        param_.iBayerPhase = GetParam().phase;
        ASSERT_EQ(Quietnet_Init(context_, param_), KEL_NYXE_OK);
        ASSERT_EQ(Quietnet_Prepare(nullptr, context_, param_), KEL_NYXE_OK);
    }
    void TearDown() override { Quietnet_Uninit(context_, param_); }

    int run(const Frame& noisy, View<const std::uint8_t> shown, Denoised& result) {
        // Only a view is kept, so the map has to outlive the call. An empty view asks for the
        // whole frame.
        param_.shown = shown;
        // The filler lies beyond the 14-bit range, so samples never written fail the comparisons
        // in the test.
        result.frame.assign(noisy.size(), 0xABCD);
        std::atomic<int> asked = 0;
        const auto count = [](std::int64_t, std::int64_t, void* calls) -> std::int64_t {
            ++*static_cast<std::atomic<int>*>(calls);
            return 0;
        };
        const int code = Quietnet_Process(context_, param_, {noisy.data(), kWidth, kHeight},
                                          {result.frame.data(), kWidth, kHeight}, count, &asked);
        result.tiles = asked;
        return code;
    }

    QuietnetContext* context_ = nullptr;
    QuietnetParam param_;
};

TEST_P(Shown, ComesOutAsWithTheWholeFrame) {
    const Frame noisy = test::dark_frame({kWidth, kHeight});
    Denoised whole;
    ASSERT_EQ(run(noisy, {}, whole), KEL_NYXE_OK);
    EXPECT_EQ(whole.tiles, 6);
    struct Case {
        const char* name;
        Areas shown;
        int tiles;
    };
    // The grid of areas begins at the first red sample, not at the corner. With `first_red` 1,
    // column 0 would give -1 and is counted with the first area.
    const auto area_at = [](int x, int y) {
        const int column = std::max(x - GetParam().first_red, 0) / kQuietnetArea;
        const int row = std::max(y - GetParam().first_red, 0) / kQuietnetArea;
        return static_cast<std::size_t>(row * kColumns + column);
    };
    // Small parts are gathered into shared tiles: four lamps, each in another tile of the full
    // frame, cost one tile instead of four. With nothing to show no tile is run at all, yet the
    // output still has to be filled.
    const Case cases[] = {
        {"nothing", areas({}), 0},
        {"a lamp in each of four tiles", areas({{4, 4, 3, 3}, {20, 5, 3, 3}, {5, 18, 3, 3}, {21, 17, 3, 3}}), 1},
        {"lamps in opposite corners of a tile, and in the next one",
         areas({{1, 1, 3, 3}, {11, 10, 3, 3}, {20, 5, 3, 3}}), 1},
        {"a lamp where four tiles join", areas({{13, 13, 5, 5}}), 1},
        {"the edges of the frame", areas({{0, 0, kColumns, 1}, {0, kRows - 1, kColumns, 1}, {0, 0, 1, kRows}}), 4},
        {"everything", areas({{0, 0, kColumns, kRows}}), 6},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        Denoised some;
        ASSERT_EQ(run(noisy, {test.shown.data(), kColumns, kRows}, some), KEL_NYXE_OK);
        if (GetParam().mode == 2) { // a GPU alone has no fixed tiles to share
            EXPECT_EQ(some.tiles, test.tiles);
        }
        int wrong = 0, lost = 0;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const auto at = static_cast<std::size_t>(y * kWidth + x);
                const int sample = some.frame[at], expected = whole.frame[at], before = noisy[at];
                // Where an area shows, the sample may differ by 1 from the full run. Elsewhere it
                // has to stay between the noisy and the denoised value, with a quarter and 2 to
                // spare: for 100 and 140 anything from 73 to 177 will do. That still catches
                // samples left unwritten or set to black.
                if (test.shown[area_at(x, y)] != 0)
                    wrong += std::abs(sample - expected) > 1;
                else // noisy or denoised, or on the way from one to the other
                    lost += 4 * sample < 3 * std::min(expected, before) - 8 ||
                            4 * sample > 5 * std::max(expected, before) + 8;
            }
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(lost, 0);
    }
}

TEST_P(Shown, NeedsAnAreaForEachSample) {
    // A map that is one column or one row short leaves samples without an area and has to be
    // refused, even though every area in it shows.
    const Areas all = areas({{0, 0, kColumns, kRows}});
    Denoised result;
    for (const View<const std::uint8_t> few :
         {View(all.data(), kColumns - 1, kRows), View(all.data(), kColumns, kRows - 1)})
        EXPECT_EQ(run(Frame(kWidth * kHeight), few, result), KEL_NYXE_ERR_INVALID_PARAM);
}

// The last road repeats mode 2 with phase 0, which moves the grid of areas by one sample each way.
INSTANTIATE_TEST_SUITE_P(WorkModes, Shown, testing::Values(Road{0, 1, 0}, Road{2, 1, 0}, Road{2, 0, 1}));

} // namespace
